import type { AgencyId } from '../../app/src/shared/agencies.ts';
import { DAY_MS } from '../../app/src/shared/calendar.ts';
import { ACCESS_HABITS } from './habits/access.ts';
import { ACCOUNT_HABITS } from './habits/accounts.ts';
import { ADOBE_HABITS } from './habits/adobe.ts';
import { BOOK_HABITS } from './habits/books.ts';
import { DREAMSTIME_HABITS } from './habits/dreamstime.ts';
import { GETTY_HABITS } from './habits/getty.ts';
import type { Habit, HabitDay, Ways } from './habits/habit.ts';
import { LIST_HABITS } from './habits/lists.ts';
import { POND5_HABITS } from './habits/pond5.ts';
import { SALES_HABITS } from './habits/sales.ts';
import { SHUTTERSTOCK_HABITS } from './habits/shutterstock.ts';
import type { Hosts, Route, Site } from './site.ts';

export const HABITS: Record<string, Habit> = {
  ...ACCESS_HABITS, ...ACCOUNT_HABITS, ...LIST_HABITS, ...BOOK_HABITS, ...SALES_HABITS, ...ADOBE_HABITS, ...DREAMSTIME_HABITS,
  ...GETTY_HABITS, ...POND5_HABITS, ...SHUTTERSTOCK_HABITS,
};

/** With such counts, files that were taken down can stay: they could be what a list has left out. */
const WRONG_COUNTS = ['counts too high', 'counts too low'];
/** The agencies of which nobody can tell that they have listed a file twice, and so counted it twice. */
const UNCLEAR_LISTS: AgencyId[] = ['getty', 'pond5'];

/** Half a year with three files would tell little. And old files would come back to keep pages full when others are taken down. */
const OF_SOME_DAYS = ['a small account', 'full pages'];

/** Two habits that leave nothing out of the agency's books. */
export function drawHabits(agencyId: AgencyId): string[] {
  const names = Object.keys(HABITS).filter(name => {
    const ways = HABITS[name]!.sites[agencyId];
    const isMiscounted = WRONG_COUNTS.includes(name) || (name === 'files listed twice' && UNCLEAR_LISTS.includes(agencyId));
    return ways && !ways.hides && !ways.silence && !isMiscounted && !OF_SOME_DAYS.includes(name);
  });
  return [0, 1].flatMap(() => names.splice(Math.floor(Math.random() * names.length), 1));
}

/**
 * Lets the site have these habits. `beginDay` is to be called before each update, and tells what is to be expected of it.
 * When the site `isWell`, it refuses and hides nothing.
 */
export function takeOnHabits(site: Site, agencyId: AgencyId, names: string[], { settledAt = Infinity } = {}) {
  const { hosts } = site;
  const startedAt = site.contributor.now;

  function beginDay({ isWell = false } = {}) {
    const { now, getAccount } = site.contributor;
    const number = Math.floor((now - startedAt) / DAY_MS) + 1;
    const day: HabitDay = {
      number, now, startedAt, settledAt, account: getAccount(agencyId), requests: site.requests,
    };
    const ways = names.map(name => HABITS[name]!.sites[agencyId]!)
      .filter(each => (each.on?.(day) ?? true) && !(isWell && isTrouble(each)));
    for (const { books } of ways) books?.(day);
    site.isGenerous = ways.some(each => each.isGenerous);
    site.hosts = changePages(hosts, ways.map(({ pages }) => pages?.(day) ?? {}));
    site.trouble = request => ways.map(({ trouble }) => trouble?.(request, day)).find(Boolean) ?? null;
    return {
      number,
      isWell: !ways.some(isTrouble),
      hasTwoUpdates: ways.some(({ hasTwoUpdates }) => hasTwoUpdates),
      silence: ways.map(({ silence }) => silence).find(Boolean),
      report: ways.map(({ report }) => report).find(Boolean),
      isHidden: (entry: string) => ways.some(({ hides }) => hides?.(entry, day)),
    };
  }

  return { beginDay, end: () => void Object.assign(site, { hosts, trouble: null, isGenerous: false }) };
}

function isTrouble({ hides, silence }: Ways): boolean {
  return hides !== undefined || silence !== undefined;
}

function changePages(hosts: Hosts, changes: Record<string, (show: Route) => Route>[]): Hosts {
  const changePage = ([path, route]: [string, Route]): [string, Route] => [
    path, changes.reduce((changed, change) => (change[path] ?? change['*'])?.(changed) ?? changed, route),
  ];
  return Object.fromEntries(Object.entries(hosts).map(([host, routes]) => [
    host, Object.fromEntries(Object.entries(routes).map(changePage)),
  ]));
}
