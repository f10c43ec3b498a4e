import type { AgencyId, AgencyProgress, AgencyState, AgencyTable } from '../../../shared/agencies.ts';
import type { Dictionary, Language } from '../../../shared/application.ts';
import { getElement } from '../elements.ts';

export type AgencyAction = 'login' | 'logout' | 'scrape' | 'startAnew';

/** What the shell's modules know together; its fields change, the record never does. */
export const appState = {
  translations: {} as Dictionary,
  agencies: {} as Partial<AgencyTable>,
  runtimeState: {} as Partial<Record<AgencyId, AgencyState>>,
  /** The agencies are logged out because nobody knows how they were. */
  isStateLost: false,
  agencyProgress: {} as Partial<Record<AgencyId, AgencyProgress>>,
  currentLanguage: 'en' as Language,
  /** An Update-all run holds the agencies: every other refresh is refused. */
  agencyBatchUpdateActive: false,
  agencyDropdownObserver: null as MutationObserver | null,
  agencyDropdownSyncQueued: false,
  pageDataRequestId: 0,
};

/** The one user action that runs for an agency; an idle agency has no entry. */
export const busyActions = new Map<AgencyId, AgencyAction>();

const DEFAULT_PRODUCT_NAME = 'Brindlemark';

export async function loadApplicationState(): Promise<void> {
  const state = await window.api.getAppState();
  showProductName(state.productName?.trim() || DEFAULT_PRODUCT_NAME);
  appState.currentLanguage = state.language;
  appState.translations = state.translations;
  appState.agencies = state.agencies;
  appState.runtimeState = state.runtimeState;
  appState.isStateLost = state.isStateLost === true;
}

function showProductName(name: string): void {
  const lines = name === DEFAULT_PRODUCT_NAME ? ['Brindle', document.createElement('br'), 'mark'] : [name];
  getElement('sidebar-product-name')?.replaceChildren(...lines);
  getElement('sidebar-brand-icon')?.setAttribute('alt', name);
  document.title = name;
}
