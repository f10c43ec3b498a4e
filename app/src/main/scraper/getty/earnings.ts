import { info } from '../../../platform/logger.ts';
import type { AgencyConfig } from '../../../shared/agencies.ts';
import { getMonthNumber, toMonthKey } from '../../../shared/calendar.ts';
import { systemClock } from '../../common/clock.ts';
import { getDatabase } from '../../database/assetDatabase.ts';
import { toRecord } from '../../database/assetDb/helpers.ts';
import { getRunState, LATEST_STATEMENT } from '../../database/assetDb/runState.ts';
import type { EarningsSyncState } from '../../database/records.ts';
import type { ScrapePage } from '../pages/scrapeWindow.ts';
import { createStructureError } from '../pages/site.ts';
import { isRefusal, isTimeout, SessionError, SiteError } from '../pages/siteError.ts';
import type { EarningsReadOptions } from '../readers.ts';
import type { SalesAnswer } from '../sales/answers.ts';
import { createEarningsReader, type SalesReading } from '../sales/reading.ts';
import { previousMonthKey } from './contributor/gettySchedule.ts';
import { buildEarningsPeriods } from './earningsPeriods.ts';
import { type Channel, downloadStatement, openExportPage, type StatementName } from './exportPage.ts';
import { accountSite } from './sites.ts';
import { connectSyntheticAssets, getStatement, readStatements } from './statementRecords.ts';

/** Sales of the contributor's items, and royalties that name none of them. */
const CHANNELS: Channel[] = ['standard', 'connect'];

const OF_SALES = "FROM earnings WHERE agency_id = 'getty' AND json_valid(raw_json)";
const CONTRACT = "raw_json -> 'sourceRow' ->> 'Contract ID'";
/** The latest statements with royalties. Several: those of one can be withdrawn. */
const SELECT_LATEST = `
  SELECT DISTINCT raw_json ->> 'royaltyMonth' AS royaltyMonth, raw_json ->> 'earningsChannel' AS channel, ${CONTRACT} AS contractId
  ${OF_SALES} ORDER BY sale_date DESC LIMIT 4`;
// Without an order, all sales would be read before those of a contract that has begun lately.
const SELECT_CONTRACT = `SELECT 1 ${OF_SALES} AND ${CONTRACT} = ? ORDER BY sale_date DESC LIMIT 1`;

/** The royalties of every month whose statements can have changed since the last read. */
export const getEarnings = createEarningsReader(async (
  scrapeWindow: ScrapePage, agency: AgencyConfig, syncState: Partial<EarningsSyncState>,
  { clock = systemClock, onProgress, only, findStored, wasLacking }: EarningsReadOptions, reading: SalesReading,
) => {
  const result = { availableEarnings: null, availableEarningsCurrency: 'USD', syntheticAssets: connectSyntheticAssets };
  const latest = getDatabase().prepare<[], Omit<StatementName, 'month'> & { royaltyMonth: string }>(SELECT_LATEST).all();
  const openForm = () => (
    openExportPage(scrapeWindow, agency.earningsUrl ?? '/Reports/Export', { mayHaveNone: latest.length === 0, clock }));
  const form = await openForm();
  // The import stays open: the first statement can be out tomorrow, and a page that has lost its lists looks the same.
  if (!form) return { ...result, initialImportComplete: false };
  const { contractIds, years } = form;
  // A year need not have months before its first statement, and it can have those to come. Then the site is asked for all that can be out,
  // and its answers tell which are.
  const latestMonth = Math.min(form.latestMonth ?? Infinity, getMonthNumber(previousMonthKey(new Date(clock.now()))));
  const stored = latest
    // A royalty need not name its contract, nor the form offer any, or by the same name.
    .flatMap(({ contractId, ...sale }) => (contractIds.includes(contractId) ? [contractId] : contractIds)
      .map(each => ({ month: getStatement(sale) ?? '', channel: sale.channel, contractId: each })))
    // The form can lack years long ago.
    .filter(({ month }) => years.includes(Number(month.slice(0, 4))));
  /**
   * The site has one of these statements. When it only excuses itself in place of others, it doesn't show this one either. Null when there
   * is none to ask for, or the site has lost them all.
   */
  let known = stored.length > 0 ? stored : null;
  /** Whether a contract has shown royalties in a channel. Those that have none are not asked at length for each month: most have none. */
  const hasSold = new Map<string, boolean>();
  const months = only
    ? buildEarningsPeriods({ years, latestMonth }).filter(month => month.startsWith(only.what.slice(0, month.length)))
    : buildEarningsPeriods({ years, latestMonth }, syncState);
  info(`[getty] Earnings periods to retrieve: ${months.length}`);
  /** Nobody has asked for later statements before. */
  const lastRead = getRunState(getDatabase(), 'getty', LATEST_STATEMENT) ?? '';
  let latestStatement = form.latestMonth ? toMonthKey(latestMonth) : lastRead;
  // Where the site's archive hangs, only what lies before it is left for later.
  months.reverse();
  const silentMonths: SalesAnswer[] = [];
  for (const [index, month] of months.entries()) {
    onProgress?.(index, months.length, month);
    await reading.ask({ read: month }, () => readMonth(month));
    // The site can have excused itself before the first statement that it has shown: those months are read again.
    if (known) months.push(...silentMonths.splice(0).map(({ read }) => read as string));
  }
  if (!known && stored.length > 0) {
    // The site can be in trouble: nothing follows from what it doesn't show, and the next update asks for the same months.
    for (const { read } of silentMonths) await reading.handOver({ read, sales: [], lacking: [{ what: read as string }], isRefused: true });
    return { ...result, initialImportComplete: false };
  }
  for (const answer of silentMonths) await reading.handOver(answer);
  if (form.latestMonth || years.length > 1) return { ...result, initialImportComplete: true, latestStatement };
  // Who has sold something is offered more: the page has lost its lists, and older years with them.
  if (known) throw createStructureError(accountSite, 'royalty export');
  return { ...result, initialImportComplete: false };

  /** Those of all contracts: an invoice can stand on several. */
  function listStatements(month: string): StatementName[] {
    return CHANNELS.flatMap(channel => contractIds.map(contractId => ({ month, channel, contractId })));
  }

  async function readMonth(month: string): Promise<SalesAnswer | void> {
    const statements = listStatements(month);
    const texts: Record<Channel, string[]> = { standard: [], connect: [] };
    const failures: unknown[] = [];
    const others = await ask(statements, download);
    // But where a month shows nothing at all, the site can be in trouble.
    const silent = others.length === statements.length ? others : others.filter(statement => hasSold.get(nameSource(statement)) !== false);
    if (known && silent.length + failures.length > 0 && !await showsAny(known)) {
      // Stored royalties can have been withdrawn since. But who answers with errors, or has lost what it has just shown, is in trouble.
      if (only || failures.length > 0 || known !== stored) {
        const { kind, status } = (failures.at(-1) ?? {}) as Partial<SiteError>;
        throw new SiteError('Getty Images statements: the site shows none any more.', { kind, status, outlook: 'lasting' });
      }
      known = null;
    }
    if (known && !failures.some(isTimeout)) {
      for (const source of (await ask(silent, downloadAtLength)).map(nameSource)) hasSold.set(source, hasSold.get(source) ?? false);
    }
    if (failures.length === statements.length || failures.some(isTimeout)) {
      if (known) await reading.noteShown();
      throw failures.at(-1);
    }
    const answer = createAnswer(month, texts, failures);
    if (known) return answer;
    silentMonths.push(answer);

    /** Returns those in whose place the site shows a page. When one doesn't come in time, the others are not asked for. */
    async function ask(asked: readonly StatementName[], load: typeof download): Promise<StatementName[]> {
      const others: StatementName[] = [];
      for (const statement of asked) {
        try {
          const text = await load(statement);
          await requireOwnSales(text, statement);
          if (!text) {
            others.push(statement);
            continue;
          }
          known = [statement];
          hasSold.set(nameSource(statement), true);
          if (month > latestStatement) latestStatement = month;
          texts[statement.channel].push(text);
        } catch (error) {
          if (!isRefusal(error)) throw error;
          failures.push(error);
          if (isTimeout(error)) break;
        }
      }
      return others;
    }
  }

  function createAnswer(month: string, texts: Record<Channel, string[]>, failures: readonly unknown[]): SalesAnswer {
    const tables = CHANNELS.map(channel => readStatements(texts[channel], channel, month, findStored));
    const sales = tables.flatMap(({ transactions }) => transactions);
    const reason = 'the day or the amount of a row can’t be read';
    const lacking = [
      ...failures.map(() => ({ what: month })),
      ...tables.flatMap(({ lost }) => lost.map(item => ({ what: month, file: item ?? undefined, reason }))),
    ];
    // The site can have excused itself for some months of a first import, for a contract in all of them, and for a new month.
    const shown = [...new Set(sales.map(({ sourceRow }) => toRecord(sourceRow)['Contract ID'] as string))];
    const isNew = shown.some(contract => !syncState.initialImportComplete || !isStored(contract));
    // For a whole month it can do so for weeks.
    const isStillSilent = sales.length === 0 && wasLacking?.({ kind: 'lookBack', what: month });
    const isNewMonth = !only && syncState.initialImportComplete && month > lastRead;
    const doubtful = isNew ? years.map(String) : isNewMonth || isStillSilent ? [month] : [];
    // The choice of all contracts leaves none out.
    const contracts = contractIds.includes('') ? undefined : [...contractIds, ...shown];
    return { read: month, sales, lacking, doubtful, ...(contracts && { contracts }) };
  }

  /** Fails for a statement whose sales would count twice, or in whose place those of its month would seem to be gone. */
  async function requireOwnSales(text: string, statement: StatementName): Promise<void> {
    const { channel, month } = statement;
    const sales = readStatements([text], channel, month).transactions;
    const isWithoutItems = channel === 'standard' && sales.some(({ sourceRow }) => toRecord(sourceRow)['Asset Number'] === undefined);
    const months = sales.map(({ sourceRow }) => getStatement({ royaltyMonth: toRecord(sourceRow)['Royalty Month'] }));
    const [other] = months;
    // Late corrections can be all of another month. But then the site has a statement of its own for that one.
    const isOfOther = other && !months.includes(month) && text === await download({ ...statement, month: other });
    if (isWithoutItems || isOfOther) throw createStructureError(accountSite, `${channel} statement ${month}`);
  }

  /** Whether the site is well. */
  async function showsAny(statements: readonly StatementName[]): Promise<boolean> {
    for (const statement of statements) {
      try {
        if (!await downloadAtLength(statement)) continue;
        known = [statement];
        return true;
      } catch (error) {
        if (!isRefusal(error)) throw error;
        if (isTimeout(error)) break;
      }
    }
    return false;
  }

  /** An excuse can be one of a moment. */
  async function downloadAtLength(statement: StatementName): Promise<string> {
    return await download(statement) || download(statement);
  }

  /**
   * A first import can take longer than a session lasts here. The contributor site gives another one. But when one ends before the first
   * month is read, something else is the matter, and the pages that follow could pass for months without sales.
   */
  async function download(statement: StatementName): Promise<string> {
    const load = () => downloadStatement(scrapeWindow, statement, clock);
    return load().catch(async (error: unknown) => {
      const hasAnswered = known !== null || silentMonths.length > 0;
      if (!hasAnswered || !(error instanceof SessionError)) throw error;
      await openForm();
      return load();
    });
  }
});

function nameSource({ channel, contractId }: StatementName): string {
  return `${channel} ${contractId}`;
}

/** Whether a sale of the contract is stored. */
function isStored(contract: string): boolean {
  return getDatabase().prepare<[string], 1>(SELECT_CONTRACT).get(contract) !== undefined;
}
