import type { AgencyTable, RuntimeState } from './agencies.ts';

export type Language = 'en' | 'es' | 'nl' | 'de';

/** The regional form of each language in which numbers and dates are written. */
export const LOCALES: Record<Language, string> = { en: 'en-GB', es: 'es-EC', nl: 'nl-NL', de: 'de-DE' };

/** Texts by section, group and key. */
export interface Dictionary {
  [key: string]: string | Dictionary;
}

export type ThemeName = 'light' | 'dark' | 'dracula' | 'monokai' | 'neon' | 'coffee';

/** The pages whose first data the start-up gate waits for, as the welcome window lists them. */
export const STARTUP_PAGES = [
  'dashboard', 'sales:analytics', 'sales:assets', 'portfolio', 'collections', 'goals', 'portfolio-trends', 'sales-stats',
  'upload-stats', 'keywords', 'hot-sales', 'rank-tracking',
] as const;

export type StartupPage = (typeof STARTUP_PAGES)[number];

export interface InitialAppState {
  productName: string;
  language: Language;
  translations: Dictionary;
  agencies: AgencyTable;
  runtimeState: RuntimeState;
  /** The file with the agencies' states could not be read. */
  isStateLost?: boolean;
}

export interface LanguageChange {
  language: Language;
  translations: Dictionary;
}

export interface AppInfo {
  name: string;
  version: string;
  platform: string;
  architecture: string;
  /** The version of the desktop runtime. */
  runtime: string;
  /** The version of its browser engine. */
  engine: string;
}

export type LicenseKey = 'runtime' | 'engine' | 'transformers' | 'onnx' | 'sharp' | 'model';

export type UpdateCheckResult = 'disabled' | 'busy' | 'current' | 'unavailable' | 'required' | 'available';

export interface SupportReport {
  type: 'bug' | 'feature';
  subject?: string;
  message: string;
  includeDiagnostics?: boolean;
  reportId: string;
}

export type SupportReply =
  | { success: true }
  | { success: false; error: 'reportInvalid' | 'reportLimit' | 'reportUnavailable' };

/** The latest failed or partial agency refresh, cleaned of anything private. */
export interface AgencyRefreshFailure {
  agency: string;
  occurredAt: string;
  stage: string;
  name: string;
  message: string;
  kind: string | null;
  status: number | null;
  endpoint: string | null;
  expected: string | null;
  found: string | null;
  attempts: number | null;
}

export interface DesktopWidgetSettings {
  visible: boolean;
}

export interface WidgetTexts {
  language: Language;
  strings: Record<string, string>;
}
