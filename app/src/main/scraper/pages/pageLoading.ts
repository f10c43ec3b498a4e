import { type Clock, systemClock } from '../../common/clock.ts';
import { listAnswers } from './pageAnswers.ts';
import type { ScrapePage } from './scrapeWindow.ts';

interface PollOptions {
  timeoutMs: number;
  intervalMs?: number;
  clock?: Pick<Clock, 'now' | 'sleep'>;
}

const RARE_LOOKS_MS = 1000;
/** Two looks at a page are further apart only if the computer slept between them. */
const LONGEST_PAUSE_MS = 3000;
/** A page can also wait for something that has nothing to do with what it shows, and for ever. */
const LONGEST_ANSWER_MS = 25_000;
/** Longer than a page can take until what it shows counts. */
export const DRAWN_TIMEOUT_MS = 50_000;
/** A page draws what it has got some time after the answer. */
const DRAWN_SETTLED_MS = 1000;
/** The script that asks for what a page is to show can come late itself. Nothing tells whether there is one. */
const UNASKED_SETTLED_MS = 1500;
/** Figures come one by one, and an account can be without one of them. */
const INCOMPLETE_SETTLED_MS = 15_000;

/** Looks again and again until there is something to return; null when the time is up. */
export async function pollPage<Found>(
  look: () => Promise<Found | false | null>, { timeoutMs, intervalMs = 250, clock = systemClock }: PollOptions,
): Promise<Found | null> {
  for (let waitedMs = 0; ;) {
    const lookedAt = clock.now();
    const found = await look();
    if (found !== null && found !== false) return found;
    if (waitedMs >= timeoutMs) return null;
    // What hasn't come soon can take long: to look all the time would only slow the page down.
    const pauseMs = Math.max(intervalMs, Math.min(Math.floor(waitedMs / 10), RARE_LOOKS_MS, timeoutMs - waitedMs));
    await clock.sleep(pauseMs);
    // Meanwhile the computer can have slept, or its clock was put back.
    waitedMs += Math.max(pauseMs, Math.min(clock.now() - lookedAt, LONGEST_PAUSE_MS));
  }
}

/**
 * Finds what `look` sees when it has stayed as it is for long enough: pages replace their content bit by bit, and say
 * nowhere that they are done. Until then it gives false. `getSettledMs` tells how long that is; null when the view can't be the one
 * that is waited for.
 */
export function createSettledLook<View>(
  look: () => Promise<View | false | null>, getSettledMs: (view: View) => number | null, clock: Pick<Clock, 'now'>,
): () => Promise<View | false | null> {
  let [lastText, lookedAt, unchangedMs] = ['', 0, 0];
  return async () => {
    const view = await look();
    const [text, now] = [JSON.stringify(view), clock.now()];
    const passedMs = Math.abs(now - lookedAt);
    unchangedMs = text === lastText && passedMs < LONGEST_PAUSE_MS ? unchangedMs + passedMs : 0;
    [lastText, lookedAt] = [text, now];
    if (view === null || view === false) return view;
    const settledMs = getSettledMs(view);
    return settledMs === null ? null : unchangedMs >= settledMs && view;
  };
}

/** When something counts that a page shows. */
export interface DrawnOptions<View> {
  /** Whether the page has brought it along, so that it counts at once. */
  isWhole?: (view: View) => boolean;
  /** Whether all is there that the caller would like to have, who can do without some of it. Stands in place of `getSettledMs`. */
  isComplete?: (view: View) => unknown;
  /** How long it has to stay as it is, where a moment is not enough; null when it can't be what is waited for. */
  getSettledMs?: (view: View) => number | null;
}

/**
 * As `createSettledLook`, for a page that asks the site for what it is to show: until it has had the answers for a moment, or has waited for them
 * for too long, it can have zeros there, an empty table, or what was there before.
 */
export function createDrawnLook<View>(
  window: ScrapePage, look: () => Promise<View | false | null>, clock: Pick<Clock, 'now'>,
  {
    isWhole = () => false, isComplete = () => true, getSettledMs = view => (isComplete(view) ? 0 : INCOMPLETE_SETTLED_MS),
  }: DrawnOptions<View> = {},
): () => Promise<View | false | null> {
  const lookAtAnswers = createSettledLook(() => listAnswers(window), ({ length }) => (
    length === 0 ? UNASKED_SETTLED_MS : DRAWN_SETTLED_MS), clock);
  let [hasBegun, hasAnswers, isLate] = [false, false, false];
  const lookAtWaiting = createSettledLook(async () => !hasAnswers, () => LONGEST_ANSWER_MS, clock);
  const lookAtDrawn = createSettledLook(async () => {
    const view = await look();
    // What was there before the first answers has to stay anew.
    return { view: view && getSettledMs(view) === null ? null : view, hasBegun };
  }, ({ view }) => {
    if (view && isWhole(view)) return 0;
    return hasAnswers || isLate ? Math.max((view && getSettledMs(view)) || 0, DRAWN_SETTLED_MS) : Infinity;
  }, clock);
  return async () => {
    const answers = await lookAtAnswers();
    hasBegun ||= answers !== null;
    hasAnswers = Boolean(answers);
    isLate = Boolean(await lookAtWaiting());
    const drawn = await lookAtDrawn();
    return drawn && drawn.view;
  };
}

/**
 * The first page behind `low` of which this is so, as of all that follow it. It is found in a few steps, as most that are
 * looked for stand near. `getLast` has the number of the last page, where that is known by now.
 */
export async function findPage(isSo: (page: number) => Promise<boolean>, getLast: () => number, low = 0): Promise<number> {
  let high = Infinity;
  for (let step = 1; ; step *= 2) {
    high = Math.min(high, getLast() + 1);
    if (high - low <= 1) return high;
    const page = Math.min(low + step, Math.floor((low + high) / 2));
    if (await isSo(page)) high = page;
    else low = page;
  }
}
