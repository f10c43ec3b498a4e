import type { AgencyId, AgencyState } from '../../../shared/agencies.ts';
import type { Language } from '../../../shared/application.ts';

/** What the parts of the main window tell each other: the window's events with their details. */
interface AppEvents {
  /** The shell has started: all fragments are in place and translated. */
  'app:ready': { language: Language; activePage: string };
  /** A page is shown, or is to read its first data ahead. */
  'app:page-changed': { page: string };
  'app:data-invalidated': { reason: 'scrape' | 'start-anew'; agencyId: AgencyId };
  /** Midnight has passed on this computer. */
  'app:day-changed': null;
  'app:agency-state-changed': {
    agencyId: AgencyId; phase: AgencyPhase; scraping: boolean; state: Partial<AgencyState>;
  };
  'app:agency-batch-state-changed': { active: boolean };
  /** A goal was changed, or shown on or hidden from the dashboard. */
  'app:goals-dashboard-changed': null;
}

/** The steps of an agency's refresh, and `updated` after a sign-in or sign-out. */
export type AgencyPhase = 'started' | 'completed' | 'failed' | 'finished' | 'updated';

type EventsByName = { [Name in keyof AppEvents]: CustomEvent<AppEvents[Name]> };

declare global {
  interface WindowEventMap extends EventsByName {}
}

export function announce<Name extends keyof AppEvents>(name: Name, detail: AppEvents[Name]): void {
  window.dispatchEvent(new CustomEvent(name, { detail }));
}
