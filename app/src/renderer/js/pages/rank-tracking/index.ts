/*
 * Keeps a list of trackers with one of them chosen, and shows the chosen one's figures in the
 * workspace. Two reads follow each other: `page` brings the overview, and drawing a new overview
 * picks the tracker and starts `details`, which reads that tracker alone. The module's variables
 * carry the choice, the queue and the running search between the handlers, and `showActivity`
 * turns the last two into texts and disabled buttons. A run, a deletion or a new page depth goes
 * to the API first and then refreshes `page`, so the figures come from a new read.
 */
import type {
  AgencyTaskQueue, RankTracker, RankTrackerDetails, RankTrackingOverview,
} from '../../../../shared/rankTracking.ts';
import { askToConfirm } from '../../controls/dialogs.ts';
import { createEmptyState } from '../../controls/emptyState.ts';
import { createButton, findElement, setDisabled } from '../../elements.ts';
import { showMessage } from '../../shell/toasts.ts';
import { getAgencyName } from '../../texts/agencyNames.ts';
import { formatNumber } from '../../texts/formats.ts';
import { definePage, definePart } from '../definePage.ts';
import { bindCards, drawCards, showChosen } from './cards.ts';
import { bindCreateDialog, openCreate } from './createDialog.ts';
import { bindScheduleDialog } from './scheduleDialog.ts';
import { dateTime, describeQueue, tr } from './texts.ts';
import { renderDetails, showWorkspace } from './workspace.ts';

const LONGEST_AGE_MS = 60_000;
const POLL_MS = 5000;

/** The tracker that the user has chosen. While there is none with this id, the oldest one is shown. */
let wantedId: string | null = null;
/**
 * The id that `details` asks for. It differs from `wantedId` when that is null or names a tracker
 * that the list lacks.
 */
let shownId: string | null = null;
let drawnOverview: RankTrackingOverview | null = null;
/**
 * Minus infinity makes the age infinite, so the page is due before its first load.
 */
let loadedAt = -Infinity;
/**
 * Written by each overview and by the poll in between; the answer that arrives last stays.
 */
let queue: AgencyTaskQueue = {};
/** The tracker whose search the user has asked for and which has not ended. */
let running: RankTracker | null = null;

const page = definePage<RankTrackingOverview>({
  name: 'rank-tracking',
  isDue: () => Date.now() - loadedAt > LONGEST_AGE_MS,
  area: 'rank-saved-grid',
  bind() {
    bindCards(select);
    bindCreateDialog(showChanged);
    bindScheduleDialog(getTracker, showChanged);
    findElement('rank-add').addEventListener('click', openCreate);
    findElement('rank-run-all').addEventListener('click', () => void runSelected());
    findElement('rank-delete').addEventListener('click', () => void deleteSelected());
    findElement('rank-current-depth').addEventListener('change', () => void updatePageDepth());
    setInterval(() => void refreshQueue(), POLL_MS);
  },
  async load() {
    const overview = await window.api.getRankTrackingOverview();
    loadedAt = Date.now();
    queue = overview.queue;
    return overview;
  },
  draw(overview) {
    // Compared by identity: drawing the same object again leaves the details alone, while a new
    // answer with equal content still reads them anew.
    const isNew = overview !== drawnOverview;
    // Must be set before `renderOverview`, because `findWanted` looks the tracker up in it.
    drawnOverview = overview;
    renderOverview(overview);
    if (isNew) showWanted();
  },
  showFailure(error) {
    // Without an answer nobody knows whether there are trackers.
    if (!drawnOverview) showInstead(createEmptyState(tr('loadError'), (error as Error).message));
  },
});

const details = definePart<{ id: string; details: RankTrackerDetails | null }, { id: string }>({
  name: 'rank-tracking',
  area: 'rank-details',
  readQuery: () => (shownId === null ? null : { id: shownId }),
  // The id travels with the answer, so that `draw` and `getTracker` can tell whose details they
  // hold, even when these are null.
  load: async ({ id }) => ({ id, details: await window.api.getRankTrackerDetails(id) }),
  draw(answer) {
    // The user may have chosen another tracker since the request; the late answer must not fill
    // the workspace under that choice.
    if (answer.id !== shownId) return;
    if (answer.details) renderDetails(answer.details);
    else showWorkspace(false);
  },
  showFailure(error) {
    showMessage((error as Error).message, 'error');
    // Another tracker's figures would pass for those of the chosen one.
    if (!getTracker()) showWorkspace(false);
  },
});

function renderOverview({ trackers, summary }: RankTrackingOverview): void {
  findElement('rank-active-count').textContent = formatNumber(summary.active);
  findElement('rank-scheduled-count').textContent = formatNumber(summary.scheduled);
  findElement('rank-next-run').textContent = dateTime(summary.nextRunAt);
  // `shownId` is still that of the previous overview here, as `showWanted` runs after this; so the
  // cards get the id that it will become.
  drawCards(trackers, findWanted());
  showActivity();
  if (trackers.length > 0) return showInstead(null);
  const button = createButton('button--primary', openCreate, tr('addTracker'));
  button.id = 'rank-empty-add';
  showInstead(createEmptyState(tr('noTrackers'), tr('noTrackersHelp'), button));
}

function showInstead(state: HTMLElement | null): void {
  findElement('rank-empty').hidden = !state;
  findElement('rank-empty').replaceChildren(...(state ? [state] : []));
}

function findWanted(): string | null {
  const trackers = drawnOverview?.trackers ?? [];
  // With trackers a and c and b wanted, this gives a; with an empty list it gives null. `wantedId`
  // itself stays, so b is shown once a later list contains it.
  return (trackers.find(({ id }) => id === wantedId) ?? trackers[0])?.id ?? null;
}

/** Reads the wanted tracker, also when it is shown already. */
function showWanted(): void {
  // Comes first, since `details` builds its query from `shownId` and the run button depends on it.
  shownId = findWanted();
  showChosen(shownId);
  showActivity();
  if (shownId === null) showWorkspace(false);
  else void details.refresh();
}

function select(id: string): void {
  // The list on the page is enough for a choice, so only the details are read.
  wantedId = id;
  showWanted();
}

function showChanged(id: string | null): Promise<void> {
  // Set before the read, because a tracker just created is found only in the list that the refresh
  // brings.
  wantedId = id;
  return page.refresh();
}

/** The tracker in the workspace; null until it is there. */
function getTracker(): RankTracker | null {
  const answer = details.getData();
  // While another tracker's details are loading, the held answer is still the previous one's. The
  // id check gives null then, so a deletion or a new depth can't reach the wrong tracker.
  return answer && answer.id === shownId ? answer.details?.tracker ?? null : null;
}

async function refreshQueue(): Promise<void> {
  // The timer never stops; it skips its request while the window is hidden or another page is
  // open.
  if (document.hidden || location.hash !== '#rank-tracking') return;
  try {
    queue = await window.api.getRankTrackingQueue();
    showActivity();
  } catch {
    // The next answer comes in a moment.
  }
}

/** What the agencies are busy with, and what the user's own search is waiting for. */
function showActivity(): void {
  const text = describeQueue(queue, running !== null);
  findElement('rank-queue').textContent = findElement('rank-queue').title = text;
  findElement('rank-loading').hidden = !running;
  setDisabled(findElement<HTMLButtonElement>('rank-run-all'), running !== null || shownId === null);
  setDisabled(findElement<HTMLButtonElement>('rank-add'), running !== null);
  if (running) findElement('rank-loading').lastElementChild!.textContent = describeRun(running);
}

/** What becomes of the search that the user has asked for. */
function describeRun({ id, agencies }: RankTracker): string {
  // Undefined when the queue holds no rank search at all, which is what lets the agencies be
  // checked below.
  const searched = Object.values(queue).find(({ kind }) => kind === 'rank-tracking')?.trackerId;
  const other = drawnOverview?.trackers.find(tracker => tracker.id === searched && tracker.id !== id);
  if (other) return tr('waitingForSearch', { name: other.name });
  // Looks for the first of the tracker's agencies that has a task. With agencies a and b and a
  // queue holding only earnings for b, the text says that the search waits for b. When the search
  // in the queue is this tracker's own, `busy` is false and the text says that it runs.
  const busy = searched === undefined && agencies.find(agencyId => queue[agencyId]);
  return busy ? tr('waitingFor', { agency: getAgencyName(busy) }) : tr('runningSearch');
}

async function runSelected(): Promise<void> {
  // Taken from the overview and not from `getTracker`, so a run can start before the details have
  // arrived.
  const tracker = drawnOverview?.trackers.find(({ id }) => id === shownId);
  if (running || !tracker) return;
  running = tracker;
  showActivity();
  try {
    // The promise is awaited only after the queue has been asked for, so the texts follow the run
    // from its start instead of from the next poll.
    const run = window.api.runRankTracker(tracker.id);
    void refreshQueue();
    const result = await run;
    // Being offline comes as a normal result and not as an error, so the refresh below still
    // happens.
    if (result && 'offline' in result) {
      const { retryAt } = result;
      showMessage(retryAt ? tr('offlineRetry', { time: dateTime(retryAt) }) : tr('offline'), 'error');
    }
    await page.refresh();
    // Drawing the overview starts the details without waiting for them. Waiting here keeps the
    // buttons disabled until the new figures are drawn or have failed.
    await details.settle();
  } catch (error) {
    // A search that was deleted meanwhile has nothing to tell.
    if (running === tracker) showFailure('rank run', error);
  } finally {
    // A deletion clears `running`, after which the user can start another search. The check keeps
    // this older run from ending that one's display.
    if (running === tracker) running = null;
    showActivity();
  }
}

async function updatePageDepth(): Promise<void> {
  const control = findElement<HTMLSelectElement>('rank-current-depth');
  const tracker = getTracker();
  if (!tracker) return;
  setDisabled(control, true);
  try {
    await window.api.updateRankTrackerOptions(tracker.id, { pageDepth: Number(control.value) });
    // The new overview makes `draw` read the details again, which brings the figures for the new
    // depth setting.
    await page.refresh();
  } catch (error) {
    showFailure('rank page depth', error);
    // The control shows the stored depth again.
    details.redraw();
  } finally {
    setDisabled(control, false);
  }
}

async function deleteSelected(): Promise<void> {
  const tracker = getTracker();
  // Held from before the question, so the deletion goes to the tracker named in it.
  if (!tracker || !await askToConfirm(tr('deleteWarning', { name: tracker.name }), tr('deleteTracker'))) return;
  try {
    await window.api.deleteRankTracker(tracker.id);
    // Must come before the refresh: it frees the buttons and tells the pending `runSelected` to
    // keep its error to itself.
    if (running?.id === tracker.id) running = null;
    await showChanged(null);
  } catch (error) {
    showFailure('rank delete', error);
  }
}

function showFailure(step: string, error: unknown): void {
  console.error(`[${step}]`, error);
  showMessage((error as Error).message, 'error');
}
