import type { DateRange, EarningsSyncState, RawEarningsTransaction, SalesList } from '../../app/src/main/database/records.ts';
import type { EarningsReadOptions } from '../../app/src/main/scraper/readers.ts';
import { getDays, isWithin, type LackingSales, type SalesAnswer } from '../../app/src/main/scraper/sales/answers.ts';
import { createEarningsReader, type SalesReading } from '../../app/src/main/scraper/sales/reading.ts';
import { isLasting } from '../../app/src/main/scraper/pages/siteError.ts';
import { findUnreadDays, findUnreadMonths, getMonth, getReadStart, listPeriods } from '../../app/src/main/scraper/sales/stretches.ts';
import { addDays, formatLocalDate, formatUtcDate } from '../../app/src/shared/calendar.ts';
import { nameRecord, type Page, type Row, type Site, type SiteSale, type Way } from './site.ts';

interface Task {
  site: Site;
  options: EarningsReadOptions;
  reading: SalesReading;
  /** All that a read has to cover. */
  span: DateRange;
  firstDay: string;
  syncState: Partial<EarningsSyncState>;
  listStored(): readonly RawEarningsTransaction[];
}

type ReadMonth = SalesAnswer & { asStored: string[] };

/** Statements of the months before the last read are corrected now and then. */
const CORRECTED_DAYS = 32;
const RANGE_DAYS = 30;
const LIST_PAGE = 10;

const READERS: Record<Way, (task: Task) => Promise<void>> = {
  ranges: readRanges, days: readMonths, statements: readStatements, list: readList,
};

/** The reader of the invented agency, whose first sale is of the `firstDay`. */
export function createReader(firstDay: string, listStored: Task['listStored']) {
  const getEarnings = createEarningsReader<Site>(async (site, _agency, syncState, options, reading) => {
    const now = new Date(options.clock!.now());
    const startDate = (syncState.initialImportComplete && getReadStart(syncState)) || firstDay;
    // The site's day can be one ahead of this computer's.
    const span = { startDate, endDate: [formatLocalDate(now), formatUtcDate(now)].sort()[1]! };
    await READERS[site.way]({ site, syncState, options, reading, span, firstDay, listStored });
    return { initialImportComplete: true, ...(site.way === 'statements' && { latestStatement: site.getLatestStatement() }) };
  });
  const repeat: typeof getEarnings = (site, agency, syncState, options) => getEarnings(site, agency, syncState, {
    ...options,
    onAnswer: async answer => {
      if (site.trouble.has('repetitions')) await options!.onAnswer!(answer);
      await options!.onAnswer!(answer);
    },
  });
  return repeat;
}

/**
 * Newest first. The site's days begin later than ours: a day is shown whole only together with those around it. A first import
 * does without, as it asks for all days once.
 */
async function readRanges({ site, syncState: { initialImportComplete, readStretches = [] }, options: { only }, reading, span, firstDay }: Task): Promise<void> {
  const ranges = only ? [getDays(only.what)] : initialImportComplete ? [span]
    : findUnreadDays(span, readStretches).reverse().flatMap(splitRange);
  const margin = initialImportComplete ? 1 : 0;
  const lists: SalesList[] = only ? [only.kind as SalesList] : ['payments', 'sales'];
  for (const [index, range] of ranges.entries()) {
    for (const list of site.hasPayments ? lists : [null]) {
      // There are few payments: all of them come on one page.
      const read = list === 'payments' && !only ? { ...range, startDate: firstDay } : range;
      const part = { read, ...(list && { lists: [list] }), ...(margin === 0 && { edges: 'both' as const }) };
      await reading.askDays({ ...part, isNewest: !only && index === 0 && list !== 'payments' }, async days => {
        const asked = { startDate: addDays(days.startDate, -margin), endDate: addDays(days.endDate, margin) };
        const { rows, unlisted } = site.show(({ siteDay, record }) => (
          isWithin(siteDay, asked) && (!list || (record.sourceAssetId === '__bonus__') === (list === 'payments'))));
        const isOfDays = ({ day }: SiteSale) => margin === 0 || isWithin(day, days);
        const page = { rows: rows.filter(({ sale }) => isOfDays(sale)), unlisted: unlisted.filter(isOfDays) };
        return { ...part, read: days, hasOthers: rows.length > 0, ...readPage(page, listPeriods(margin === 0 ? { ...days, endDate: addDays(days.endDate, 1) } : days)) };
      });
    }
  }
}

function splitRange({ startDate, endDate }: DateRange): DateRange[] {
  const start = addDays(endDate, -RANGE_DAYS);
  if (start <= startDate) return [{ startDate, endDate }];
  return [{ startDate: start, endDate }, ...splitRange({ startDate, endDate: addDays(start, -1) })];
}

/** The site shows the sums of a month's days. Only those days are opened that differ from the stored ones. */
async function readMonths({ site, syncState, options: { only, isSpared }, reading, span, listStored }: Task): Promise<void> {
  const months = only ? [getDays(only.what)] : findUnreadMonths(span, syncState.readStretches ?? []).reverse();
  const stored = Map.groupBy(listStored(), sale => String(sale.saleDate));
  for (const [index, read] of months.entries()) {
    await reading.ask({ read, isNewest: !only && index === 0 }, async () => {
      const { rows, unlisted } = site.show(({ day }) => isWithin(day, getMonth(read.startDate)));
      const shown = Map.groupBy([...rows.map(row => row.sale), ...unlisted], ({ day }) => day);
      const answer = {
        read, sales: [], lacking: [], asStored: [], hasOthers: rows.length > 0,
        unlisted: unlisted.filter(({ day }) => isWithin(day, read)).length,
      } as ReadMonth;
      for (const day of new Set([...shown.keys(), ...stored.keys()])) {
        if (!isWithin(day, read)) continue;
        const isStored = addUp(shown.get(day)?.map(({ record }) => record)) === addUp(stored.get(day));
        if (isStored) answer.asStored.push(day);
        else if (isSpared!({ kind: 'sales', what: day }) || !isShown(() => site.open(day === site.lostPlace))) {
          answer.lacking.push({ what: day });
        } else {
          const { sales, lacking } = readRows(rows.filter(({ sale }) => sale.day === day), [day]);
          answer.sales.push(...sales);
          answer.lacking.push(...lacking);
        }
      }
      return answer;
    });
  }
}

function addUp(sales: readonly RawEarningsTransaction[] = []): string {
  return `${sales.length} for ${sales.reduce((sum, { earnings }) => sum + Number(earnings), 0).toFixed(4)}`;
}

function isShown(open: () => void): boolean {
  try {
    open();
    return true;
  } catch (error) {
    if (isLasting(error)) throw error;
    return false;
  }
}

async function readStatements(
  { site, syncState, options: { only, isSpared, wasLacking }, reading, span }: Task,
): Promise<void> {
  const { initialImportComplete, lastEarningsSync = null, readStretches = [] } = syncState;
  const latest = site.getLatestStatement();
  const [reference] = [(lastEarningsSync ?? latest).slice(0, latest.length), latest].sort();
  const corrected = addDays(`${reference}-01`, -CORRECTED_DAYS);
  const unread = { startDate: initialImportComplete ? corrected : span.startDate, endDate: getMonth(latest).endDate };
  const months = findUnreadMonths(unread, readStretches.filter(({ endDate }) => endDate < corrected)).reverse()
    .map(({ startDate }) => startDate.slice(0, latest.length))
    .filter(what => what === latest || !isSpared!({ kind: 'sales', what }))
    // Older ones that were refused are asked for on their own: they say nothing about the site.
    .filter(what => !initialImportComplete || what === latest || !wasLacking!({ kind: 'sales', what }));
  const asked = only && findUnreadMonths(getDays(only.what), []).map(({ startDate }) => startDate.slice(0, latest.length));
  for (const read of asked?.filter(month => month <= latest) ?? months) {
    await reading.ask({ read, isNewest: !only && read === latest }, async () => (
      { read, ...readPage(site.show(({ statement }) => statement === read), [read]) }));
  }
}

async function readList({ site, options: { only }, reading, span }: Task): Promise<void> {
  const asked = only ? getDays(only.what) : span;
  await reading.ask({ read: asked, isNewest: !only }, async () => {
    const { rows, unlisted } = site.show(() => true);
    // Single rows can stand below older ones. So only a whole page of older ones is the end.
    const isOlder = ({ sale }: Row) => sale.day < asked.startDate;
    const end = rows.findIndex((_, index) => index % LIST_PAGE === 0 && rows.slice(index, index + LIST_PAGE).every(isOlder));
    const [oldest = asked.startDate] = rows.map(({ sale }) => sale.day).sort();
    const isCut = rows.length === site.listed && oldest >= asked.startDate;
    // The list no longer goes back so far.
    if (isCut && oldest > asked.endDate) return { read: getDays(asked.endDate), edges: 'first', sales: [], lacking: [] };
    const read = isCut ? { ...asked, startDate: oldest } : asked;
    const last = rows.slice(0, end < 0 ? rows.length : end).findLastIndex(row => !isOlder(row));
    const page = { rows: rows.slice(0, last + 1).filter(({ sale }) => sale.day <= asked.endDate), unlisted };
    const { sales, ...others } = readPage(page, only ? [only.what] : listPeriods(read));
    const isRead = ({ saleDate, isBelowItsDay }: RawEarningsTransaction) => isBelowItsDay || String(saleDate) >= read.startDate;
    return { read, ...(isCut && { edges: 'first' }), hasOthers: rows.length > 0, ...others, sales: numberEqualSales(sales).filter(isRead) };
  });
}

/** The site gives its sales no id: what a row shows has to do. */
function numberEqualSales(sales: RawEarningsTransaction[]): RawEarningsTransaction[] {
  const counts = new Map<string, number>();
  let oldestAbove = '~';
  return sales.map(sale => {
    const row = `${String(sale.transactionKey).endsWith('renamed')} ${nameRecord(sale)}`;
    const count = (counts.get(row) ?? 0) + 1;
    counts.set(row, count);
    const day = String(sale.saleDate);
    const isBelowItsDay = day > oldestAbove;
    if (!isBelowItsDay) oldestAbove = day;
    return { ...sale, transactionKey: `${row} ${count}`, ...(isBelowItsDay && { isBelowItsDay }) };
  });
}

function readPage({ rows, unlisted }: Page, periods: string[]): Pick<SalesAnswer, 'sales' | 'lacking' | 'unlisted'> {
  return { ...readRows(rows, periods), unlisted: unlisted.length };
}

/** `periods`: all those in which an undated row can be. */
function readRows(rows: readonly Row[], periods: string[]): { sales: RawEarningsTransaction[]; lacking: LackingSales[] } {
  return {
    sales: rows.filter(({ isReadable }) => isReadable).map(({ sale }) => sale.record),
    lacking: rows.filter(({ isReadable }) => !isReadable).flatMap(({ sale, day, file }) => (
      day && !sale.statement ? [{ what: day }] : periods.map(what => ({ what, ...(file !== null && { file }) })))),
  };
}
