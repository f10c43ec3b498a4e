/*
 * Builds the message for the support service from input of unknown shape. `buildReport` checks
 * type, id and texts first and throws a `ReportError` at the first failure. Only then does it fill
 * the body from the context, where unusable values give way to defaults instead of stopping the
 * report.
 */
import type { AgencyRefreshFailure, Language, SupportReply } from '../../shared/application.ts';
import { isSupportedLanguage } from '../common/translations.ts';

const TYPES = {
  bug: { route: 'bug-report', idField: 'report_id' },
  feature: { route: 'feature-request', idField: 'request_id' },
} as const;

const PLATFORMS = ['darwin', 'win32', 'linux'];
const REPORT_ID = /^[0-9a-f]{32}$/;
/**
 * '1.2.3-beta.1' passes; '1.0' lacks a part and is sent as 0.0.0.
 */
const VERSION = /^\d{1,3}\.\d{1,3}\.\d{1,3}(?:[-+][A-Za-z\d.-]{1,20})?$/;

const SUBJECT_MAX = 120;
const MESSAGE_MAX = 10_000;
const LOGS_MAX = 190_000;

export interface SupportDiagnostics {
  application: string;
  version: string;
  platform: string;
  architecture: string;
  runtime: string;
  engine: string;
  language: Language;
  recentAgencyRefreshError: AgencyRefreshFailure | null;
}

export interface ReportContext {
  appVersion: string;
  platform: string;
  osVersion: string;
  language: string;
  diagnostics?: SupportDiagnostics;
}

export interface Report {
  route: (typeof TYPES)[keyof typeof TYPES]['route'];
  body: Record<string, string>;
}

export type ReportFailure = Extract<SupportReply, { success: false }>['error'];

export class ReportError extends Error {
  override name = 'ReportError';
  readonly kind: ReportFailure;

  constructor(kind: ReportFailure) {
    super(kind);
    this.kind = kind;
  }
}

/** Turns what the user typed into a message to the support service; throws a `ReportError` when it cannot be one. */
export function buildReport(input: unknown, context: ReportContext): Report {
  // `Object()` turns null and undefined into an empty object, so the destructuring can't throw and
  // the type check refuses them.
  const { type, reportId, subject, message, includeDiagnostics } = Object(input) as Record<string, unknown>;
  if (type !== 'bug' && type !== 'feature') throw new ReportError('reportInvalid');
  if (typeof reportId !== 'string' || !REPORT_ID.test(reportId)) throw new ReportError('reportInvalid');
  const messageText = toTrimmedText(message);
  const subjectText = toTrimmedText(subject);
  if (!messageText || messageText.length > MESSAGE_MAX || subjectText.length > SUBJECT_MAX) {
    throw new ReportError('reportInvalid');
  }

  const { route, idField } = TYPES[type];
  // Empty logs mean none: spreading an empty string or false adds no key to the body. Logs above
  // the limit are dropped whole, since JSON that is cut off can't be parsed.
  const logs = type === 'bug' && includeDiagnostics === true && context.diagnostics
    ? JSON.stringify(context.diagnostics) : '';
  return {
    route,
    body: {
      [idField]: reportId,
      message: messageText,
      app_version: VERSION.test(context.appVersion) ? context.appVersion : '0.0.0',
      platform: PLATFORMS.includes(context.platform) ? context.platform : 'linux',
      os_version: String(context.osVersion ?? '').slice(0, 40),
      language: isSupportedLanguage(context.language) ? context.language : 'en',
      ...(subjectText && { subject: subjectText }),
      ...(logs && logs.length <= LOGS_MAX && { logs }),
    },
  };
}

function toTrimmedText(value: unknown): string {
  // Other types count as empty, so a message of 7 is refused, while a subject of 7 is merely left
  // out.
  return typeof value === 'string' ? value.trim() : '';
}
