import type { AgencyConfig, AgencyId, AgencyState, OtherAccount } from '../../../../shared/agencies.ts';
import { getLastUpdate, hasAgencyDatabase } from '../../../../shared/agencyDatabase.ts';
import { askToConfirm } from '../../controls/dialogs.ts';
import { createElement, getElement } from '../../elements.ts';
import { appActions, broadcastAgencyState, removeAgencyMessage, showAgencyMessage } from '../../shell/agencyActions.ts';
import { announce } from '../../shell/events.ts';
import { type AgencyAction, appState, busyActions } from '../../shell/state.ts';
import { formatDateTime, getStatusClass, t, translateStatus } from '../../shell/translations.ts';
import { describeFailure } from '../../shell/trouble.ts';
import { formatNumber } from '../../texts/formats.ts';
import { createProgressView, startProgressListener } from './progress.ts';
import { findAgencyRow, replaceRow, restoreFocus } from './rows.ts';
import {
  type ActionResult, createCredentialInputs, createCredentialSpacer, loginWithInputs, logoutAndForget,
} from './signIn.ts';

/** What the sign-in button says while it is at work. */
const WORKING_LABELS: Partial<Record<AgencyAction, string>> = { login: 'login.waiting', logout: 'logout.working' };

/** What the update's button says while the update waits for the user: it then brings the agency's window to the front. */
const WAITING_LABELS: Record<string, string> = { login: 'login.waiting', botCheck: 'login.botCheck' };

/**
 * Draws the rows of the agencies page from the shell's state. A row that would look the same stays as it is, so that
 * one agency's progress never disturbs what the user is doing in another's row.
 */
export function renderAgencyTable(): void {
  startProgressListener(renderAgencyTable);
  const list = getElement('agency-list');
  if (!list) return;
  for (const agency of Object.values(appState.agencies)) {
    const row = createAgencyRow(agency.id, agency, appState.runtimeState[agency.id]);
    const shown = findAgencyRow(agency.id);
    if (!shown) list.append(row);
    else if (!shown.isEqualNode(row)) replaceRow(shown, row);
  }
  restoreFocus();
  // After one login the user knows the way, and the note on the lost logins goes.
  getElement('agency-state-lost')!.hidden = !appState.isStateLost || isAnyConnected();
  const isFirstUpdate = ([id, action]: [AgencyId, AgencyAction]) =>
    action === 'scrape' && !hasAgencyDatabase(appState.runtimeState[id]);
  getElement('agency-first-update-help')!.hidden = ![...busyActions].some(isFirstUpdate);
}

export function createAgencyRow(agencyId: AgencyId, agency: AgencyConfig, state: Partial<AgencyState> = {}): HTMLElement {
  const busy = busyActions.has(agencyId) || appState.agencyBatchUpdateActive;
  const signedIn = state.enabled === true;
  const row = createElement('div', { className: 'agency-row', role: 'group', ariaLabel: agency.name },
    createElement('h2', { className: 'agency-name' }, agency.name),
    createElement('span', { className: `status ${getStatusClass(state.status)}` }, translateStatus(state)),
    createElement('div', { className: 'agency-actions' },
      ...(agency.autoLogin ? createCredentialInputs(agencyId, busy, signedIn) : createCredentialSpacer()),
      createSignInButton(agency, busy, signedIn),
      createUpdateButton(agencyId, busy, state)),
    createUpdateCell(agency, busy, state),
    ...createProblem(agencyId, state));
  row.classList.toggle('is-connected', signedIn);
  row.dataset.agency = agencyId;
  return row;
}

export function createActionButton(label: string, disabled: boolean, onClick: () => void): HTMLButtonElement {
  const button = createElement('button', { type: 'button', className: 'button', disabled }, label);
  button.addEventListener('click', onClick);
  return button;
}

/** Runs a sign-in or sign-out while the agency is marked busy with it. */
export async function runAgencyAction(
  agencyId: AgencyId, actionName: Exclude<AgencyAction, 'scrape'>, operation: () => Promise<ActionResult>,
): Promise<void> {
  busyActions.set(agencyId, actionName);
  removeAgencyMessage(agencyId);
  renderAgencyTable();
  try {
    applyActionResult(agencyId, await operation());
  } catch (error) {
    console.error(`Agency action failed (${agencyId}/${actionName}):`, error);
    showAgencyMessage(agencyId, describeFailure(error), 'error');
  } finally {
    busyActions.delete(agencyId);
    renderAgencyTable();
  }
}

export function applyActionResult(agencyId: AgencyId, { success, message, state }: ActionResult): void {
  if (state) appState.runtimeState[agencyId] = state;
  if (message) showAgencyMessage(agencyId, message, success ? 'success' : 'error');
  broadcastAgencyState(agencyId);
}

function createSignInButton({ id, autoLogin }: AgencyConfig, busy: boolean, signedIn: boolean): HTMLButtonElement {
  const workingLabel = WORKING_LABELS[busyActions.get(id) ?? 'scrape'];
  const isLoggingIn = busyActions.get(id) === 'login';
  const button = createActionButton(t(workingLabel ?? (signedIn ? 'common.logout' : 'common.login')), busy && !isLoggingIn, () => {
    if (isLoggingIn) void window.api.showLoginWindow(id);
    else if (signedIn) void runAgencyAction(id, 'logout', () => logoutAndForget(id));
    else void runAgencyAction(id, 'login', () => (autoLogin ? loginWithInputs(id) : window.api.loginAgency(id)));
  });
  button.name = signedIn ? 'logout' : 'login';
  // The first step of a new user; who has connected an agency knows the way.
  button.classList.toggle('button--primary', !signedIn && !isAnyConnected());
  if (workingLabel) button.ariaBusy = 'true';
  return button;
}

function isAnyConnected(): boolean {
  return Object.values(appState.runtimeState).some(state => state.enabled);
}

function createUpdateButton(agencyId: AgencyId, busy: boolean, state: Partial<AgencyState>): HTMLButtonElement {
  const updating = busyActions.get(agencyId) === 'scrape';
  const waitingLabel = updating && WAITING_LABELS[appState.agencyProgress[agencyId]?.stage ?? ''];
  const label = waitingLabel || (updating ? 'scraper.scraping' : 'scraper.scrape');
  const button = createActionButton(t(label), !waitingLabel && (busy || !state.enabled), () => {
    if (waitingLabel) return void window.api.showLoginWindow(agencyId);
    appActions.scrapeAgency(agencyId, { fromAgenciesPage: true }).catch(error => {
      console.error(`[renderer] Scrape failed for ${agencyId}:`, error);
    });
  });
  button.name = 'update';
  // The next step of a newly connected agency.
  button.classList.toggle('button--primary', state.enabled === true && !hasAgencyDatabase(state));
  return button;
}

/** For a user who has logged in with another account than that of the stored sales. */
function createStartAnewButton(
  { id, name: agency }: AgencyConfig, busy: boolean, { name, files, sales }: OtherAccount,
): HTMLButtonElement {
  const account = name || t('agencies.startAnewThis');
  const button = createActionButton(t('agencies.startAnew', { account }), busy, async () => {
    const counts = { files: formatNumber(files), sales: formatNumber(sales) };
    const question = t('agencies.startAnewQuestion', { agency, account, ...counts });
    if (!await askToConfirm(question, t('agencies.startAnewConfirm'))) return;
    await runAgencyAction(id, 'startAnew', async () => ({ success: true, state: await window.api.startAgencyAnew(id) }));
    announce('app:data-invalidated', { reason: 'start-anew', agencyId: id });
  });
  button.name = 'start-anew';
  return button;
}

function createUpdateCell(agency: AgencyConfig, busy: boolean, state: Partial<AgencyState>): HTMLElement {
  const { id: agencyId } = agency;
  const lastUpdate = getLastUpdate(state);
  const cell = createElement('div', { className: 'agency-update' });
  if (busyActions.get(agencyId) === 'scrape') {
    cell.append(createProgressView(agencyId, lastUpdate !== null));
    return cell;
  }
  if (state.otherAccount) {
    cell.append(createStartAnewButton(agency, busy, state.otherAccount));
  } else if (lastUpdate !== null) {
    cell.append(
      createElement('span', { className: 'field-help' }, t('dashboard.lastUpdate')),
      createElement('span', {}, formatDateTime(lastUpdate)),
    );
  } else if (state.enabled) {
    const hint = t('agencies.buildDatabaseHint');
    cell.append(createElement('strong', { title: hint }, t('agencies.buildDatabase')));
    if (!state.updateProblem) cell.append(createElement('span', { className: 'field-help' }, hint));
  }
  return cell;
}

/** Why the latest update has failed. A running one may do better. */
function createProblem(agencyId: AgencyId, { enabled, updateProblem }: Partial<AgencyState>): HTMLElement[] {
  if (!enabled || !updateProblem || busyActions.get(agencyId) === 'scrape') return [];
  return [createElement('p', { className: 'field-error', title: updateProblem }, updateProblem)];
}
