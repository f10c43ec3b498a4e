import { info } from '../../../platform/logger.ts';
import type { AgencyConfig } from '../../../shared/agencies.ts';
import { toMonthKey } from '../../../shared/calendar.ts';
import { systemClock } from '../../common/clock.ts';
import type { EarningsSyncState } from '../../database/records.ts';
import type { ScrapePage } from '../pages/scrapeWindow.ts';
import { isRefusal, isTimeout, SessionError, SiteError } from '../pages/siteError.ts';
import type { EarningsReadOptions } from '../readers.ts';
import { getDays, isWithin, type SalesAnswer } from '../sales/answers.ts';
import { createEarningsReader, type SalesReading } from '../sales/reading.ts';
import { buildEarningsPeriods, findLatestStatement } from './earningsPeriods.ts';
import { type Channel, downloadStatement, openExportPage } from './exportPage.ts';
import { findKnownStatement, type StatementName } from './knownStatement.ts';
import { connectSyntheticAssets, readStatements } from './statementRecords.ts';

/** Sales of the contributor's items, and royalties that name none of them. */
const CHANNELS: Channel[] = ['standard', 'connect'];

/** The royalties of every month whose statements can have changed since the last read. */
export const getEarnings = createEarningsReader(async (
  scrapeWindow: ScrapePage, agency: AgencyConfig, syncState: Partial<EarningsSyncState>,
  { clock = systemClock, onProgress, only, findStored, getStoredSales = () => [] }: EarningsReadOptions, reading: SalesReading,
) => {
  const result = { availableEarnings: null, availableEarningsCurrency: 'USD', syntheticAssets: connectSyntheticAssets };
  /** A statement that the site has. Where it seems to lack another one, it may only excuse itself: then it lacks this one, too. */
  let known = findKnownStatement();
  const openForm = () => (
    openExportPage(scrapeWindow, agency.earningsUrl ?? '/Reports/Export', { mayHaveNone: known === null, clock }));
  const form = await openForm();
  // The import stays open: the first statement can be out tomorrow, and a page that has lost its lists looks the same.
  if (!form) return { ...result, initialImportComplete: false };
  const months = buildEarningsPeriods(form, only ? {} : syncState).map(({ startDate }) => startDate.slice(0, 'YYYY-MM'.length))
    .filter(month => !only || isWithin(`${month}-01`, getDays(only.what.slice(0, 'YYYY-MM'.length))));
  // Where the site's archive hangs, only what lies before it is left for later.
  if (!syncState.initialImportComplete) months.reverse();
  info(`[getty] Earnings periods to retrieve: ${months.length}`);

  const silentMonths: string[] = [];
  for (const [index, month] of months.entries()) {
    onProgress?.(index, months.length, month);
    await reading.ask({ read: month }, async () => {
      const answer = await readMonth(month);
      const storedCount = getStoredSales(getDays(month)).reduce((sum, { count }) => sum + count, 0);
      if (!answer || answer.sales.length >= storedCount) return answer;
      // Statements can come in half, without a word and on several days. The older ones are asked for no more after that.
      const again = await readMonth(month);
      return again && again.sales.length > answer.sales.length ? again : answer;
    });
    // The site can have excused itself in the months before the first statement that it has shown: they are read again.
    if (known) months.push(...silentMonths.splice(0));
  }
  for (const month of silentMonths) await reading.handOver({ read: month, sales: [], lacking: [] });
  info(`[getty] Earnings synchronization complete: ${months.length} month(s)`);
  return { ...result, initialImportComplete: true, latestStatement: toMonthKey(findLatestStatement(form)) };

  /** The statements of all contracts: an invoice can stand on several. */
  async function readMonth(month: string): Promise<SalesAnswer | void> {
    const texts: Record<Channel, string[]> = { standard: [], connect: [] };
    const lacking: SalesAnswer['lacking'] = [];
    let failure: unknown = null;
    const statements = CHANNELS.flatMap(channel => form!.contractIds.map(contractId => ({ month, channel, contractId })));
    const readAll = async (wanted: StatementName[], ask = download): Promise<StatementName[]> => {
      const absent: StatementName[] = [];
      for (const statement of wanted) {
        try {
          const text = await ask(statement);
          if (text) known = statement;
          if (text) texts[statement.channel].push(text);
          else absent.push(statement);
        } catch (error) {
          if (!isRefusal(error)) throw error;
          failure = error;
          lacking.push({ what: month });
          if (isTimeout(error)) break;
        }
      }
      return absent;
    };
    const absent = await readAll(statements);
    if (known && absent.length + lacking.length > 0) {
      await requireKnown(known);
      if (!isTimeout(failure)) await readAll(absent, downloadAtLength);
    }
    if (lacking.length === statements.length || isTimeout(failure)) {
      // The site is well: this counts as lacking now, and not only when another month has been shown.
      if (known) await reading.handOver({ read: month, sales: [], lacking: [{ what: month }], isRefused: true });
      throw failure;
    }
    if (!known) {
      silentMonths.push(month);
      return;
    }
    const sales = CHANNELS.flatMap(channel => {
      const { transactions, lost } = readStatements(texts[channel], channel, findStored);
      info(`[getty] ${month}: ${transactions.length} ${channel} transaction(s)`);
      for (let row = 0; row < lost; row += 1) lacking.push({ what: month, reason: 'the day or the amount of a row can’t be read' });
      return transactions;
    });
    return { read: month, sales, lacking };
  }

  /** Ends the read when the site doesn't show the known statement either: it is in trouble, and the next read goes on. */
  async function requireKnown(statement: StatementName): Promise<void> {
    const text = await downloadAtLength(statement).catch((error: unknown) => {
      if (!isRefusal(error)) throw error;
      return '';
    });
    if (!text) throw new SiteError('Getty Images statements: the site shows none any more.', { outlook: 'lasting' });
  }

  /** An excuse can be one of a moment. */
  async function downloadAtLength(statement: StatementName): Promise<string> {
    return await download(statement) || download(statement);
  }

  /** A first import can take longer than a session lasts here. The contributor site gives another one. */
  async function download({ month, channel, contractId }: StatementName): Promise<string> {
    const ask = () => downloadStatement(scrapeWindow, month, channel, contractId, clock);
    const text = await ask().catch(async (error: unknown) => {
      if (!(error instanceof SessionError)) throw error;
      await openForm();
      return ask();
    });
    return text ?? '';
  }
});
