import type { ScriptAnswer } from '../../../platform/types.ts';
import type { ScrapePage } from './scrapeWindow.ts';
import { isRetryableStatus } from './siteError.ts';

/**
 * How many of its pages in a row have got nothing for what they had asked in these words, or no answer to requests of this kind. It is forgotten
 * with the window, after the update.
 */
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
  return answers.some(({ asked, status }) => status === null && (vainRequests.get(window)?.get(getKind(asked)) ?? 0) < ALWAYS);
}

/** What requests for news have in common, as each can have a number or a word of its own. */
function getKind(asked: string): string {
  return asked.replace(/(?<==)[^&]*|[^/?&= ]*\d[^/?&= ]*/g, '');
}

/**
 * Notes how the site has answered a page that was read just now, and gives the status of what it has refused, if it doesn't always do so. In its
 * place, the page can show zeros, or what it has kept since the last visit. A blank page lacks all that it has asked for in vain, also what it
 * still waits for (null), unless another page has shown something without it.
 */
export async function noteAnswers(window: ScrapePage, isBlank = false): Promise<number | null | undefined> {
  const counts = vainRequests.get(window) ?? new Map<string, number>();
  vainRequests.set(window, counts);
  const answers = await window.getAnswers();
  const answeredKinds = new Set(answers.filter(({ status }) => status).map(({ asked }) => getKind(asked)));
  const openKinds = new Set(answers.filter(({ status }) => status === null).map(({ asked }) => getKind(asked)));
  // A slow site has answered after all.
  for (const kind of answeredKinds) if (!openKinds.has(kind)) counts.delete(kind);
  let refusal: number | null | undefined;
  // The last answer counts: a page can ask again for what was refused.
  for (const [asked, status] of new Map(answers.map(answer => [answer.status === null ? getKind(answer.asked) : answer.asked, answer.status]))) {
    const isVain = !status || status === 401 || isRetryableStatus(status);
    const before = counts.get(asked) ?? 0;
    // Pages call off requests by themselves, and ask for news again and again.
    const isLacking = isVain && isBlank && before === 0 && status !== 0 && !(status === null && answeredKinds.has(asked));
    const count = isVain && !isLacking ? before + 1 : 0;
    counts.set(asked, count);
    if (isLacking || (refusal === undefined && isVain && status !== null && count < ALWAYS)) refusal = status;
  }
  return refusal;
}
