import type { ScriptAnswer } from '../../../platform/types.ts';
import type { ScrapePage } from './scrapeWindow.ts';
import { isRetryableStatus } from './siteError.ts';

/** How many of its pages in a row have got nothing for what they had asked in these words. It is forgotten with the window, after the update. */
const vainRequests = new WeakMap<ScrapePage, Map<string, number>>();

/** What has come to nothing so often always does, such as a request for news that stays open: what a page shows doesn't depend on it. */
const ALWAYS = 2;

/** Whether the page's scripts wait for an answer of its own site. Leaves out what they had asked `before`, when it had so many answers. */
export async function isWaiting(window: ScrapePage, before = 0): Promise<boolean> {
  return isAwaited(window, (await window.getAnswers()).slice(before));
}

export const NO_ANSWERS = '[]';

/** Describes what the page's scripts have got until now, which can still be on its way; null while they wait. */
export async function describeAnswers(window: ScrapePage): Promise<string | null> {
  const answers = await window.getAnswers();
  if (isAwaited(window, answers)) return null;
  // A page that asks for news all the time gets the same each time.
  return JSON.stringify([...new Map(answers.filter(({ isScript }) => !isScript).map(({ asked, size }) => [asked, size]))]);
}

function isAwaited(window: ScrapePage, answers: ScriptAnswer[]): boolean {
  return answers.some(({ asked, status }) => status === null && (vainRequests.get(window)?.get(asked) ?? 0) < ALWAYS);
}

/**
 * Notes how the site has answered a page that was read just now, and gives whether it has refused something that it doesn't always refuse. In
 * its place, the page can show zeros, or what it has kept since the last visit.
 */
export async function noteAnswers(window: ScrapePage): Promise<boolean> {
  const counts = vainRequests.get(window) ?? new Map<string, number>();
  vainRequests.set(window, counts);
  let isRefused = false;
  // The last answer counts: a page can ask again for what was refused.
  for (const [asked, status] of new Map((await window.getAnswers()).map(answer => [answer.asked, answer.status]))) {
    const isVain = !status || isRetryableStatus(status);
    const count = isVain ? (counts.get(asked) ?? 0) + 1 : 0;
    counts.set(asked, count);
    isRefused ||= isVain && status !== null && count < ALWAYS;
  }
  return isRefused;
}
