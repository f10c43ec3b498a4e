/*
 * Updates the connected agencies that have a database, one by one, when the user asks, after the
 * start or at an interval. The paths meet in runUpdate, which claims the batch from appActions,
 * goes through the agencies, shows progress and gives the batch back. The time of the last run is
 * stored and, with the chosen frequency, decides when the single timer fires next. The running
 * flag, the status and the settings are shared by every copy of the controls, which are found anew
 * in the document each time they are drawn.
 */
import type { AgencyConfig } from '../../../shared/agencies.ts';
import { hasAgencyDatabase } from '../../../shared/agencyDatabase.ts';
import { setDisabled } from '../elements.ts';
import { appActions, type RefreshOptions } from './agencyActions.ts';
import { showMessage } from './toasts.ts';
import { onTranslation, t } from './translations.ts';

type RefreshSource = 'manual' | 'startup' | 'scheduled';

type Frequency = 'manual' | 'startup' | 'hourly' | '12hours' | 'daily';

/** Refused: another update or the missing connection kept the run from starting. */
type Outcome = 'refused' | 'incomplete' | 'complete';

interface Status {
  tone: 'neutral' | 'error' | 'success' | 'saved';
  texts: StatusText[];
}

type StatusText = [key: string, variables?: Record<string, unknown>];

/** Users have these settings stored under the name `pallorin`: with another one, they would be forgotten. */
const FREQUENCY_KEY = 'pallorin.agencyRefreshFrequency';
const LAST_RUN_KEY = 'pallorin.agencyRefreshLastRun';

const HOUR_MS = 3_600_000;
/**
 * Null means that no timer is ever set. The keys are also the list of valid frequencies that
 * isFrequency checks against.
 */
const INTERVALS_MS: Record<Frequency, number | null> = {
  manual: null, startup: null, hourly: HOUR_MS, '12hours': 12 * HOUR_MS, daily: 24 * HOUR_MS,
};
const STARTUP_DELAY_MS = 500;
/**
 * An overdue run has a delay of 0 and is raised to this.
 */
const MIN_DELAY_MS = 250;
const RETRY_AFTER_MS = 60_000;
/** Timers stand still while the computer sleeps, so a long wait looks at the clock now and then. */
const MAX_WAIT_MS = 10 * 60_000;

/** Settings that could not be stored hold until the application ends. */
const unstoredSettings = new Map<string, string>();
let timer: number | undefined;
let running = false;
/**
 * Kept as translation keys with their variables, not as finished text, so that a change of
 * language can draw the same status again.
 */
let status: Status = { tone: 'neutral', texts: [] };

/** Updates all connected agencies one after the other: at the user's wish or on the schedule that the user chose. */
export const agencyRefresh = {
  getFrequency,
  setFrequency,
  // True only if at least one agency was updated and none failed. An unexpected error is shown on
  // the status line and then rejects the promise.
  updateAll: async (source: RefreshSource = 'manual'): Promise<boolean> => (await runUpdate(source)) === 'complete',
  reschedule: (): void => scheduleNext(),
};

window.addEventListener('app:ready', start, { once: true });

function start(): void {
  for (const select of findFrequencySelects()) select.addEventListener('change', () => setFrequency(select.value));
  for (const button of findUpdateButtons()) button.addEventListener('click', () => void updateUnattended('manual'));
  window.addEventListener('online', forgetOfflineStatus);
  window.addEventListener('app:agency-state-changed', forgetOutcome);
  syncControls();
  onTranslation(() => {
    syncControls();
    drawStatus();
  });

  // This choice gives one run for each start of the window and sets no timer afterwards.
  if (getFrequency() === 'startup') setTimeout(() => void updateUnattended('startup'), STARTUP_DELAY_MS);
  else scheduleNext();
}

function getFrequency(): Frequency {
  const frequency = readSetting(FREQUENCY_KEY);
  return isFrequency(frequency) ? frequency : 'manual';
}

function setFrequency(frequency: unknown): void {
  saveSetting(FREQUENCY_KEY, isFrequency(frequency) ? frequency : 'manual');
  syncControls();
  scheduleNext();
  showStatus('saved', ['settings.refreshScheduleSaved']);
}

/**
 * Replaces the pending timer, so at most one is waiting. With 24 hours to go it looks again after
 * 10 minutes; with 7 minutes to go it sets the timer for the run itself. A frequency without an
 * interval ends the schedule, even if a retry was asked for.
 */
function scheduleNext(retryAfter?: number): void {
  clearTimeout(timer);
  const untilDue = nextRunDelay(getFrequency());
  if (untilDue === null) return;
  const delay = Math.max(retryAfter ?? untilDue, MIN_DELAY_MS);
  timer = delay > MAX_WAIT_MS ? window.setTimeout(scheduleNext, MAX_WAIT_MS) : window.setTimeout(runScheduled, delay);
}

async function runScheduled(): Promise<void> {
  const outcome = await updateUnattended('scheduled');
  // A refused or failed run has stored no new last run and is still due. Without the minute's wait
  // it would start again every 250 ms. An incomplete run has stored its time and waits the full
  // interval.
  scheduleNext(outcome === 'refused' || outcome === 'failed' ? RETRY_AFTER_MS : undefined);
}

function nextRunDelay(frequency: Frequency): number | null {
  const interval = INTERVALS_MS[frequency];
  if (interval === null) return null;
  const lastRun = readLastRun();
  // On an hourly schedule, a last run 20 minutes ago leaves 40 minutes, and one 90 minutes ago
  // leaves 0. Without a last run the schedule is due at once.
  return lastRun === null ? 0 : Math.max(interval - (Date.now() - lastRun), 0);
}

/** For callers that nobody waits for: a failure is on the status line and in the log. */
function updateUnattended(source: RefreshSource): Promise<Outcome | 'failed'> {
  return runUpdate(source).catch(error => {
    console.error(`[agency-refresh] ${source} update failed:`, error);
    return 'failed';
  });
}

async function runUpdate(source: RefreshSource): Promise<Outcome> {
  if (running) return 'refused';
  if (navigator.onLine === false) {
    refuse(source, 'settings.refreshOffline');
    return 'refused';
  }
  // Claims the batch and must come after the checks that can refuse: from here on, only the
  // finally block below gives it back.
  if (!appActions.beginAgencyBatchUpdate()) {
    // A scheduled run tries again each minute, so it leaves the status line alone.
    if (source !== 'scheduled') refuse(source, 'settings.updateAlreadyRunning');
    return 'refused';
  }
  running = true;
  syncControls();
  showStatus('neutral', ['settings.updatingAll']);
  try {
    return await updateConnectedAgencies(source);
  } catch (error) {
    showStatus('error', ['message.operationFailed']);
    throw error;
  } finally {
    running = false;
    appActions.endAgencyBatchUpdate();
    syncControls();
    // A manual run moves the last run, so the timer has to be set anew. A scheduled one does this
    // itself in runScheduled, where it also knows whether to retry.
    if (source === 'manual') scheduleNext();
  }
}

async function updateConnectedAgencies(source: RefreshSource): Promise<Outcome> {
  const { agencies, runtimeState } = await window.api.getAppState();
  const connected = Object.values(agencies).filter(({ id }) => runtimeState[id]?.enabled === true);
  // The first build of an agency's database starts from its own row only.
  const built = connected.filter(({ id }) => hasAgencyDatabase(runtimeState[id]));
  if (built.length === 0) {
    // Stored although nothing was updated; otherwise a schedule would stay due and repeat this
    // every 250 ms.
    saveLastRun();
    refuse(source, connected.length > 0 ? 'settings.updateAllNothingBuilt' : 'settings.noConnectedAgencies');
    return 'incomplete';
  }

  let failed = 0;
  for (const [index, agency] of built.entries()) {
    showStatus('neutral', ['settings.updatingAgency', { agency: agency.name, current: index + 1, total: built.length }]);
    // Each agency is awaited before the next begins. With three of them, hasNext is true, true,
    // false.
    if (!(await updateAgency(agency, { isUnattended: source !== 'manual', hasNext: index + 1 < built.length }))) failed += 1;
  }
  // The interval counts from the end of the run, and agencies that failed wait for the next one
  // too.
  saveLastRun();

  const completed = built.length - failed;
  const unbuilt = connected.length - built.length;
  const skipped: StatusText[] = unbuilt > 0 ? [['settings.updateAllSkipped', { count: unbuilt }]] : [];
  const success = completed === 1 ? 'settings.updateAllCompleteOne' : 'settings.updateAllComplete';
  // With three agencies built, one of them failing, and two unbuilt, the line reports 2 completed
  // and 1 failed, followed by a second sentence on the 2 skipped.
  if (failed > 0) showStatus('error', ['settings.updateAllPartial', { completed, failed }], ...skipped);
  else showStatus('success', [success, { count: completed }], ...skipped);
  console.info(`[agency-refresh] ${source} update completed: ${completed} succeeded, ${failed} failed.`);
  return failed > 0 ? 'incomplete' : 'complete';
}

/**
 * Turns an error into false, so one failing agency doesn't keep the rest from their turn.
 */
async function updateAgency({ id }: AgencyConfig, options: RefreshOptions): Promise<boolean> {
  try {
    const result = await appActions.scrapeAgency(id, { ...options, batchUpdate: true });
    // No result counts as a failure, while a result that doesn't mention success counts as one.
    return result !== null && result.success !== false;
  } catch (error) {
    console.error(`[agency-refresh] ${id} update failed:`, error);
    return false;
  }
}

function readLastRun(): number | null {
  // A missing setting becomes 0 and unreadable text NaN; both mean that no run is known.
  const lastRun = Number(readSetting(LAST_RUN_KEY));
  if (!Number.isFinite(lastRun) || lastRun <= 0) return null;
  // The clock was put back since: waiting for the stored time could take years.
  return lastRun > Date.now() ? saveLastRun() : lastRun;
}

function saveLastRun(): number {
  const now = Date.now();
  saveSetting(LAST_RUN_KEY, String(now));
  return now;
}

function readSetting(key: string): string | null {
  try {
    // The value in memory comes first, as it exists only when storing failed and localStorage may
    // still hold an older one.
    return unstoredSettings.get(key) ?? localStorage.getItem(key);
  } catch {
    return null;
  }
}

function saveSetting(key: string, value: string): void {
  try {
    localStorage.setItem(key, value);
    // A leftover copy in memory would hide the value just stored.
    unstoredSettings.delete(key);
  } catch (error) {
    console.error('[agency-refresh] Could not save refresh setting:', error);
    unstoredSettings.set(key, value);
  }
}

function syncControls(): void {
  for (const select of findFrequencySelects()) {
    select.value = getFrequency();
    setDisabled(select, running);
  }
  for (const button of findUpdateButtons()) {
    setDisabled(button, running);
    button.ariaBusy = String(running);
    button.textContent = t(running ? 'settings.updatingAll' : 'settings.updateAllNow');
  }
}

/** With the connection back, the line that asked for it goes. */
function forgetOfflineStatus(): void {
  if (status.texts[0]?.[0] === 'settings.refreshOffline') showStatus('neutral');
}

/** What came of a run may no longer hold once an agency has been connected or updated by itself. */
function forgetOutcome(): void {
  // During a run its progress stays on the line, and so does the confirmation of a saved schedule.
  if (!running && status.tone !== 'saved') showStatus('neutral');
}

/** Says why no agency is updated, also to those who have asked for it on a page without a status line. */
function refuse(source: RefreshSource, reason: string): void {
  showStatus('error', [reason]);
  // Only a click gets a message of its own, and only when no status line is visible to show the
  // reason.
  if (source === 'manual' && !findStatusLines().some(line => line.checkVisibility())) showMessage(t(reason), 'error');
}

function showStatus(tone: Status['tone'], ...texts: StatusText[]): void {
  status = { tone, texts };
  drawStatus();
}

function drawStatus(): void {
  const text = status.texts.map(([key, variables]) => t(key, variables)).join(' ');
  for (const line of findStatusLines()) {
    line.textContent = text;
    line.dataset.tone = status.tone;
  }
}

function findStatusLines(): HTMLElement[] {
  return [...document.querySelectorAll<HTMLElement>('[data-agency-refresh-status]')];
}

function findFrequencySelects(): NodeListOf<HTMLSelectElement> {
  return document.querySelectorAll('select[data-agency-refresh-frequency]');
}

function findUpdateButtons(): NodeListOf<HTMLButtonElement> {
  return document.querySelectorAll('button[data-agency-refresh-now]');
}

function isFrequency(value: unknown): value is Frequency {
  // Own keys only, so that an inherited name such as "toString" doesn't pass as a frequency.
  return typeof value === 'string' && Object.hasOwn(INTERVALS_MS, value);
}
