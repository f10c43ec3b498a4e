import type { ScriptAnswer } from '../../../platform/types.ts';
import type { ScrapePage } from './scrapeWindow.ts';
import { type AgencySite, createStatusError } from './site.ts';
import { createConnectionError, isRetryableStatus, SessionError } from './siteError.ts';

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
  return JSON.stringify([...new Map(answers.filter(({ canAsk }) => !canAsk).map(({ asked, size }) => [asked, size]))]);
}

function isAwaited(window: ScrapePage, answers: ScriptAnswer[]): boolean {
  return answers.some(({ asked, status }) => status === null && (vainRequests.get(window)?.get(getKind(asked)) ?? 0) < ALWAYS);
}

/** What requests for news have in common, as each can have a number or a word of its own. */
function getKind(asked: string): string {
  return asked.replace(/(?<==)[^&]*|[\w-]*\d[\w-]*/g, '');
}

/** What the page has got nothing for: refused requests in their own words with their status, and the kinds of those that it still waits for (null). */
function listVain(answers: ScriptAnswer[]): [name: string, status: number | null][] {
  // The last answer counts: a page can ask again for what was refused.
  const last = new Map(answers.map(({ asked, status }) => [status === null ? getKind(asked) : asked, status]));
  return [...last].filter(([, status]) => !status || status === 401 || isRetryableStatus(status));
}

/**
 * Fails when a page that shows nothing has got nothing for what it had asked: then it is no empty one. What another page has done without was not
 * its content. Pages also call off requests by themselves, and ask for news again and again.
 */
export async function requireAnswers(window: ScrapePage, site: AgencySite, step: string): Promise<void> {
  const answers = await window.getAnswers();
  const isPolled = (kind: string): boolean => answers.some(({ asked, status }) => status && getKind(asked) === kind);
  const missing = listVain(answers).find(([name, status]) => (
    !vainRequests.get(window)?.has(name) && (status === null ? !isPolled(name) : status > 0)));
  if (!missing) return;
  const [, status] = missing;
  if (status === null) throw createConnectionError(site.name, 'ERR_TIMED_OUT');
  throw status === 401 ? new SessionError(site.name, step) : createStatusError(site, step, status);
}

/**
 * Notes how the site has answered a page that was read just now, and gives whether it has refused something that it doesn't always refuse. In
 * its place, the page can show zeros, or what it has kept since the last visit.
 */
export async function noteAnswers(window: ScrapePage): Promise<boolean> {
  const answers = await window.getAnswers();
  const vain = new Map(listVain(answers));
  const counts = vainRequests.get(window) ?? new Map<string, number>();
  vainRequests.set(window, counts);
  for (const { asked } of answers) for (const name of [asked, getKind(asked)]) if (!vain.has(name)) counts.delete(name);
  for (const name of vain.keys()) counts.set(name, (counts.get(name) ?? 0) + 1);
  return [...vain].some(([name, status]) => status !== null && counts.get(name)! < ALWAYS);
}
