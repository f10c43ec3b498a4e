import assert from 'node:assert/strict';

import { noteLooksBack } from '../../app/src/main/agencyManager/salesCheck.ts';
import { markSalesRead, readSales } from '../../app/src/main/agencyManager/salesRead.ts';
import type { Clock } from '../../app/src/main/common/clock.ts';
import type { Lacking, LackingNote, RawEarningsTransaction } from '../../app/src/main/database/records.ts';
import { countDaysBetween, isTold } from '../../app/src/main/scraper/lacking.ts';
import { getDays, isWithin } from '../../app/src/main/scraper/sales/answers.ts';
import { SiteError } from '../../app/src/main/scraper/pages/siteError.ts';
import { addDays, DAY_MS, formatLocalDate, getMonthNumber } from '../../app/src/shared/calendar.ts';
import { createRandom, pick, type Random } from '../support/random.ts';
import { createReader } from './readers.ts';
import {
  createSite, getPlace, nameRecord, SILENT_TROUBLES, type SiteSale, toDay, type Trouble, TROUBLES, type Way,
} from './site.ts';
import { KilledError, type LifeStore } from './stores.ts';

/** So many days after the last trouble and the last change, the books are equal: it can take a week to ask, one to believe, and one to ask again. */
const QUIET_DAYS = 24;
const MOST_TOLD_DAYS = 3;
/** How many pages an update asks for when nothing has happened: the latest sales, this month, or a statement and those before. */
const QUIET_QUESTIONS: Record<Way, number> = { ranges: 1, days: 1, statements: 3, list: 1 };
/** An update reads from so many days before the latest sale on. */
const DAYS_READ_AGAIN = 7;

type CreateStore = (clock: Clock, hasStatements: boolean) => LifeStore;

/** A contributor's updates over some weeks. Fails when the books are not what the site's troubles allow. */
export async function live(seed: number, createStore: CreateStore, log?: (text: string) => void): Promise<void> {
  const random = createRandom(seed);
  const way = pick<Way>(['ranges', 'days', 'statements', 'list'], random);
  process.env.TZ = pick(['UTC', 'America/Los_Angeles', 'Asia/Tokyo'], random);
  const days = planDays(way === 'statements' ? 70 : 25, random);
  const start = Date.UTC(2025, 9, 1 + Math.floor(random() * 150));
  const end = start + days.length * DAY_MS;
  const from = start - Math.floor(10 + random() * (random() < 0.2 ? 100 : 30)) * DAY_MS;
  const lastChange = end - QUIET_DAYS * DAY_MS;
  const site = createSite({ way, random, from, start, lastChange, end });
  // The computer's clock can be ahead, until somebody puts it back.
  let aheadMs = random() < 0.1 ? pick([1, 3, 400], random) * DAY_MS : 0;
  const clock: Clock = { now: () => site.now + aheadMs, sleep: async ms => void (site.now += ms), random };
  const { store, listStored, beginUpdate } = createStore(clock, way === 'statements');
  const getEarnings = createReader(toDay(from - 2 * DAY_MS), listStored);
  const toldDays = new Map<string, Set<string>>();
  const tries = new Map<string, number>();
  let latestStatement: string | undefined;
  let startedAt = start;
  let troubledOn = '';
  let isImported = false;
  const isWhole = site.lostPlace === null && !site.hasLostRows;
  log?.(`${way}: ${site.sales.length} sales since ${toDay(from)}; lost: ${site.lostPlace}${site.hasLostRows ? ' and some rows' : ''}`);

  for (const [number, troubles] of days.entries()) {
    // The update after that is one without trouble: else nothing tells when the last one was.
    const isPutBack = aheadMs > 0 && number >= days.length / 3 && troubles !== null;
    if (isPutBack) [aheadMs] = [0, tries.clear()];
    const hours = Array.from({ length: troubles ? random() < 0.2 ? 3 : 1 : 0 }, () => random() * 23).sort((a, b) => a - b);
    for (const hour of hours) {
      site.now = Math.max(site.now, start + number * DAY_MS + hour * DAY_MS / 24);
      const areNewDue = way !== 'statements' || site.getLatestStatement() !== latestStatement || random() < 0.1
        || number === days.length - QUIET_DAYS || number === days.length - 1;
      await update(isPutBack ? [] : troubles!, areNewDue);
    }
  }
  requireNone('missing at the end', listMissing().filter(isUnnoted));
  if (!isWhole) return;
  requireNone('still doubtful at the end', store.findDoubtful());
  requireNone('not gone at the end', listSurplus());
  // Where a sale has stayed for want of others, looks back miss it for some weeks.
  const hasKept = listSurplus(() => true).length > 0;
  requireNone('still lacking at the end', store.getNotes().filter(({ kind }) => kind !== 'lookBack' || !hasKept));
  for (const days of [5, 6]) {
    site.now = end + days * DAY_MS;
    await update([], true);
  }
  const most = QUIET_QUESTIONS[way] + Number(site.hasPayments) + (way === 'days' ? countMonthsSinceLatestSale() : 0);
  assert(site.questions <= most, `${way}: without any news, the site is asked ${site.questions} times in place of ${most}`);

  /** Nothing need have been sold for weeks. */
  function countMonthsSinceLatestSale(): number {
    const latestDay = site.listSales().map(({ day }) => day).sort().at(-1)!;
    return getMonthNumber(toDay(site.now)) - getMonthNumber(addDays(latestDay, -DAYS_READ_AGAIN));
  }

  async function update(troubles: Trouble[], areNewDue: boolean): Promise<void> {
    const today = formatLocalDate(new Date(clock.now()));
    startedAt = site.now;
    site.trouble = new Set(troubles);
    site.questions = 0;
    [site.hasChanged, site.hasLeftOut] = [false, site.trouble.has('yesterday')];
    const [stored, missing] = [new Set(listStored().map(nameRecord)), new Set(listMissing().map(({ title }) => title))];
    for (const { title, time } of site.listSales()) {
      if (!stored.has(title)) continue;
      if (!missing.has(title)) site.known.add(time);
      // It is another one that is stored, and nothing tells them apart: no key, or only the sum of their day.
      else if (way === 'list' || way === 'days') site.known.delete(time);
    }
    const listState = () => ({ notes: store.getNotes(), doubtful: store.findDoubtful(), stored: listStored() });
    const before = listState();
    beginUpdate?.(site.now < lastChange && random() < 0.2 ? Math.floor(random() * 12) : null);
    const problem = await read(areNewDue);
    beginUpdate?.(null);
    const notes = store.getNotes();
    const told = problem ? [] : notes.filter(note => isTold(note, today));
    noteTold(told, today);
    if (log) log(`${describeUpdate(areNewDue, problem)}\n    ${describeStore()}`);
    if (problem instanceof KilledError) return;

    if (site.trouble.has('outage') && site.now > startedAt) {
      // Statements that the site has refused for long are not asked for.
      assert(problem || notes.length > 0 || !areNewDue, `${way}: an outage is not told`);
      assert.deepEqual(listState(), before, `${way}: an outage counts`);
    }
    // What takes the place of a sale that is left out can be another one: that is found out on the next day.
    if (!site.hasLeftOut) requireNone('lost by an update', findLost(before.stored).filter(isUnnoted));
    if (site.hasChanged && !isImported && before.notes.length === 0) assert(problem, `${way}: a changed page is not told`);
    isImported ||= !problem;
    if (site.trouble.size > 0) {
      troubledOn = today;
      return;
    }
    // Where some rows can never be read, these can be most of a page.
    const isNewestLost = way === 'ranges' && countDaysBetween(site.lostPlace ?? '', toDay(site.now)) <= 2;
    if (problem && (isNewestLost || site.hasLostRows)) return;
    requireNone('an update without trouble fails', problem ? [problem.message] : []);
    if (isWhole && troubledOn !== today) requireNone('told without trouble', told);
    if (areNewDue && aheadMs === 0) requireNone('missing after a whole answer', listMissing().filter(isUnnoted));
  }

  async function read(areNewDue: boolean): Promise<Error | null> {
    const run = { agency: { id: 'adobe', name: 'Site' }, reader: { getEarnings }, scrapeWindow: site, report: () => {}, clock };
    try {
      const sales = await readSales(run as never, store, { areNewDue });
      markSalesRead(store, sales, clock);
      if (!site.isImported && (await store.getSyncState()).initialImportComplete) lookBack();
      latestStatement = sales.earnings?.latestStatement ?? latestStatement;
      return null;
    } catch (error) {
      if (error instanceof SiteError || error instanceof KilledError) return error;
      throw error;
    }
  }

  /** Until the first import was whole, the site can have left out anything. */
  function lookBack(): void {
    const length = way === 'days' ? 'YYYY-MM'.length : 'YYYY'.length;
    const periods = new Set(site.listSales().map(sale => getPlace(sale).slice(0, length)));
    noteLooksBack(store, [...periods], formatLocalDate(new Date(clock.now())));
    site.isImported = true;
  }

  function noteTold(notes: LackingNote[], today: string): void {
    for (const { kind, what } of notes) {
      const days = toldDays.get(`${kind} ${what}`) ?? new Set();
      toldDays.set(`${kind} ${what}`, days.add(today));
      assert(days.size <= MOST_TOLD_DAYS, `${way}: ${kind} of ${what} are told on ${[...days].join(', ')}`);
    }
    for (const { kind, what, tries: count, askedOn } of store.getNotes().filter(note => !note.isDoubtful && note.askedOn <= today)) {
      const name = `${kind} ${what} ${askedOn}`;
      assert(count <= (tries.get(name) ?? Infinity), `${way}: ${name} counts twice`);
      tries.set(name, count);
    }
    const left = new Set(store.getNotes().filter(({ tries: count }) => count > 0).map(({ kind, what }) => `${kind} ${what}`));
    for (const name of toldDays.keys()) if (!left.has(name)) toldDays.delete(name);
  }

  function isUnnoted(sale: SiteSale): boolean {
    return !store.getNotes().some(({ kind, what }) => (
      kind === 'history' || getPlace(sale) === what || isWithin(sale.day, getDays(what))));
  }

  function requireNone(name: string, list: readonly (SiteSale | Lacking | string)[]): void {
    const names = list.map(each => {
      if (typeof each === 'string') return each;
      return 'title' in each ? each.title : `${each.kind} ${each.what}`;
    });
    assert(list.length === 0, `${way}: ${name}: ${list.length}, such as ${names.slice(0, 5).join(', ')}`);
  }

  function describeUpdate(areNewDue: boolean, problem: Error | null): string {
    const time = new Date(startedAt).toISOString().slice(0, 'YYYY-MM-DDTHH:mm'.length);
    return `${time} ${[...site.trouble].join(' and ')}${areNewDue ? '' : ' (only what is lacking)'} ${problem?.message ?? ''}`;
  }

  function describeStore(): string {
    const parts = {
      notes: store.getNotes().map(({ kind, what, tries, askedOn, isDoubtful }) => `${kind} ${what} (${isDoubtful ? 'doubtful' : tries}, ${askedOn})`),
      doubtful: store.findDoubtful().map(({ what }) => what),
      missing: listMissing().map(({ title }) => title),
      surplus: listSurplus(),
    };
    return Object.entries(parts).map(([name, list]) => `${name}: ${list.length} ${list.slice(0, 8).join(', ')}`).join('; ');
  }

  /** The sales that the site still has, and the store no longer. */
  function findLost(before: readonly RawEarningsTransaction[]): SiteSale[] {
    const left = new Set(listStored().map(sale => sale.transactionKey));
    const lost = new Set(before.map(sale => sale.transactionKey).filter(key => !left.has(key)));
    return lost.size === 0 ? [] : site.listSales().filter(({ record }) => lost.has(record.transactionKey));
  }

  /** What comes while an update reads is left to the next one. */
  function listMissing(): SiteSale[] {
    const current = site.cut(site.listSales().filter(({ shownFrom }) => shownFrom <= startedAt));
    return subtract(current.filter(sale => !site.isLost(sale)), listStored().map(nameRecord), ({ title }) => title);
  }

  /** Nothing tells whether a sale has gone that stands below older ones, or where the site shows no other. */
  function listSurplus(isCertain = hasNeighbours): string[] {
    const stored = listStored().filter(sale => !sale.isBelowItsDay && isCertain(sale)).map(nameRecord);
    return subtract(stored, site.listSales().map(({ title }) => title), title => title);
  }

  /** On the same statement, or on the days that are asked for with its own. Other sites show more than those. */
  function hasNeighbours({ royaltyMonth, saleDate, sourceAssetId }: RawEarningsTransaction): boolean {
    if (way !== 'statements' && way !== 'ranges') return true;
    const isPayment = (file: unknown) => site.hasPayments && file === '__bonus__';
    return site.listSales().some(({ statement, siteDay, record }) => (statement
      ? statement === royaltyMonth
      : isPayment(record.sourceAssetId) === isPayment(sourceAssetId) && countDaysBetween(siteDay, String(saleDate).slice(0, 10)) <= 1));
  }
}

/** The items whose names are not among the others, each as often as it is missing there. */
function subtract<Item>(items: readonly Item[], others: readonly string[], getName: (item: Item) => string): Item[] {
  const counts = new Map<string, number>();
  for (const name of others) counts.set(name, (counts.get(name) ?? 0) + 1);
  return items.filter(item => {
    const count = counts.get(getName(item)) ?? 0;
    counts.set(getName(item), count - 1);
    return count <= 0;
  });
}

/** The troubles of each day; null for one without an update. */
function planDays(count: number, random: Random): (Trouble[] | null)[] {
  const days: (Trouble[] | null)[] = [];
  while (days.length < count) {
    const kind = random();
    const second = random() < 0.3 ? [pick(TROUBLES, random)] : [];
    const troubles = kind < 0.3 ? [] : kind < 0.4 ? null : [pick([...TROUBLES, ...SILENT_TROUBLES], random), ...second];
    const length = troubles ? 1 + Math.floor(random() * 6) : 5 + Math.floor(random() * 16);
    for (let left = length; left > 0; left -= 1) days.push(troubles);
  }
  return [...days, ...Array.from({ length: QUIET_DAYS }, () => [])];
}
