import { createHash } from 'node:crypto';

import { addDays } from '../../shared/calendar.ts';
import { type Clock, systemClock } from '../common/clock.ts';
import type { DateRange, EarningsSyncState, RawEarningsTransaction } from '../database/records.ts';
import type { EarningsReadOptions } from './readers.ts';
import { getPauseMs } from './requestKit.ts';
import type { AgencySite } from './site.ts';
import { findUnreadDays } from './stretches.ts';

/** A list of sales, newest first, that gives them no number and shows them by the page, not by the day. */
export interface SalesList {
  site: AgencySite;
  readPage(page: number): Promise<SalesPage>;
  /** How many sales a full page shows, where that is known. */
  pageSize?: number;
}

export interface SalesPage {
  sales: ListedSale[];
  /** How many pages the list has by now; null when the page doesn't say. */
  pages: number | null;
}

export interface ListedSale {
  /** All that the row shows. Equal sales of one day can stand for each other. */
  identity: string;
  record: RawEarningsTransaction & { saleDate: string };
}

const ALL_DAYS: DateRange = { startDate: '1990-01-01', endDate: '9999-12-31' };
/** So many sales of a first import are saved at once, or a few more. */
const STRETCH_SIZE = 500;
/** How often a page is read while new sales keep coming in. */
const MOVING_ATTEMPTS = 5;

/**
 * Every sale, down to the first page that is wholly older than the newest stored one: that day can have gone on since.
 * So an equal sale gets the same key whenever it is read. An interrupted first import goes on where it stopped.
 */
export async function readNewSales(
  { site, readPage, pageSize = 0 }: SalesList,
  { initialImportComplete = false, latestSaleDate = null, readStretches = [] }: Partial<EarningsSyncState>,
  { clock = systemClock, onProgress, onStretch }: EarningsReadOptions,
): Promise<RawEarningsTransaction[]> {
  let sales: ListedSale[] = [];
  if (initialImportComplete) {
    await readDays({ ...ALL_DAYS, ...(latestSaleDate && { startDate: latestSaleDate.slice(0, 10) }) }, 1);
  } else {
    const [newest, ...older] = findUnreadDays(ALL_DAYS, readStretches).reverse();
    await readDays(newest!, 1);
    for (const range of older) await readDays(range, await findPage(readPage, range.endDate, clock));
  }
  return numberEqualSales(site, sales);

  async function readDays({ startDate, endDate }: DateRange, firstPage: number): Promise<void> {
    // A first import can meet the sales around a range again when it reads the next one.
    const isWanted = ({ record: { saleDate } }: ListedSale): boolean => {
      return saleDate <= endDate && (saleDate >= startDate || initialImportComplete);
    };
    let lastSales: ListedSale[] = [];
    for (let number = firstPage; ; number += 1) {
      const page = await readNextPage(readPage, number, lastSales, clock);
      // A changed page must not pass for the end of all sales.
      const hasMore = number === 1 ? initialImportComplete && latestSaleDate !== null : number <= (page.pages ?? 0);
      if (page.sales.length === 0 && hasMore) {
        throw new Error(`${site.name} sales list: page ${number} was empty before the end`);
      }
      if (page.sales.length === 0 || await isRepetition(number, page, lastSales)) break;
      sales.push(...page.sales.slice(page.repeated).filter(isWanted));
      onProgress?.(number, page.pages);

      lastSales = page.sales;
      pageSize = Math.max(pageSize, lastSales.length);
      const isLast = page.pages === null ? lastSales.length < pageSize : number >= page.pages;
      if (isLast || lastSales.every(({ record }) => record.saleDate < startDate)) break;
      const lastDay = lastSales.at(-1)!.record.saleDate;
      if (await handOver({ startDate: addDays(lastDay, 1), endDate }, STRETCH_SIZE)) endDate = lastDay;
      await clock.sleep(getPauseMs(clock.random));
    }
    await handOver({ startDate, endDate }, 0);
  }

  /** A site that doesn't count its pages shows the last one again for those past the end. */
  async function isRepetition(
    number: number, { sales: next, pages }: SalesPage, lastSales: ListedSale[],
  ): Promise<boolean> {
    if (!isSame(next, lastSales)) return false;
    // A popular file can fill pages with equal sales.
    const isOneSaleOnly = next.every(({ identity }) => identity === next[0]!.identity);
    if (pages === null) return !isOneSaleOnly || isSame(next, (await readPage(number * 2)).sales);
    if (!isOneSaleOnly) throw new Error(`${site.name} sales list: same page returned twice`);
    return false;
  }

  /** Lets a first import save days that are read to their end, when there are enough sales. */
  async function handOver(days: DateRange, least: number): Promise<boolean> {
    const isComplete = ({ record: { saleDate } }: ListedSale): boolean => {
      return saleDate >= days.startDate && saleDate <= days.endDate;
    };
    const complete = onStretch ? sales.filter(isComplete) : [];
    if (!onStretch || complete.length < least) return false;
    await onStretch({ ...days, transactions: numberEqualSales(site, complete) });
    sales = sales.filter(sale => !isComplete(sale));
    return true;
  }
}

/** The first page with a sale of the day or an older one, found in a few steps. */
async function findPage(readPage: SalesList['readPage'], day: string, clock: Clock): Promise<number> {
  let [low, high] = [0, Infinity];
  let lastSales: ListedSale[] = [];
  while (high - low > 1) {
    const number = Math.min(Math.max(1, low * 2), Math.floor((low + high) / 2));
    await clock.sleep(getPauseMs(clock.random));
    const { sales, pages } = await readPage(number);
    const isReached = isSame(sales, lastSales) || sales.some(({ record }) => record.saleDate <= day);
    if (isReached) high = number;
    else low = number;
    high = Math.min(high, pages ?? Infinity);
    lastSales = sales;
  }
  return high;
}

/**
 * Reads the page that follows the last sales. New sales that come in meanwhile move the others on: `repeated` tells how
 * many of the page's sales were the last ones of the page before.
 */
async function readNextPage(
  readPage: SalesList['readPage'], number: number, lastSales: ListedSale[], clock: Clock,
): Promise<SalesPage & { repeated: number }> {
  let movedBefore = 0;
  for (let attempt = 1; ; attempt += 1) {
    const page = await readPage(number);
    if (isSame(page.sales, lastSales) || countRepeated(lastSales, page.sales) === 0) return { ...page, repeated: 0 };
    // They can also be equal sales. The page before tells how far its sales have moved, if they now stand still.
    await clock.sleep(getPauseMs(clock.random));
    const { sales } = await readPage(number - 1);
    const moved = lastSales.length - countRepeated(sales, lastSales);
    if (moved === movedBefore || attempt === MOVING_ATTEMPTS) {
      return { ...page, repeated: countRepeated(lastSales, page.sales, moved) };
    }
    movedBefore = moved;
    await clock.sleep(getPauseMs(clock.random));
  }
}

/** How many of the next sales are the last ones again. */
function countRepeated(sales: ListedSale[], next: ListedSale[], most = next.length): number {
  for (let count = Math.min(most, sales.length, next.length); count > 0; count -= 1) {
    if (isSame(sales.slice(-count), next.slice(0, count))) return count;
  }
  return 0;
}

function isSame(sales: ListedSale[], others: ListedSale[]): boolean {
  return sales.length === others.length && sales.every(({ identity }, index) => identity === others[index]!.identity);
}

/** The key doesn't depend on where a sale stands: whichever comes first among equal ones is the first. */
function numberEqualSales({ id }: AgencySite, sales: ListedSale[]): RawEarningsTransaction[] {
  const counts = new Map<string, number>();
  return sales.map(({ identity, record }) => {
    const count = (counts.get(identity) ?? 0) + 1;
    counts.set(identity, count);
    const digest = createHash('sha1').update(identity).digest('hex').slice(0, 16);
    return { transactionKey: `${id}:${digest}:${count}`, ...record };
  });
}
