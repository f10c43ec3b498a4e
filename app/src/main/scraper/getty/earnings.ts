import { info, warn } from '../../../platform/logger.ts';
import type { AgencyConfig } from '../../../shared/agencies.ts';
import { toMonthKey } from '../../../shared/calendar.ts';
import { systemClock } from '../../common/clock.ts';
import type { DateRange, EarningsSyncState, RawEarningsTransaction, UnreadPeriod } from '../../database/records.ts';
import type { ScrapePage } from '../pages/scrapeWindow.ts';
import { isLasting, SessionError, SiteError } from '../pages/siteError.ts';
import type { EarningsReadOptions } from '../readers.ts';
import type { EarningsReadResult } from '../records.ts';
import { createTolerance, NEVER_SHOWN } from '../sales/unreadSales.ts';
import { buildEarningsPeriods, findLatestStatement } from './earningsPeriods.ts';
import { type Channel, downloadStatement, openExportPage } from './exportPage.ts';
import { findReplacedSales } from './replacedSales.ts';
import { connectSyntheticAssets, readStatements } from './statementRecords.ts';

/** Sales of the contributor's items, and royalties that name none of them. */
const CHANNELS: Channel[] = ['standard', 'connect'];

interface MonthRead {
  sales: RawEarningsTransaction[];
  /** How many amounts stand in rows that can't be read. */
  lost: number;
  /** For each statement, the site has shown it or said that there is none. */
  isShown: boolean;
  /** The statements of which every row could be read, by month and channel: "2026-03 standard". */
  wholeStatements: string[];
}

/** The royalties of every month whose statements can have changed since the last read. */
export async function getEarnings(
  scrapeWindow: ScrapePage, agency: AgencyConfig, syncState: Partial<EarningsSyncState> = {},
  {
    clock = systemClock, onProgress, onStretch, days, findStored = () => null, getStoredSales = () => [],
  }: EarningsReadOptions = {},
): Promise<EarningsReadResult> {
  /** Whether the site has ever shown a statement. */
  let hasShownAny = Boolean(syncState.latestSaleDate || syncState.readStretches?.length);
  const openForm = () => {
    const mayHaveNone = !hasShownAny && !days;
    return openExportPage(scrapeWindow, agency.earningsUrl ?? '/Reports/Export', { mayHaveNone, clock });
  };
  const form = await openForm();
  // The import stays open: the first statement can be out tomorrow, and a page that has lost its lists looks the same.
  if (!form) return { transactions: [], availableEarnings: null, initialImportComplete: false };
  const months = days
    ? buildEarningsPeriods(form).filter(({ startDate, endDate }) => startDate <= days.endDate && endDate >= days.startDate)
    : buildEarningsPeriods(form, syncState);
  // Where the site's archive hangs, only what lies before it is left for later.
  if (!syncState.initialImportComplete) months.reverse();
  info(`[getty] Earnings periods to retrieve: ${months.length}`);

  const latestStatement = toMonthKey(findLatestStatement(form));
  const kinds = CHANNELS.flatMap(channel => form.contractIds.map(contractId => {
    return { channel, contractId, tolerate: createTolerance({ leavesRest: true }) };
  }));
  /** What the site has shown in this read; until then, statements of which it should be able to show one. */
  let known = kinds.map(kind => ({ ...kind, month: latestStatement, isShown: false }));
  const transactions = new Map<unknown, RawEarningsTransaction>();
  const findKnown = (id: string) => transactions.get(id) ?? findStored(id);
  const unreadPeriods: UnreadPeriod[] = [];
  const wholeStatements: string[] = [];
  const silentMonths: DateRange[] = [];

  const readMonth = async (month: string): Promise<MonthRead> => {
    const read: MonthRead = { sales: [], lost: 0, isShown: true, wholeStatements: [] };
    const texts: Record<Channel, string[]> = { standard: [], connect: [] };
    let lacksAny = false;
    for (const kind of kinds) {
      const text = await kind.tolerate(() => download({ ...kind, month }));
      if (text === null) {
        read.isShown = false;
        await requireKnown();
      } else if (text) {
        known = [{ ...kind, month, isShown: true }];
        hasShownAny = true;
        texts[kind.channel].push(text);
      } else {
        lacksAny = true;
      }
    }
    // A site that excuses itself seems to have no statement. But then it doesn't show a known one either.
    const [shown] = known;
    if (lacksAny && shown!.isShown && !await download(shown!)) {
      throw new SiteError('Getty Images statements: the site shows none any more.', { outlook: 'passing' });
    }
    for (const channel of CHANNELS) {
      const statement = readStatements(texts[channel], channel, findKnown);
      info(`[getty] ${month}: ${statement.transactions.length} ${channel} transaction(s)`);
      if (statement.unreadable > 0) warn(`[getty] ${month}: ${statement.unreadable} ${channel} row(s) can't be read.`);
      else if (read.isShown) read.wholeStatements.push(`${month} ${channel}`);
      for (const transaction of statement.transactions) read.sales.push(transaction);
      read.lost += statement.lost;
    }
    return read;
  };

  for (const [index, range] of months.entries()) {
    const month = range.startDate.slice(0, 7);
    onProgress?.(index, months.length, month);
    let read = await readMonth(month);
    // Stored sales that a statement lacks are removed. So where some are missing, the month is read a second time.
    const storedCount = getStoredSales(range).reduce((sum, { count }) => sum + count, 0);
    if (read.isShown && read.sales.length > 0 && read.sales.length < storedCount) {
      const again = await readMonth(month);
      if (!again.isShown || again.sales.length > read.sales.length) read = again;
    }
    const { sales, lost, isShown } = read;
    const isWhole = isShown && lost === 0;
    if (!isWhole) unreadPeriods.push({ period: month, shown: lost > 0 ? `${lost} unreadable` : undefined });
    // A month that lacks sales does not count as read before the user has been told, at the end.
    if (onStretch && isWhole) {
      if (hasShownAny) {
        await onStretch({ ...range, transactions: sales });
        // The site can have excused itself in the months before its first statement: they are read again.
        months.push(...silentMonths.splice(0));
      } else {
        silentMonths.push(range);
      }
      continue;
    }
    for (const sale of sales) transactions.set(sale.transactionId, sale);
    wholeStatements.push(...read.wholeStatements);
  }
  info(`[getty] Earnings synchronization complete: ${months.length} month(s)`);
  if (!hasShownAny && days) throw new SiteError('Getty Images statements: the site has never shown any.');
  if (!hasShownAny && !syncState.initialImportComplete) {
    const years = new Set(months.map(({ startDate }) => startDate.slice(0, 'YYYY'.length)));
    unreadPeriods.push(...Array.from(years, period => ({ period, shown: NEVER_SHOWN })));
  }
  return {
    transactions: [...transactions.values()],
    availableEarnings: null,
    availableEarningsCurrency: 'USD',
    syntheticAssets: connectSyntheticAssets,
    initialImportComplete: true,
    unreadPeriods,
    replacedRows: await findReplacedSales(wholeStatements, [...transactions.values()]),
    latestStatement,
  };

  /** If the site doesn't show a known statement either, it is in trouble: this fails, and the read ends here. */
  async function requireKnown(): Promise<void> {
    const [statement, ...others] = known;
    try {
      await download(statement!);
    } catch (error) {
      // A contract that has ended can be one that the site never shows.
      if (others.length === 0 || isLasting(error)) throw error;
      known = others;
      await requireKnown();
    }
  }

  /** A first import can take longer than a session lasts here. The contributor site gives another one. */
  async function download(
    { month, channel, contractId }: { month: string; channel: Channel; contractId: string },
  ): Promise<string> {
    const ask = () => downloadStatement(scrapeWindow, month, channel, contractId, clock);
    const text = await ask().catch(async (error: unknown) => {
      if (!(error instanceof SessionError)) throw error;
      await openForm();
      return ask();
    });
    // A page can be an apology: the statement is there a moment later.
    return text ?? await ask() ?? '';
  }
}
