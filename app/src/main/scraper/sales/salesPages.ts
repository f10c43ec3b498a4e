import { createHash } from 'node:crypto';

import { addDays } from '../../../shared/calendar.ts';
import { readAmount } from '../../common/amounts.ts';
import { type Clock, systemClock } from '../../common/clock.ts';
import type { DateRange, EarningsSyncState, RawEarningsTransaction } from '../../database/records.ts';
import { getPauseMs } from '../pages/requestKit.ts';
import type { AgencySite } from '../pages/site.ts';
import type { EarningsReadOptions } from '../readers.ts';
import type { EarningsReadResult } from '../records.ts';
import { findUnreadDays, getReadStart, listWholeDays } from './stretches.ts';

/** A list of sales, newest first, of a site that gives sales no id and can be asked for a page, but not for a day. */
export interface SalesList {
  site: AgencySite;
  readPage(page: number): Promise<SalesPage>;
}

export interface SalesPage {
  sales: ListedSale[];
  /** How many pages the list has by now; null when the page doesn't say. */
  pages: number | null;
}

export interface ListedSale {
  /** All that the row shows. Equal sales of one day can stand for each other. */
  identity: string;
  record: SaleRecord;
}

type SaleRecord = RawEarningsTransaction & { saleDate: string };

interface ReadPage extends SalesPage {
  number: number;
  /** How many of its sales were already the last ones of the page before, because new ones had come in. */
  repeated: number;
  /** How many new sales had been noticed when this page was read: each has moved all others on by one place. */
  moved: number;
}

type FoundSales = Required<Pick<EarningsReadResult, 'transactions' | 'readSales'>>;

interface Block {
  /** The first of them is the last page of the block before. */
  pages: ReadPage[];
  isEnd: boolean;
  /** What is wrong with a page, such as that it is empty before the end: the list has changed, or the site fails. */
  problem?: string;
}

const ALL_DAYS: DateRange = { startDate: '1990-01-01', endDate: '9999-12-31' };
/** So many sales are read, checked and handed over at once, or a few more. */
const BLOCK_SIZE = 200;
/** So many first pages are all looked at again, as it is new sales that are taken off a list; of later ones, each fifth. */
const CHECKED_PAGES = 10;
const CHECK_DISTANCE = 5;
/** How often a block is read while its sales are moving, and how often its pages are looked at. */
const MOST_ATTEMPTS = 5;
const MOST_LOOKS = 3;

/**
 * Reads every sale since a few days before the last read (`getReadStart`), as sales can be listed late or corrected. It
 * reads whole days only, so that equal sales get the same keys each time. An interrupted first import goes on where it
 * stopped.
 */
export async function readNewSales(
  { site, readPage }: SalesList,
  syncState: Partial<EarningsSyncState>,
  { clock = systemClock, onProgress, onStretch, days }: EarningsReadOptions,
): Promise<FoundSales> {
  const { initialImportComplete = false, latestSaleDate = null, readStretches = [] } = syncState;
  const found = new Map<unknown, SaleRecord>();
  const handOver: (stretch: DateRange & { transactions: SaleRecord[] }) => void | Promise<void> = onStretch ?? (({ transactions }) => {
    for (const sale of transactions) found.set(sale.transactionKey, sale);
  });
  const lackingDays: DateRange[] = [];
  let pageSize = 0;
  if (!initialImportComplete) {
    for (const range of findUnreadDays(ALL_DAYS, readStretches).reverse()) await readDays(range);
    return { transactions: [...found.values()], readSales: [] };
  }
  const range = days ?? { ...ALL_DAYS, ...(latestSaleDate && { startDate: getReadStart(syncState)! }) };
  await readDays(range);
  return findWholeDays([...found.values()], range, latestSaleDate, lackingDays);

  /**
   * A block counts when its pages still stand where they were read. Otherwise more than a page was sold meanwhile (the
   * computer slept), or a sale was taken off the list and has hidden another one: the block is read again.
   */
  async function readDays({ startDate, endDate }: DateRange): Promise<void> {
    let pageBefore: ReadPage | null = null;
    let counts = new Map<string, number>();
    for (let attempt = 1; startDate <= endDate;) {
      const { pages, isEnd, problem }: Block = await readBlock({ startDate, endDate }, pageBefore);
      if (problem || !await isUnmoved(pages)) {
        if (attempt === MOST_ATTEMPTS) {
          throw new Error(`${site.name} sales list: ${problem ?? 'it kept changing while it was read'}`);
        }
        attempt += 1;
        pageBefore = null;
        counts = new Map();
        continue;
      }
      const newPages = pageBefore ? pages.slice(1) : pages;
      // Some pages always lack a row. It can be a stored sale: the days of such a page don't count as read whole.
      lackingDays.push(...pages.slice(0, -1).filter(page => page.sales.length < pageSize).map(findDays));
      const sales = newPages.flatMap(page => page.sales.slice(page.repeated));
      // Single rows can stand out of date order: all are saved, and those of a day that goes on are read once more.
      const openDay = isEnd ? addDays(startDate, -1) : findNewestDay(pages.at(-1)!);
      await handOver({ startDate: addDays(openDay, 1), endDate, transactions: numberEqualSales(site, sales, counts) });
      endDate = openDay;
      pageBefore = pages.at(-1) ?? null;
      attempt = 1;
    }
  }

  async function readBlock({ startDate, endDate }: DateRange, pageBefore: ReadPage | null): Promise<Block> {
    const pages = pageBefore ? [pageBefore] : [];
    let saleCount = 0;
    for (let number = pageBefore ? pageBefore.number + 1 : await findPage(readPage, endDate, clock); ; number += 1) {
      if (pages.length > 0) await clock.sleep(getPauseMs(clock.random));
      const page = await readNextPage(readPage, number, pages.at(-1), clock);
      const lastSales = pages.at(-1)?.sales ?? [];
      if (endsWith(page.sales, lastSales) && await isPastEnd(page)) return { pages, isEnd: true };
      const problem = findProblem(page, lastSales);
      if (problem) return { pages, isEnd: true, problem };
      pages.push(page);
      onProgress?.(number, page.pages);
      pageSize = Math.max(pageSize, page.sales.length);
      saleCount += page.sales.length;
      const isOlder = page.sales.every(({ record }) => record.saleDate < startDate);
      if (isOlder || number >= (page.pages ?? Infinity)) return { pages, isEnd: true };
      if (saleCount >= BLOCK_SIZE && findNewestDay(page) < endDate) return { pages, isEnd: false };
    }
  }

  /** A site that doesn't count its pages shows the last one again for all those past the end, or empty ones. */
  async function isPastEnd({ number, sales, pages }: ReadPage): Promise<boolean> {
    // A changed page must not pass for the end of all sales.
    if (number === 1) return latestSaleDate === null;
    return pages === null ? endsWith((await readPage(number * 2)).sales, sales) : number > pages;
  }

  /** Looks again at some pages, and at those that lacked a row. New sales push all of them on by as many places. */
  async function isUnmoved(pages: ReadPage[]): Promise<boolean> {
    const last = pages.at(-1);
    const doubtful = pages.filter((page, index) => {
      const isChecked = page.number <= CHECKED_PAGES || index % CHECK_DISTANCE === 0;
      return page !== last && (isChecked || page.sales.length < pageSize);
    });
    for (let attempt = 1; attempt <= MOST_LOOKS; attempt += 1) {
      // The first time without the block's last page: where no other has moved, it hasn't either.
      const isRepeated = attempt > 1;
      const looks: [page: ReadPage, sales: ListedSale[]][] = [];
      for (const page of isRepeated ? [...doubtful, last!] : doubtful) {
        await clock.sleep(getPauseMs(clock.random));
        looks.push([page, (await readPage(page.number)).sales]);
      }
      for (let newSales = 0; newSales <= (isRepeated ? pageSize : 0); newSales += 1) {
        if (looks.every(([page, sales]) => isMovedBy(last!.moved - page.moved + newSales, page.sales, sales))) return true;
      }
    }
    return false;
  }
}

/**
 * What each sale has brought. A text that can't be read stays a text: the store then notes that it can't book the sale. When
 * none of several can be read, the page has changed.
 */
export function readSaleAmounts({ name }: AgencySite, texts: readonly string[]): (number | string)[] {
  const amounts = texts.map(text => readAmount(text, 'point') ?? text);
  if (amounts.length > 1 && amounts.every(amount => typeof amount === 'string')) throw new Error(`${name} sales: unreadable amounts`);
  return amounts;
}

/**
 * Leaves out the days that were not read whole: the one within which the last page ends, and those before the range. They
 * stay as an earlier read has stored them. Only the latest stored day can have got sales since: its sales are kept. What is
 * stored of the `lackingDays` stays, too.
 */
function findWholeDays(
  sales: SaleRecord[], range: DateRange, latestSaleDate: string | null, lackingDays: readonly DateRange[],
): FoundSales {
  const lastSale = sales.at(-1);
  if (!lastSale) return { transactions: [], readSales: [] };
  const firstDay = [range.startDate, addDays(lastSale.saleDate, 1)].sort()[1]!;
  const [lastDay] = [range.endDate, sales.map(({ saleDate }) => saleDate).sort().at(-1)!].sort();
  const [keptFrom] = [firstDay, latestSaleDate?.slice(0, 10) ?? ALL_DAYS.startDate].sort();
  const readSales = listWholeDays({ startDate: firstDay, endDate: lastDay! }, lackingDays);
  // A sale with an older date that stands above these days has just come in: it is kept, too.
  const end = sales.findLastIndex(({ saleDate }) => saleDate >= keptFrom!) + 1;
  // Days that stand above a range that was asked for can have changed since they were read: their sales would count twice.
  return { transactions: sales.slice(0, end).filter(({ saleDate }) => saleDate <= range.endDate), readSales };
}

/** The last page before the day's first sale, found in a few steps. */
async function findPage(readPage: SalesList['readPage'], day: string, clock: Clock): Promise<number> {
  if (day === ALL_DAYS.endDate) return 1;
  let [low, high] = [0, Infinity];
  let lastSales: ListedSale[] = [];
  while (high - low > 1) {
    const number = Math.min(Math.max(1, low * 2), Math.floor((low + high) / 2));
    await clock.sleep(getPauseMs(clock.random));
    const { sales, pages } = await readPage(number);
    const isReached = sales.length === 0 || isSame(sales, lastSales) || sales.some(({ record }) => record.saleDate <= day);
    if (isReached) high = number;
    else low = number;
    high = Math.min(high, pages ?? Infinity);
    lastSales = sales;
  }
  return Math.max(1, low);
}

/** New sales that come in meanwhile move the others on, and the last ones of the page before come again. */
async function readNextPage(
  readPage: SalesList['readPage'], number: number, pageBefore: ReadPage | undefined, clock: Clock,
): Promise<ReadPage> {
  const { sales: lastSales, moved: movedInAll } = pageBefore ?? { sales: [], moved: 0 };
  let movedBefore = 0;
  for (let attempt = 1; ; attempt += 1) {
    const page = await readPage(number);
    if (isSame(page.sales, lastSales) || countRepeated(lastSales, page.sales) === 0) {
      return { ...page, number, repeated: 0, moved: movedInAll };
    }
    // What looks repeated can also be other, equal sales. The page before tells how far its sales have really moved, once
    // two looks at it agree.
    await clock.sleep(getPauseMs(clock.random));
    const { sales } = await readPage(number - 1);
    const moved = lastSales.length - countRepeated(sales, lastSales);
    if (moved === movedBefore || attempt === MOST_ATTEMPTS) {
      const repeated = countRepeated(lastSales, page.sales, moved);
      return { ...page, number, repeated, moved: movedInAll + repeated };
    }
    movedBefore = moved;
    await clock.sleep(getPauseMs(clock.random));
  }
}

function findProblem({ number, sales }: ReadPage, lastSales: ListedSale[]): string | null {
  if (sales.length === 0) return `page ${number} was empty before the end`;
  // A popular file can fill pages with equal sales.
  const isOneSaleOnly = sales.every(({ identity }) => identity === sales[0]!.identity);
  return isSame(sales, lastSales) && !isOneSaleOnly ? 'same page returned twice' : null;
}

/** How many sales from the end of `sales` stand again at the beginning of `next`. */
function countRepeated(sales: ListedSale[], next: ListedSale[], most = next.length): number {
  for (let count = Math.min(most, sales.length, next.length); count > 0; count -= 1) {
    if (isSame(sales.slice(-count), next.slice(0, count))) return count;
  }
  return 0;
}

/** Whether a page shows now what it did before, except that so many new sales have pushed its last ones away. */
function isMovedBy(count: number, before: ListedSale[], now: ListedSale[]): boolean {
  const left = now.slice(count);
  return left.length > 0 && left.length >= before.length - count && isSame(left, before.slice(0, left.length));
}

/** Whether `sales` can be the page of the `last` sales again, with new ones above them. Also true for an empty page. */
function endsWith(sales: ListedSale[], last: ListedSale[]): boolean {
  return sales.length === 0 || isSame(sales.slice(-last.length), last);
}

function isSame(sales: ListedSale[], others: ListedSale[]): boolean {
  return sales.length === others.length && sales.every(({ identity }, index) => identity === others[index]!.identity);
}

function findNewestDay(page: SalesPage): string {
  return findDays(page).endDate;
}

function findDays({ sales }: SalesPage): DateRange {
  const days = sales.map(({ record }) => record.saleDate).sort();
  return { startDate: days[0]!, endDate: days.at(-1)! };
}

/**
 * The key doesn't depend on where a sale stands: whichever comes first among equal ones is the first. `counts` has those
 * that were met before.
 */
function numberEqualSales(
  { id }: AgencySite, sales: ListedSale[], counts: Map<string, number>,
): SaleRecord[] {
  return sales.map(({ identity, record }, index) => {
    const [above, below] = [sales[index - 1], sales[index + 1]].map(sale => sale?.record.saleDate);
    // A sale below older ones: later reads of its day end before they reach it.
    const isBelowItsDay = above && below && record.saleDate > above && above >= below;
    const count = (counts.get(identity) ?? 0) + 1;
    counts.set(identity, count);
    const digest = createHash('sha1').update(identity).digest('hex').slice(0, 16);
    return { transactionKey: `${id}:${digest}:${count}`, ...record, ...(isBelowItsDay && { isBelowItsDay }) };
  });
}
