import type { ScriptAnswer } from '../../../platform/types.ts';
import type { ScrapePage } from './scrapeWindow.ts';
import { type AgencySite, createStatusError } from './site.ts';
import { createConnectionError, isRetryableStatus, SessionError } from './siteError.ts';

/** What the pages of a window have asked in vain. It is forgotten with the window, after the update. */
interface Experience {
  /** How many pages in a row have got nothing for what they had asked in these words, or no answer to requests of this kind. */
  vainRequests: Map<string, number>;
  /** How many pages in a row were refused something when they were loaded once more, too. */
  vainReloads: number;
  /** What the last page that showed nothing had asked for. */
  lastBlank?: { address: string; asked: string[] };
}

const experiences = new WeakMap<ScrapePage, Experience>();

/** After so many, nobody waits for it any more, as for a request for news that stays open: what a page shows doesn't depend on it. */
const MOST_IN_VAIN = 2;

/** Whether the page's scripts wait for an answer. Leaves out what they had asked `before`, when it had so many answers. */
export async function isWaiting(window: ScrapePage, before = 0): Promise<boolean> {
  return isAwaited(window, (await window.getAnswers()).slice(before));
}

/** What the page's scripts have got until now, and how much of it, as it can still be on its way; null while they wait. */
export async function listAnswers(window: ScrapePage): Promise<[asked: string, size: number][] | null> {
  const answers = await window.getAnswers();
  if (isAwaited(window, answers)) return null;
  // A page that asks for news all the time gets the same each time.
  return [...new Map(answers.filter(({ canAsk }) => !canAsk).map(({ asked, size }) => [asked, size]))];
}

function isAwaited(window: ScrapePage, answers: ScriptAnswer[]): boolean {
  const { vainRequests } = getExperience(window);
  return answers.some(({ asked, status }) => status === null && (vainRequests.get(getKind(asked)) ?? 0) < MOST_IN_VAIN);
}

function getExperience(window: ScrapePage): Experience {
  const experience = experiences.get(window) ?? { vainRequests: new Map(), vainReloads: 0 };
  experiences.set(window, experience);
  return experience;
}

/** The request without its numbers and values, in which one for news differs from the next. */
function getKind(asked: string): string {
  return asked.replace(/(?<==)[^&]*|[\w-]*\d[\w-]*/g, '');
}

function getAddress(asked: string): string {
  return getKind(asked).replace(/[? ].*/s, '');
}

/** What the page has got nothing for: refused requests in their own words with their status, and the kinds of those that it still waits for (null). */
function listVain(answers: ScriptAnswer[]): [name: string, status: number | null][] {
  // The last answer counts: a page can ask again for what was refused.
  const last = new Map(answers.map(({ asked, status }) => [status === null ? getKind(asked) : asked, status]));
  return [...last].filter(([, status]) => !status || status === 401 || isRetryableStatus(status));
}

/**
 * Fails when a page that shows nothing has got nothing for what it had asked: then it is no empty one. What another page has done without was not
 * its content. Nor was what both send to one address, in other words each time that a page is loaded: so they tell of their visitors. Pages also
 * call off requests by themselves, and ask for news again and again.
 */
export async function requireAnswers(window: ScrapePage, site: AgencySite, step: string): Promise<void> {
  const answers = await window.getAnswers();
  const isPolled = (kind: string): boolean => answers.some(({ asked, status }) => status && getKind(asked) === kind);
  const experience = getExperience(window);
  const [address, { vainRequests, lastBlank }] = [window.getUrl(), experience];
  experience.lastBlank = { address, asked: answers.map(({ asked }) => asked) };
  const vainAddresses = [...vainRequests.keys()].map(getAddress);
  const wanted = answers.filter(({ asked }) => (
    lastBlank?.address !== address || lastBlank.asked.includes(asked) || !vainAddresses.includes(getAddress(asked))));
  const missing = listVain(wanted).find(([name, status]) => !vainRequests.has(name) && (status === null ? !isPolled(name) : status > 0));
  if (!missing) return;
  const [, status] = missing;
  if (status === null) throw createConnectionError(site.name, 'ERR_TIMED_OUT');
  throw status === 401 ? new SessionError(site.name, step) : createStatusError(site, step, status);
}

/**
 * Notes how the site has answered a page that was read just now, and gives whether it has refused something that it doesn't always refuse. In
 * its place, the page can show zeros, or what it has kept since the last visit. `isAgain`: it was loaded once more for that.
 */
export async function noteAnswers(window: ScrapePage, isAgain = false): Promise<boolean> {
  const answers = await window.getAnswers();
  const vain = new Map(listVain(answers));
  const experience = getExperience(window);
  const { vainRequests } = experience;
  for (const { asked } of answers) for (const name of [asked, getKind(asked)]) if (!vain.has(name)) vainRequests.delete(name);
  for (const name of vain.keys()) vainRequests.set(name, (vainRequests.get(name) ?? 0) + 1);
  const isRefused = [...vain].some(([name, status]) => status !== null && vainRequests.get(name)! < MOST_IN_VAIN);
  if (isAgain || !isRefused) experience.vainReloads = isRefused ? experience.vainReloads + 1 : 0;
  return isRefused && experience.vainReloads < MOST_IN_VAIN;
}
