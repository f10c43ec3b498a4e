import type { AgencyId } from '../../../app/src/shared/agencies.ts';
import { createRandom } from '../../support/random.ts';
import type { Account, Sale } from '../contributor/accounts.ts';
import type { Route, SiteRequest, Trouble } from '../site.ts';

export interface HabitDay {
  /** 1 on the day on which the site takes on the habit. */
  number: number;
  now: number;
  /** When the site took on the habit. */
  startedAt: number;
  /** From then on the agency takes no more sales back. */
  settledAt: number;
  /** What the agency has booked, as the site shows it. */
  account: Account;
  /** What the site has been asked in this update. */
  requests: SiteRequest[];
}

/** How a site does it. */
export interface Ways {
  /** Whether it does it on this day; absent: on every day. */
  on?: (day: HabitDay) => boolean;
  /** Changes what the agency has booked, as a day begins. */
  books?: (day: HabitDay) => void;
  /** By their paths, what the site makes of its pages; "*" stands for all of them. */
  pages?: (day: HabitDay) => Record<string, (show: Route) => Route>;
  trouble?: (request: SiteRequest, day: HabitDay) => Trouble | null;
  /** It shows more than its visitors can rely on. */
  isGenerous?: boolean;
  /** Whether it fails to show this: "file 410000037", or "sale 2026-02-16 410000037". */
  hides?: (entry: string, day: HabitDay) => boolean;
  /** It gives no answer at all, and users are told each time; or it refuses something, and they are told on three days. */
  silence?: 'all' | 'some';
  /** What the report of the failure has to say. */
  report?: RegExp;
  /** On such a day the user updates twice: once would not show it. */
  hasTwoUpdates?: boolean;
}

/** Something odd that a site does every day, or did once at the worst moment. */
export interface Habit {
  does: string;
  sites: Partial<Record<AgencyId, Ways>>;
}

export const EVERY_AGENCY: AgencyId[] = ['adobe', 'depositphotos', 'dreamstime', 'getty', 'pond5', 'shutterstock'];
/** They list their sales as they are made. */
export const DAILY_AGENCIES = EVERY_AGENCY.filter(id => id !== 'getty');

/** For a habit that the site has on some days only. */
export function between(first: number, last: number): NonNullable<Ways['on']> {
  return ({ number }) => number >= first && number <= last;
}

export function among(agencyIds: AgencyId[], ways: Ways): Habit['sites'] {
  return Object.fromEntries(agencyIds.map(id => [id, ways]));
}

/** Changes what a page says, also in the data that it carries. */
export function rewrite(change: (text: string, request: SiteRequest) => string): (show: Route) => Route {
  return show => async request => {
    const { body, ...answer } = await show(request);
    // Adobe Stock writes its data as a part of an address.
    const [start = '', state, end = ''] = String(body).split(/(?<=__react_context__ = ")([^"]*)/);
    const data = state && encodeURIComponent(change(decodeURIComponent(state), request));
    return { ...answer, body: [change(start, request), data, end && change(end, request)].join('') };
  };
}

export function rewriteText(pattern: RegExp, text: string): (show: Route) => Route {
  return rewrite(page => page.replace(pattern, () => text));
}

/** Whether the entry is a file whose review has ended since. */
export function isReviewedSince(time: number, entry: string, { account }: HabitDay): boolean {
  return account.items.some(({ id, reviewedAt }) => entry === `file ${id}` && reviewedAt > time);
}

/** From 0 to 1, and the same for the same sale on every day. */
export function draw({ item, time }: Sale, salt: number): number {
  return createRandom(time / 1000 + item.id * 31 + salt)();
}
