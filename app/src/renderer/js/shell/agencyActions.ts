import { type AgencyId, type AgencyState, needsLogin, type ScrapeResult } from '../../../shared/agencies.ts';
import { hasAgencyDatabase } from '../../../shared/agencyDatabase.ts';
import { syncAgencyDropdowns } from './agencyFilters.ts';
import { type AgencyPhase, announce } from './events.ts';
import { appState, busyActions } from './state.ts';
import { showMessage } from './toasts.ts';
import { t } from './translations.ts';
import { describeFailure } from './trouble.ts';

export interface RefreshOptions {
  /** Only the agency's own row may start the first build of its database. */
  fromAgenciesPage?: boolean;
  /** The call belongs to the Update-all run that holds the agencies. */
  batchUpdate?: boolean;
  /** Nobody has clicked for it, so that no login window may open. */
  isUnattended?: boolean;
  /** Another agency follows in the same update. */
  hasNext?: boolean;
  [option: string]: unknown;
}

interface OfflineResult {
  success: false;
  offline: true;
  message: string;
}

/** Takes away what was last said of an agency: it may not hold after the next attempt. */
const messageRemovers = new Map<AgencyId, () => void>();

export const appActions = {
  scrapeAgency: scrapeAgencyShared,
  beginAgencyBatchUpdate(): boolean {
    if (appState.agencyBatchUpdateActive || busyActions.size > 0) return false;
    setAgencyBatchUpdateActive(true);
    return true;
  },
  endAgencyBatchUpdate(): void {
    if (appState.agencyBatchUpdateActive) setAgencyBatchUpdateActive(false);
  },
  isAgencyBatchUpdating: (): boolean => appState.agencyBatchUpdateActive,
  isAgencyScraping: (agencyId: AgencyId): boolean => busyActions.get(agencyId) === 'scrape',
  getAgencyState: (agencyId: AgencyId): Partial<AgencyState> => appState.runtimeState[agencyId] ?? {},
};

/** Shows how an attempt at the agency ended, in place of what the one before has left. */
export function showAgencyMessage(agencyId: AgencyId, text: string, type: 'success' | 'error'): void {
  removeAgencyMessage(agencyId);
  messageRemovers.set(agencyId, showMessage(text, type));
}

export function removeAgencyMessage(agencyId: AgencyId): void {
  messageRemovers.get(agencyId)?.();
  messageRemovers.delete(agencyId);
}

export function broadcastAgencyState(agencyId: AgencyId, phase: AgencyPhase = 'updated'): void {
  syncAgencyDropdowns(true);
  announce('app:agency-state-changed', {
    agencyId,
    phase,
    scraping: appActions.isAgencyScraping(agencyId),
    state: { ...appActions.getAgencyState(agencyId) },
  });
}

/** An update can have the user log in. The pages ask for that login as long as it is needed, and not until the update ends. */
export async function noticeLogin(agencyId: AgencyId, isWaiting: boolean): Promise<void> {
  if (needsLogin(appActions.getAgencyState(agencyId)) === isWaiting) return;
  try {
    const state = (await window.api.getAppState()).runtimeState[agencyId];
    if (state.status !== (isWaiting ? 'loggedOut' : 'loggedIn')) return;
    mergeAgencyState(agencyId, state);
    broadcastAgencyState(agencyId);
  } catch (error) {
    console.error(`[renderer] Could not read the state of ${agencyId}:`, error);
  }
}

/**
 * The only way by which a page refreshes an agency. Answers null when another action or the first-build rule refuses it;
 * nothing up to the busy mark waits, so that of two requests only one passes.
 */
async function scrapeAgencyShared(
  agencyId: AgencyId, options: RefreshOptions = {},
): Promise<ScrapeResult | OfflineResult | null> {
  if (!agencyId) throw new Error('scrapeAgencyShared requires an agencyId.');
  if (navigator.onLine === false) {
    const message = t('settings.refreshOffline');
    window.addEventListener('online', showMessage(message, 'error'), { once: true });
    return { success: false, offline: true, message };
  }
  if (!window.api?.scrapeAgency) throw new Error('The bridge request scrapeAgency is missing.');

  const { fromAgenciesPage, ...request } = options;
  if (isRefused(agencyId, fromAgenciesPage === true, request.batchUpdate === true)) return null;

  busyActions.set(agencyId, 'scrape');
  removeAgencyMessage(agencyId);
  delete appState.agencyProgress[agencyId];
  // An old error beside the progress would pass for a new one.
  if (appActions.getAgencyState(agencyId).status === 'error') mergeAgencyState(agencyId, { status: 'checking' });
  broadcastAgencyState(agencyId, 'started');
  try {
    const result = await window.api.scrapeAgency(agencyId, request);
    await applyResult(agencyId, result);
    return result;
  } catch (error) {
    console.error(`[renderer] Scrape failed for ${agencyId}:`, error);
    await reloadApplicationState('[renderer] Could not refresh state after failed scrape:');
    showAgencyMessage(agencyId, describeFailure(error), 'error');
    broadcastAgencyState(agencyId, 'failed');
    throw error;
  } finally {
    busyActions.delete(agencyId);
    broadcastAgencyState(agencyId, 'finished');
  }
}

function isRefused(agencyId: AgencyId, fromAgenciesPage: boolean, batchUpdate: boolean): boolean {
  if (!fromAgenciesPage && !hasAgencyDatabase(appState.runtimeState[agencyId])) {
    showMessage(t('agencies.buildFromAgenciesPage'), 'error');
    return true;
  }
  if (appState.agencyBatchUpdateActive && !batchUpdate) {
    console.info(`[renderer] ${agencyId} update ignored while an agency batch is active.`);
    return true;
  }
  if (busyActions.has(agencyId)) {
    console.info(`[renderer] ${agencyId} is already busy with ${busyActions.get(agencyId)}.`);
    return true;
  }
  return false;
}

async function applyResult(agencyId: AgencyId, result: ScrapeResult): Promise<void> {
  if (result.state) mergeAgencyState(agencyId, result.state);
  await reloadApplicationState(`[renderer] Could not refresh application state after ${agencyId} scrape:`);
  if (result.success !== false) {
    mergeAgencyState(agencyId, {
      lastUpdate: result.state?.lastUpdate ?? new Date().toISOString(),
      lastSync: result.state?.lastSync ?? appState.runtimeState[agencyId]?.lastSync ?? 'success',
    });
  }
  if (result.message) {
    showAgencyMessage(agencyId, result.message, result.success === false || result.partial ? 'error' : 'success');
  }
  broadcastAgencyState(agencyId, 'completed');
  announce('app:data-invalidated', { reason: 'scrape', agencyId });
}

function mergeAgencyState(agencyId: AgencyId, changes: Partial<AgencyState>): void {
  appState.runtimeState[agencyId] = { ...appState.runtimeState[agencyId], ...changes } as AgencyState;
}

async function reloadApplicationState(failureText: string): Promise<void> {
  try {
    await refreshApplicationState();
  } catch (error) {
    console.error(failureText, error);
  }
}

async function refreshApplicationState(): Promise<void> {
  const state = await window.api.getAppState();
  if (state.runtimeState) appState.runtimeState = state.runtimeState;
  if (state.agencies) appState.agencies = state.agencies;
}

function setAgencyBatchUpdateActive(active: boolean): void {
  appState.agencyBatchUpdateActive = active;
  announce('app:agency-batch-state-changed', { active });
}
