import { info } from '../../../platform/logger.ts';
import type { AgencyConfig } from '../../../shared/agencies.ts';
import { toMonthKey } from '../../../shared/calendar.ts';
import { systemClock } from '../../common/clock.ts';
import { getDatabase } from '../../database/assetDatabase.ts';
import { parseRecord, toRecord, toText } from '../../database/assetDb/helpers.ts';
import type { EarningsSyncState, RawEarningsTransaction } from '../../database/records.ts';
import type { ScrapePage } from '../pages/scrapeWindow.ts';
import { isRefusal, isTimeout, SessionError, SiteError } from '../pages/siteError.ts';
import type { EarningsReadOptions } from '../readers.ts';
import type { SalesAnswer } from '../sales/answers.ts';
import { createEarningsReader, type SalesReading } from '../sales/reading.ts';
import { buildEarningsPeriods, findLatestStatement } from './earningsPeriods.ts';
import { type Channel, downloadStatement, openExportPage, type StatementName } from './exportPage.ts';
import { connectSyntheticAssets, getStatement, readStatements } from './statementRecords.ts';

/** Sales of the contributor's items, and royalties that name none of them. */
const CHANNELS: Channel[] = ['standard', 'connect'];

const OF_SALES = "FROM earnings WHERE agency_id = 'getty' AND json_valid(raw_json)";
const LATEST = 'ORDER BY sale_date DESC LIMIT 1';
const SELECT_LATEST = `SELECT raw_json ${OF_SALES} ${LATEST}`;
// Without an order, all sales would be read before those of a contract that has begun lately.
const SELECT_CONTRACT = `SELECT 1 ${OF_SALES} AND raw_json -> 'sourceRow' ->> 'Contract ID' = ? ${LATEST}`;

/** The royalties of every month whose statements can have changed since the last read. */
export const getEarnings = createEarningsReader(async (
  scrapeWindow: ScrapePage, agency: AgencyConfig, syncState: Partial<EarningsSyncState>,
  { clock = systemClock, onProgress, only, findStored }: EarningsReadOptions, reading: SalesReading,
) => {
  const result = { availableEarnings: null, availableEarningsCurrency: 'USD', syntheticAssets: connectSyntheticAssets };
  /** A statement that the site has. When it only excuses itself in place of another one, it doesn't show this one either. */
  let known = findKnownStatement();
  const openForm = () => (
    openExportPage(scrapeWindow, agency.earningsUrl ?? '/Reports/Export', { mayHaveNone: known === null, clock }));
  const form = await openForm();
  // The import stays open: the first statement can be out tomorrow, and a page that has lost its lists looks the same.
  if (!form) return { ...result, initialImportComplete: false };
  const months = only
    ? buildEarningsPeriods(form).filter(month => month.startsWith(only.what.slice(0, month.length)))
    : buildEarningsPeriods(form, syncState);
  info(`[getty] Earnings periods to retrieve: ${months.length}`);
  // Where the site's archive hangs, only what lies before it is left for later.
  months.reverse();
  const silentMonths: string[] = [];
  for (const [index, month] of months.entries()) {
    onProgress?.(index, months.length, month);
    await reading.ask({ read: month }, () => readMonth(month));
    // The site can have excused itself before the first statement that it has shown: those months are read again.
    if (known) months.push(...silentMonths.splice(0));
  }
  for (const month of silentMonths) await reading.handOver({ read: month, sales: [], lacking: [] });
  return { ...result, initialImportComplete: true, latestStatement: toMonthKey(findLatestStatement(form)) };

  /** The statements of all contracts: an invoice can stand on several. */
  async function readMonth(month: string): Promise<SalesAnswer | void> {
    const texts: Record<Channel, string[]> = { standard: [], connect: [] };
    const lacking: SalesAnswer['lacking'] = [];
    let failure: unknown = null;
    const statements = CHANNELS.flatMap(channel => form!.contractIds.map(contractId => ({ month, channel, contractId })));
    const asked: StatementName[] = [...statements];
    for (const [index, statement] of asked.entries()) {
      const isRepetition = index >= statements.length;
      if (isRepetition && !known) break;
      if (index === statements.length) await requireKnown(known!);
      try {
        const text = await (isRepetition ? downloadAtLength : download)(statement);
        if (text) known = statement;
        if (text) texts[statement.channel].push(text);
        else if (!isRepetition) asked.push(statement);
      } catch (error) {
        if (!isRefusal(error)) throw error;
        failure = error;
        lacking.push({ what: month });
        if (isTimeout(error)) break;
      }
    }
    if (known && failure) await requireKnown(known);
    if (lacking.length === statements.length || isTimeout(failure)) {
      if (known) await reading.noteShown();
      throw failure;
    }
    if (!known) {
      silentMonths.push(month);
      return;
    }
    const sales = CHANNELS.flatMap(channel => {
      const { transactions, lost } = readStatements(texts[channel], channel, findStored);
      const row = { what: month, reason: 'the day or the amount of a row can’t be read' };
      lacking.push(...Array.from({ length: lost }, () => row));
      return transactions;
    });
    // The site can have excused itself for a contract throughout the first import.
    const isNew = syncState.initialImportComplete && [...new Set(sales.map(getContract))].some(contractId => !isStored(contractId));
    return { read: month, sales, lacking, ...(isNew && { doubtful: form!.years.map(String) }) };
  }

  /** Ends the read when the site doesn't show the known statement either: it is in trouble, and the next read goes on. */
  async function requireKnown(statement: StatementName): Promise<void> {
    const text = await downloadAtLength(statement).catch((error: unknown) => {
      if (!isRefusal(error)) throw error;
    });
    if (!text) throw new SiteError('Getty Images statements: the site shows none any more.', { outlook: 'lasting' });
  }

  /** An excuse can be one of a moment. */
  async function downloadAtLength(statement: StatementName): Promise<string> {
    return await download(statement) || download(statement);
  }

  /** A first import can take longer than a session lasts here. The contributor site gives another one. */
  async function download(statement: StatementName): Promise<string> {
    const ask = () => downloadStatement(scrapeWindow, statement, clock);
    return ask().catch(async (error: unknown) => {
      if (!(error instanceof SessionError)) throw error;
      await openForm();
      return ask();
    });
  }
});

/** The statement with the latest stored sale; null before the first one. */
function findKnownStatement(): StatementName | null {
  const sale = parseRecord(getDatabase().prepare<[], string>(SELECT_LATEST).pluck().get());
  const month = getStatement(sale);
  return month ? { month, channel: sale.earningsChannel as Channel, contractId: getContract(sale) } : null;
}

/** Whether a sale of the contract is stored. */
function isStored(contractId: string): boolean {
  return getDatabase().prepare<[string], 1>(SELECT_CONTRACT).get(contractId) !== undefined;
}

function getContract(sale: RawEarningsTransaction): string {
  return toText(toRecord(sale.sourceRow)['Contract ID']);
}
