import type { ScriptAnswer } from '../../../platform/types.ts';
import type { ScrapePage } from './scrapeWindow.ts';
import { type AgencySite, createStatusError } from './site.ts';
import { createConnectionError, isRetryableStatus, SessionError } from './siteError.ts';

/**
 * How many of its pages in a row have got nothing for what they had asked in these words, for what they had sent to this place, or no answer to
 * requests of this kind. It is forgotten with the window, after the update.
 */
const vainRequests = new WeakMap<ScrapePage, Map<string, number>>();

/** The places from which its pages have got content: what they send there doesn't only tell of a visit. Forgotten with the window, too. */
const contentPlaces = new WeakMap<ScrapePage, Set<string>>();

/** What has come to nothing so often always does, such as a request for news that stays open: what a page shows doesn't depend on it. */
const ALWAYS = 2;

/** Shorter answers only say "ok", or give a number to what was sent, as to a report of a visit. */
const LEAST_CONTENT_BYTES = 100;
/** Fewer of them can also come before the content, as where a token has expired, or a list of another year is empty. */
const FEWEST_REPORTS = 3;

/** Whether the page's scripts wait for an answer. */
export async function isWaiting(window: ScrapePage): Promise<boolean> {
  return listAwaited(window, await window.getAnswers()).length > 0;
}

/** How often the page has asked its site for something since it was loaded. */
export async function countQuestions(window: ScrapePage): Promise<number> {
  return (await window.getAnswers()).filter(({ canAsk }) => !canAsk).length;
}

/** What the page's scripts have got until now, and how much of it, as it can still be on its way; null while they wait. */
export async function listAnswers(window: ScrapePage): Promise<[asked: string, size: number][] | null> {
  const answers = await window.getAnswers();
  if (listAwaited(window, answers).length > 0) return null;
  // A page that asks for news all the time gets the same each time, also where it sends the time of day.
  return [...new Map(answers.filter(({ canAsk }) => !canAsk).map(({ asked, size }) => [asked.replace(/\d{6,}/g, ''), size]))];
}

function listAwaited(window: ScrapePage, answers: ScriptAnswer[]): ScriptAnswer[] {
  // A page can tell another site of its visitor every second. Where it only ever got next to nothing for that, the answer isn't awaited any more.
  const isReport = (kind: string): boolean => {
    const known = answers.filter(({ asked, isElsewhere, status }) => isElsewhere && status !== null && getKind(asked) === kind);
    return known.length >= FEWEST_REPORTS && known.every(({ size }) => size < LEAST_CONTENT_BYTES);
  };
  return answers.filter(({ asked, status }) => (
    status === null && !isReport(getKind(asked)) && (vainRequests.get(window)?.get(getKind(asked)) ?? 0) < ALWAYS));
}

/** What requests for news have in common, as each can have a number or a word of its own. */
function getKind(asked: string): string {
  return asked.replace(/(?<==)[^&]*|[\w-]*\d[\w-]*/g, '');
}

/** The address to which the page has sent something, whatever that was. Where it has sent nothing, its own words. */
function getPlace(asked: string): string {
  return asked.replace(/(\?\S*)? .+/s, '');
}

/** What the page has got nothing for, as `vainRequests` names it, with the status: null where it still waits. */
function listVain(window: ScrapePage, answers: ScriptAnswer[]): [name: string, status: number | null][] {
  const getName = ({ asked, status }: ScriptAnswer): string => {
    if (status === null) return getKind(asked);
    return vainRequests.get(window)?.has(getPlace(asked)) ? getPlace(asked) : asked;
  };
  // The last answer counts: a page can ask again for what was refused.
  const last = new Map(answers.map(answer => [getName(answer), answer.status]));
  return [...last].filter(([, status]) => !status || status === 401 || isRetryableStatus(status));
}

/**
 * Fails when a page that shows nothing has got nothing for what it had asked: then it is no empty one. What another page has done without was not
 * its content. Pages also call off requests by themselves, and ask for news again and again.
 */
export async function requireAnswers(window: ScrapePage, site: AgencySite, step: string): Promise<void> {
  const answers = await window.getAnswers();
  const isPolled = (kind: string): boolean => answers.some(({ asked, status }) => status && getKind(asked) === kind);
  const missing = listVain(window, answers).find(([name, status]) => (
    !vainRequests.get(window)?.has(name) && (status === null ? !isPolled(name) : status > 0)));
  if (!missing) return;
  const [, status] = missing;
  if (status === null) throw createConnectionError(site.name, 'ERR_TIMED_OUT');
  throw status === 401 ? new SessionError(site.name, step) : createStatusError(site, step, status);
}

/**
 * Notes how the site has answered a page that was read just now, and gives what it has refused and doesn't always refuse. In its place, the page
 * can show zeros, or what it has kept since the last visit. `refusedBefore`: the same of this page, when it was loaded once more for that; "same"
 * when that has been done again and again.
 */
export async function noteAnswers(window: ScrapePage, refusedBefore: string[] | 'same' = []): Promise<string[]> {
  const answers = await window.getAnswers();
  const vain = new Map(listVain(window, answers));
  const counts = vainRequests.get(window) ?? new Map<string, number>();
  vainRequests.set(window, counts);
  const places = contentPlaces.get(window) ?? new Set();
  contentPlaces.set(window, places);
  for (const { asked, status, size } of answers) if (status && status < 400 && size >= LEAST_CONTENT_BYTES) places.add(getPlace(asked));
  for (const { asked } of answers) for (const name of [asked, getKind(asked), getPlace(asked)]) if (!vain.has(name)) counts.delete(name);
  for (const name of vain.keys()) counts.set(name, (counts.get(name) ?? 0) + 1);
  const refused = [...vain].filter(([name, status]) => status !== null && counts.get(name)! < ALWAYS).map(([name]) => name);
  // What a page sends in other words each time, and all in vain, tells the site of its visitors. Its content is asked for in the same words, or came
  // from there before.
  for (const place of (refusedBefore === 'same' ? refused : refusedBefore).map(getPlace)) {
    const sent = answers.filter(({ asked }) => getPlace(asked) === place);
    if (sent.length > 0 && !places.has(place) && sent.every(({ asked }) => refused.includes(asked))) counts.set(place, ALWAYS);
  }
  return refused;
}
