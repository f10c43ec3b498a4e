import { createHash } from 'node:crypto';

import { addDays, EARLIEST_DAY, formatLocalDate } from '../../../shared/calendar.ts';
import { type Clock, systemClock } from '../../common/clock.ts';
import type { DateRange, EarningsSyncState, RawEarningsTransaction } from '../../database/records.ts';
import { createAsking } from '../asking.ts';
import { findPage } from '../pages/pageLoading.ts';
import { type AgencySite, createStructureError } from '../pages/site.ts';
import { isMissing } from '../pages/siteError.ts';
import type { EarningsReadOptions } from '../readers.ts';
import { getDays, isWithin, type LackingSales, type SalesAnswer } from './answers.ts';
import { createEarningsReader, type SalesReading } from './reading.ts';
import { findUnreadDays, getMonth, getReadStart, listPeriods } from './stretches.ts';

export interface SalesPage {
  sales: ListedSale[];
  /** How many pages the list has by now; null when the page doesn't say. */
  pages: number | null;
}

export interface ListedSale {
  /** All that the row shows. Equal sales of one day can stand for each other. */
  identity: string;
  record: RawEarningsTransaction & { saleDate: string | null; sourceAssetId?: string | null };
  /** Why the row can't be read; null when it can. */
  problem: string | null;
}

interface ReadPage extends SalesPage {
  number: number;
}

/** The day of a row; null when it can't be read, and for single sales that stand far from the others of their day. */
type DayInOrder = string | null;

/** So many sales are read, checked and handed over at once, or a few more. */
const BLOCK_SIZE = 200;
/** So many first pages are all looked at again, as it is new sales that are taken off a list. */
const CHECKED_PAGES = 10;
/** How often a block is read while its sales are moving. */
const MOST_ATTEMPTS = 3;
/** A popular file can fill pages with equal sales, but not so many. */
const MOST_EQUAL_PAGES = 100;
const MOST_PAGES = 100_000;
/** A page with fewer rows is the last one: no site has such small pages. */
const FEWEST_ROWS = 10;

/** Stands for all rows that the site doesn't show until the next page. */
const GAP: ListedSale = { identity: '', record: { saleDate: null }, problem: 'a page is missing' };

/**
 * Makes the `getEarnings` of an agency whose site has a list of sales, newest first, gives them no id, and can be asked for a
 * page, but not for a day.
 */
export function createListReader<Window>(
  site: AgencySite, readPage: (window: Window, page: number, clock: Clock) => Promise<SalesPage>,
) {
  return createEarningsReader<Window>(async (window, _agency, syncState, options, reading) => {
    const { accountSummary, clock = systemClock } = options;
    const initialImportComplete = await readList(site, page => readPage(window, page, clock), syncState, options, reading);
    return { availableEarnings: accountSummary?.availableEarnings ?? null, initialImportComplete };
  });
}

/**
 * Hands over every sale since a few days before the last read (`getReadStart`), as sales can be listed late or corrected: whole
 * days only, so that equal sales get the same keys each time. Returns whether the site has shown the list.
 */
async function readList(
  site: AgencySite,
  readPage: (page: number) => Promise<SalesPage>,
  syncState: Partial<EarningsSyncState>,
  {
    clock = systemClock, onProgress, only, wasLacking = () => false, hasStoredSales = () => false, getStoredSales = () => [],
    isUnsold = async () => false,
  }: EarningsReadOptions,
  reading: SalesReading,
): Promise<boolean> {
  const { initialImportComplete = false, latestSaleDate, readStretches = [] } = syncState;
  // A site can date a sale ahead, and correct that later.
  const latestDay = findLater(formatLocalDate(new Date(clock.now())), latestSaleDate?.slice(0, 'YYYY-MM-DD'.length));
  const firstDay = (initialImportComplete && getReadStart(syncState)) || EARLIEST_DAY;
  const ranges = only ? [findAskedDays(only.what)] : findUnreadDays({ startDate: firstDay, endDate: latestDay }, readStretches);
  const asking = createAsking(`${site.id} sales list`);
  let pageSize = 0;
  let pageCount = MOST_PAGES;
  let firstSales: ListedSale[] = [];
  for (const range of ranges.reverse()) if (!await readDays(range)) return false;
  return true;

  /** With a month in which the first import was broken off, the site shows all that is older, too: nothing else would ask for that. */
  function findAskedDays(what: string): DateRange {
    const days = getDays(what);
    return what.length === 'YYYY-MM-DD'.length || isSoldBefore(days.startDate) ? days : { ...days, startDate: EARLIEST_DAY };
  }

  async function readDays({ startDate, endDate }: DateRange): Promise<boolean> {
    let lastSales: ListedSale[] = [];
    // What is empty, refused or shown once more can lie behind the end: to begin too early does no harm.
    const isReached = async (page: number): Promise<boolean> => {
      const { sales } = await look(page) ?? { sales: [] };
      const isRepeated = isShownBefore(page, sales, lastSales);
      lastSales = sales;
      return isRepeated || sales.length === 0 || sales.some(({ record }) => record.saleDate !== null && record.saleDate <= endDate);
    };
    let next = endDate < latestDay ? await findPage(isReached, () => pageCount) : 1;
    for (;;) {
      // The day can begin on the page before, also when a sale is taken off now.
      const { pages, rows, openDay } = await readBlock(Math.max(1, next - 1), { startDate, endDate });
      const days = findDaysInOrder(rows);
      const { isShown, firstDay: start, ...edges } = openDay
        ? { isShown: true, firstDay: addDays(openDay, 1) }
        : findEnd({ startDate, endDate }, days.findLast(day => day !== null), rows.at(-1) === GAP);
      const newestDay = endDate < latestDay ? endDate : findLater(endDate, days.find(day => day !== null));
      await reading.handOver({
        ...buildAnswer(site, rows, days, { startDate: start, endDate: newestDay }),
        ...edges,
        hasOthers: rows.some(({ problem }) => problem === null),
        // Some pages always lack a row. It can be a stored sale.
        unlisted: pages.slice(0, -1).reduce((sum, { sales }) => sum + pageSize - sales.length, 0),
      });
      if (!openDay) return isShown;
      endDate = openDay;
      next = pages.find(({ sales }) => sales.some(({ record }) => record.saleDate === openDay))!.number;
    }
  }

  /**
   * A block counts when its pages still show what they did. Otherwise a new sale has moved all others on, or one was taken off
   * the list and has hidden another one: the block is read again. In the end it may have moved, as a busy list never rests.
   */
  async function readBlock(start: number, range: DateRange) {
    for (let attempt = 1; ; attempt += 1) {
      const pages: ReadPage[] = [];
      const openDay = await readPages(pages, start, range);
      const isUnchanged = await areUnchanged(pages);
      if (!isUnchanged && attempt < MOST_ATTEMPTS) continue;
      const rows = pages.flatMap(({ sales }, index) => (
        isUnchanged || index === 0 ? sales : sales.slice(countRepeated(pages[index - 1]!.sales, sales))));
      return { pages, rows, openDay };
    }
  }

  /** Returns the day whose rest comes with the next block; null at the end of the list or of the days that were asked for. */
  async function readPages(pages: ReadPage[], start: number, { startDate, endDate }: DateRange): Promise<string | null> {
    let saleCount = 0;
    let lastSales: ListedSale[] = [];
    let newestDay: string | null = null;
    for (let number = start; ; number += 1) {
      const page = await readNext(number, lastSales);
      if (page === 'end') return null;
      if (page === 'missing') {
        pages.push({ number, sales: [GAP], pages: null });
        number = await findPage(async further => await look(further) !== null, () => pageCount, number) - 1;
        continue;
      }
      pages.push({ number, ...page });
      onProgress?.(number, page.pages);
      lastSales = page.sales;
      pageSize = Math.max(pageSize, lastSales.length);
      saleCount += lastSales.length;
      newestDay = lastSales.flatMap(({ record }) => record.saleDate ?? []).sort().at(-1) ?? newestDay;
      if (isPassed({ startDate, endDate }, pages)) return null;
      if (saleCount >= BLOCK_SIZE && (!only || startDate === EARLIEST_DAY) && (newestDay ?? '') < endDate) return newestDay;
    }
  }

  /**
   * Whether these pages show all sales of these days, as they end with older ones. But those can also be some that are listed late: so all that are
   * stored must be there. Where the site has taken one off, a whole page of older ones is the end.
   */
  function isPassed(days: DateRange, pages: ReadPage[]): boolean {
    const isOlder = ({ record }: ListedSale) => record.saleDate !== null && record.saleDate < days.startDate;
    const { sales } = pages.at(-1)!;
    if (!sales.slice(-2).every(isOlder)) return false;
    const shown = pages.flatMap(page => page.sales).filter(({ record }) => record.saleDate !== null && isWithin(record.saleDate, days));
    const countShown = (file: unknown) => shown.filter(({ record }) => (record.sourceAssetId ?? null) === file).length;
    return sales.every(isOlder) || getStoredSales(days).every(({ file, count }) => countShown(file) >= count);
  }

  /** The page that follows these sales. It is missing when the site refuses it, or shows nothing there or the same again. */
  async function readNext(number: number, lastSales: ListedSale[]): Promise<SalesPage | 'missing' | 'end'> {
    for (let isSecondLook = false; number <= pageCount; isSecondLook = true) {
      const page = await look(number, () => canBeLast(lastSales));
      if (!page) return 'missing';
      const isEmpty = page.sales.length === 0;
      if (!isEmpty && !isShownBefore(number, page.sales, lastSales)) return page;
      // Else further pages have to prove it, which need not be there.
      if (isEmpty && number === 1 && await isUnsold()) return 'end';
      const isEnd = await isPastEnd(number, page);
      // A page can be empty for a moment. What a later update misses at the end, the next one reads again.
      if (isEmpty && !isSecondLook && !(isEnd && initialImportComplete)) continue;
      if (isEnd) return 'end';
      // A list with further pages can't be empty: the site has changed.
      if (number === 1) throw createStructureError(site, 'sales list');
      // Only the sales of one day can rightly fill two pages alike, and only whole ones. Equal ones often do.
      const canFillTwo = page.sales.length >= pageSize && areOfOneDay(page.sales);
      return canFillTwo && (areEqual(page.sales) || await isShownBelow(number, page.sales) !== true) ? page : 'missing';
    }
    return 'end';
  }

  /** Whether the page shows once more what stood on the last one, or on the first: behind its end, a list can repeat either. */
  function isShownBefore(number: number, sales: ListedSale[], lastSales: ListedSale[]): boolean {
    return number > 1 && [firstSales, lastSales].some(shown => isShownAgain(shown, sales));
  }

  /** From which day on the answer tells of all sales, where the list ends or is broken off. */
  function findEnd({ startDate, endDate }: DateRange, listedDay: string | undefined, isBrokenOff: boolean) {
    const lastDay = listedDay && listedDay < endDate ? listedDay : endDate;
    // No list goes back only a week: it has ended with the account's first sale.
    const hasAll = () => initialImportComplete && !only && !isSoldBefore(startDate);
    // What is broken off on another day, too, ends there.
    const isShown = !isBrokenOff || wasLacking({ kind: 'sales', what: lastDay.slice(0, 'YYYY-MM'.length) });
    if (lastDay < startDate || hasAll()) return { isShown, firstDay: startDate };
    // The list may no longer go back so far. It can also have been cut off for a moment: so the next update begins where this one did.
    return { isShown: isShown && !initialImportComplete, firstDay: lastDay, edges: 'first' as const };
  }

  /** A site that doesn't count its pages shows the last one again for all those past the end, or empty ones, or has none. */
  async function isPastEnd(number: number, { sales }: SalesPage): Promise<boolean> {
    if (pageCount < MOST_PAGES) return number > pageCount || (pageCount === 1 && sales.length === 0);
    // An empty list need not have a second page.
    return await isShownBelow(number, sales) ?? number === 1;
  }

  /** Whether the site shows the same further on, too; null when it refuses that page. Popular files fill pages alike, but not so many. */
  async function isShownBelow(number: number, sales: ListedSale[]): Promise<boolean | null> {
    const further = await look(Math.min(number + (areOfOneDay(sales) ? MOST_EQUAL_PAGES : 1), pageCount), () => true);
    return further && isShownAgain(sales, further.sales);
  }

  /**
   * A full page can be the last one, too, unless older sales are stored. But a first import believes that only on another day: it is
   * not made again.
   */
  function canBeLast(sales: ListedSale[]): boolean {
    if (sales.length < pageSize || sales.length < FEWEST_ROWS) return sales.length > 0;
    const day = sales.at(-1)!.record.saleDate;
    if (day === null || isSoldBefore(day)) return false;
    return initialImportComplete || wasLacking({ kind: 'sales', what: day.slice(0, 'YYYY-MM'.length) });
  }

  function isSoldBefore(day: string): boolean {
    return hasStoredSales({ startDate: EARLIEST_DAY, endDate: addDays(day, -1) });
  }

  /** Looks again at the first page, and at those that lacked a row. */
  async function areUnchanged(pages: ReadPage[]): Promise<boolean> {
    for (const [index, { number, sales }] of pages.slice(0, -1).entries()) {
      const canHaveMoved = index === 0 || number <= CHECKED_PAGES || sales.length < pageSize;
      if (canHaveMoved && sales[0] !== GAP && !isUnmoved((await ask(number)).sales, sales)) return false;
    }
    return true;
  }

  /**
   * Null when the site refuses the page, as it may always do. Without the first one there is nothing to read. Where the list can have
   * ended, one that the site doesn't have is only empty.
   */
  async function look(number: number, canBeMissing = () => false): Promise<SalesPage | null> {
    if (number === 1) return ask(number);
    return await asking.ask(`page ${number}`, () => ask(number).catch((error: unknown): SalesPage => {
      if (isMissing(error) && pageCount === MOST_PAGES && canBeMissing()) return { sales: [], pages: null };
      throw error;
    })) ?? null;
  }

  async function ask(number: number): Promise<SalesPage> {
    const page = await readPage(number);
    pageCount = page.pages ?? pageCount;
    if (number === 1) firstSales = page.sales;
    return page;
  }
}

/** Why a row can't be read, and how the site writes it, without what that tells: "9 Mar 9999 $9.99". Null when it can. */
export function findProblem(saleDate: string | null, amount: number | null, text: string): string | null {
  if (saleDate !== null && amount !== null) return null;
  return `unreadable ${saleDate === null ? 'sale date' : 'amount'}: ${text.replace(/\d/g, '9')}`;
}

/**
 * The sales of these days, and the rows that can't be read. What stands far from the other sales of its day is met only here:
 * it belongs to the answer, too.
 */
function buildAnswer(
  { id }: AgencySite, rows: ListedSale[], days: DayInOrder[], read: DateRange,
): Pick<SalesAnswer, 'read' | 'sales' | 'lacking'> {
  const counts = new Map<string, number>();
  const sales: RawEarningsTransaction[] = [];
  const lacking: LackingSales[] = [];
  const lastAsked = rows.findLastIndex(({ record }) => record.saleDate !== null && isWithin(record.saleDate, read));
  for (const [index, { identity, record, problem: reason }] of rows.entries()) {
    const { saleDate, sourceAssetId: file } = record;
    // Sales that are listed late stand above newer ones, and can be more than these.
    const isOutOfOrder = saleDate !== null && (days[index] === null || (index < lastAsked && saleDate < read.startDate));
    const places = saleDate === null
      ? findPlaces(days, index, read) : [saleDate].filter(day => isOutOfOrder || isWithin(day, read)).map(what => ({ what }));
    if (reason !== null) {
      lacking.push(...places.map(place => ({ ...place, reason, ...(file !== undefined && { file: file ?? '' }) })));
    } else if (places.length > 0) {
      // The key doesn't depend on where a sale stands: whichever comes first among equal ones is the first.
      const count = (counts.get(identity) ?? 0) + 1;
      counts.set(identity, count);
      const digest = createHash('sha1').update(identity).digest('hex').slice(0, 16);
      sales.push({ transactionKey: `${id}:${digest}:${count}`, ...record, ...(isOutOfOrder && { isBelowItsDay: true }) });
    }
  }
  return { read, sales, lacking };
}

/** The days with which the most rows are in order. They are found by the newest day with which a run of each length can end. */
function findDaysInOrder(rows: ListedSale[]): DayInOrder[] {
  const days = rows.map(({ record }) => record.saleDate);
  const ends: number[] = [];
  const before: (number | undefined)[] = [];
  for (const [index, day] of days.entries()) {
    if (day === null) continue;
    const length = ends.findLastIndex(end => days[end]! >= day) + 1;
    before[index] = ends[length - 1];
    ends[length] = index;
  }
  const inOrder: DayInOrder[] = days.map(() => null);
  for (let index = ends.at(-1); index !== undefined; index = before[index]) inOrder[index] = days[index]!;
  return inOrder;
}

/** Where a row without a day can belong: between the days of its neighbours. */
function findPlaces(days: DayInOrder[], index: number, read: DateRange): Pick<LackingSales, 'what' | 'days'>[] {
  const [above, below] = [days.slice(0, index).findLast(day => day !== null), days.slice(index).find(day => day !== null)];
  const startDate = findLater(read.startDate, below);
  const endDate = [read.endDate, above ?? below ?? read.endDate].sort()[0]!;
  if (startDate > endDate) return [];
  // Each update finds it between other days. Its month mostly stays the same, so that the user isn't told for ever.
  const months = { startDate: getMonth(startDate).startDate, endDate: getMonth(endDate).endDate };
  return listPeriods(months).map(what => ({ what, days: { startDate, endDate } }));
}

/** How many sales from the end of `sales` stand again at the beginning of `next`: new sales have moved them on. */
function countRepeated(sales: ListedSale[], next: ListedSale[]): number {
  let count = Math.min(sales.length, next.length);
  while (count > 0 && !isSame(sales.slice(-count), next.slice(0, count))) count -= 1;
  return count;
}

/** Whether `next` is the page of these sales once more. New ones can have moved others onto it meanwhile. */
function isShownAgain(sales: ListedSale[], next: ListedSale[]): boolean {
  return areAlike(sales, sales.length > 0 ? next.slice(-sales.length) : next);
}

function areEqual(sales: ListedSale[]): boolean {
  return new Set(sales.map(({ identity }) => identity)).size === 1;
}

function areOfOneDay(sales: ListedSale[]): boolean {
  return new Set(sales.map(({ record }) => record.saleDate)).size === 1;
}

function isSame(sales: ListedSale[], others: ListedSale[]): boolean {
  return sales.length === others.length && sales.every(({ identity }, index) => identity === others[index]!.identity);
}

/** Whether these are the same sales, in whatever order: a site can list those of a day in another one each time. */
function areAlike(sales: ListedSale[], others: ListedSale[]): boolean {
  const describe = (list: ListedSale[]): string => list.map(({ identity }) => identity).sort().join('\n');
  return describe(sales) === describe(others);
}

/** Whether a page still shows these sales, and not only equal ones, as it can when new sales have moved them on. */
function isUnmoved(shown: ListedSale[], sales: ListedSale[]): boolean {
  return isSame(shown, sales) || (areAlike(shown, sales) && countRepeated(shown, sales) < sales.length / 2);
}

function findLater(day: string, other = day): string {
  return day > other ? day : other;
}
