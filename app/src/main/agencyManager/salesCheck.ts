import { setImmediate as nextTurn } from 'node:timers/promises';
import type { Database } from 'better-sqlite3';

import { info } from '../../platform/logger.ts';
import type { AgencyId } from '../../shared/agencies.ts';
import { addDays, EARLIEST_DAY, formatUtcDate } from '../../shared/calendar.ts';
import { readCount } from '../common/amounts.ts';
import { getDatabase } from '../database/assetDatabase.ts';
import { countAssets, getEarliestRawAssetCreationDate } from '../database/assetDb/assetsStore.ts';
import { parseJson, toText, valueToTimestamp } from '../database/assetDb/helpers.ts';
import { getLackingNotes, replaceLackingNotes } from '../database/assetDb/lackingNotes.ts';
import { getRunState, setRunState } from '../database/assetDb/runState.ts';
import type { SalesStore } from '../database/assetDb/salesStore.ts';
import { takeInSlices } from '../database/assetDb/slices.ts';
import { findAgencyRecords } from '../database/normalization/agencies/index.ts';
import { IS_DOWNLOAD } from '../database/saleKinds.ts';
import type { AccountSummary, DateRange, Lacking } from '../database/records.ts';
import { countDaysBetween, MOST_LOOKS_BACK, noteLacking } from '../scraper/lacking.ts';
import { getDays } from '../scraper/sales/answers.ts';
import { findUnreadMonths, findUnreadYears, getReadStart } from '../scraper/sales/stretches.ts';
import type { RefreshRun } from './runSteps.ts';
import type { SalesRead } from './salesRead.ts';

/**
 * Most agencies tell how many downloads there ever were. On an odd day, a site can leave out older sales without a word, which
 * no update would look for again. When more are missing than before, all years are asked for once more a week later, in silence.
 * What is missing after that is how this site counts.
 */

export interface DownloadCounts {
  /** By the agency. */
  counted: number;
  stored: number;
}

interface SalesCheck {
  day: string;
  /** Which share of the counted downloads was missing: their number grows with the account. Null: the site is asked once more. */
  missingShare: number | null;
}

const KEY = 'last_sales_check';
const DAYS_BETWEEN = 30;
/** Sales of today can be counted before they are listed. */
const MOST_MISSING = 3;
const MOST_MISSING_SHARE = 0.01;

/** A year with more sales takes too long to ask for. */
const MOST_SALES_OF_YEAR = 10_000;

const SELECT_FILES = `
  SELECT id, raw_json ->> 'downloads' AS counted, last_seen_at AS savedAt FROM assets
  WHERE agency_id = @agencyId AND id > @after AND json_valid(raw_json) ORDER BY id LIMIT @limit`;
// With the plus, SQLite reads only the index of all figures, and not the sales themselves.
const SELECT_DOWNLOADS = `
  SELECT asset_row_id, sale_date FROM earnings
  WHERE +agency_id = @agencyId AND sale_date >= @startDate AND sale_date < @endDate AND ${IS_DOWNLOAD}`;
const SELECT_BEYOND = `
  SELECT 1 FROM earnings WHERE agency_id = @agencyId AND sale_date >= @startDate AND sale_date <= @endDate
  LIMIT 1 OFFSET ${MOST_SALES_OF_YEAR}`;
const SELECT_FIRST_SALE = 'SELECT MIN(sale_date) FROM earnings WHERE agency_id = ? AND sale_date >= ?';

/** To be called when the sales are normalised. */
export async function checkSales(
  { agency: { id, name }, today }: Pick<RefreshRun, 'agency' | 'today'>, store: SalesStore, accountSummary: AccountSummary,
): Promise<void> {
  const db = getDatabase();
  const last = parseJson(getRunState(db, id, KEY)) as SalesCheck | null;
  const isAskedAgain = last?.missingShare === null && !store.getNotes().some(({ kind }) => kind === 'lookBack');
  if (last && !isAskedAgain && countDaysBetween(last.day, today) < DAYS_BETWEEN) return;
  if (!(await store.getSyncState()).initialImportComplete) return;
  const counts = await countDownloads(db, id, today, accountSummary);
  if (!counts) return;
  const missingShare = compareCounts(counts, last ? last.missingShare : 0);
  info(`[${id}] ${name} counts ${counts.counted} downloads; ${counts.stored} are stored.`);
  if (missingShare === null) noteLooksBack(store, await listHistory(db, id, today), today);
  setRunState(db, id, KEY, JSON.stringify({ day: today, missingShare } satisfies SalesCheck));
}

/**
 * A site that has changed can seem to have no sales. So it is noted when an update has met none, though there are some; and when it has
 * met no balance. To be called when the sales count as read.
 */
export async function noteSilence(
  { agency: { id }, today }: Pick<RefreshRun, 'agency' | 'today'>, store: SalesStore,
  { hasShownLatest, isFirstImport, earnings }: Pick<SalesRead, 'hasShownLatest' | 'isFirstImport' | 'earnings'>, accountSummary: AccountSummary,
): Promise<void> {
  const db = getDatabase();
  const notes = getLackingNotes(db, id, ['silence', 'balance']);
  const lacking: Lacking[] = !hasShownLatest && await hasSold() ? [{ kind: 'silence', what: '' }] : [];
  // The pages with the sales can show it, too. Who has never sold anything need not have one.
  const balance = earnings?.availableEarnings ?? accountSummary.availableEarnings;
  if (balance === null && (await store.getSyncState()).latestSaleDate !== null) lacking.push({ kind: 'balance', what: '' });
  replaceLackingNotes(db, id, notes, noteLacking(notes, ({ kind }) => kind === 'balance' || hasShownLatest, lacking, today));

  async function hasSold(): Promise<boolean> {
    const syncState = await store.getSyncState();
    if (syncState.latestSaleDate) {
      // Each update reads the days of the latest ones again, but not a first import that goes on. The first day may be shown in part.
      const startDate = getReadStart(syncState)!;
      const stored = isFirstImport ? [] : await store.find({ startDate, endDate: today }, []);
      return stored.some(({ list, place }) => list === 'sales' && place !== null && place > startDate);
    }
    const counts = await countDownloads(db, id, today, accountSummary);
    if (counts?.counted) return true;
    // A file's count can be a month old: what was sold since shows in the balance first.
    const isCurrent = counts !== null && !findAgencyRecords(id)?.isCountedByFile;
    return !isCurrent && /[1-9]/.test(toText(accountSummary.availableEarnings));
  }
}

/** Whether an account without stored sales has never sold anything, as its balance and the agency's counts tell. */
export async function isUnsold(id: AgencyId, today: string, accountSummary: AccountSummary): Promise<boolean> {
  const balance = toText(accountSummary.availableEarnings);
  if (/[1-9]/.test(balance)) return false;
  const counts = await countDownloads(getDatabase(), id, today, accountSummary);
  if (counts) return counts.counted === 0;
  // Where files are counted, one that has sold nothing need not have a number. A missing number of the account says nothing.
  return balance.includes('0') && (findAgencyRecords(id)?.isCountedByFile || countAssets(id) === 0);
}

/** The share that is missing; null when it is so much more than the known one that the site is to be asked once more. */
export function compareCounts({ counted, stored }: DownloadCounts, knownShare: number | null): number | null {
  const share = Math.max(0, counted - stored) / Math.max(1, counted);
  if (knownShare === null) return share;
  const more = (share - knownShare) * counted;
  // Little by little, it can become much.
  return more > MOST_MISSING && more > counted * MOST_MISSING_SHARE ? null : Math.min(share, knownShare);
}

async function countDownloads(
  db: Database, agencyId: AgencyId, today: string, { lifetimeDownloads }: AccountSummary,
): Promise<DownloadCounts | null> {
  if (findAgencyRecords(agencyId)?.isCountedByFile) return countByFile(db, agencyId, today);
  const counted = readCount(toText(lifetimeDownloads));
  return counted === null ? null : { counted, stored: await countStored(db, agencyId, today) };
}

async function countByFile(db: Database, agencyId: AgencyId, today: string): Promise<DownloadCounts | null> {
  const select = db.prepare<[object], { id: number; counted: number | null; savedAt: string }>(SELECT_FILES);
  const savedAt = new Map<number | null, string>();
  let [after, sum] = [0, 0];
  for await (const files of takeInSlices(db, limit => select.all({ agencyId, after, limit }))) {
    after = files.at(-1)!.id;
    for (const file of files) {
      if (file.counted === null) continue;
      sum += file.counted;
      savedAt.set(file.id, file.savedAt);
    }
  }
  // A file's count is of the day on which it was last saved: later sales must not stand for older ones.
  const isCounted = (file: number | null, day: string): boolean => day <= (savedAt.get(file) ?? '');
  return savedAt.size === 0 ? null : { counted: sum, stored: await countStored(db, agencyId, today, isCounted) };
}

/** A week at a time: there can be a million, and other work has its turn in between. */
async function countStored(
  db: Database, agencyId: AgencyId, today: string, isCounted: (file: number | null, day: string) => boolean = () => true,
): Promise<number> {
  const select = db.prepare<[object], [file: number | null, day: string]>(SELECT_DOWNLOADS).raw();
  let stored = 0;
  for (let startDate = getFirstSale(db, agencyId) ?? today; startDate <= today;) {
    const endDate = addDays(startDate, 7);
    stored += select.all({ agencyId, startDate, endDate }).filter(sale => isCounted(...sale)).length;
    startDate = endDate;
    await nextTurn();
  }
  return stored;
}

/** Without those whose day can't be read. */
function getFirstSale(db: Database, agencyId: AgencyId): string | null {
  return db.prepare<[string, string], string | null>(SELECT_FIRST_SALE).pluck().get(agencyId, EARLIEST_DAY)?.slice(0, 'YYYY-MM-DD'.length) ?? null;
}

/** The years since the first upload or sale, or their months. */
async function listHistory(db: Database, agencyId: AgencyId, today: string): Promise<string[]> {
  const upload = valueToTimestamp(await getEarliestRawAssetCreationDate(db, agencyId));
  const firstUpload = upload === null ? today : formatUtcDate(new Date(upload));
  const [startDate] = [getFirstSale(db, agencyId) ?? today, firstUpload].sort() as [string, string];
  const span = { startDate, endDate: today };
  return findAgencyRecords(agencyId)?.isReadByMonth
    ? listMonths(span, today)
    : findUnreadYears(span, []).map(({ startDate }) => startDate.slice(0, 'YYYY'.length));
}

function listMonths({ startDate, endDate }: DateRange, today: string): string[] {
  return findUnreadMonths({ startDate, endDate: endDate < today ? endDate : today }, [])
    .map(month => month.startDate.slice(0, 'YYYY-MM'.length));
}

/** A week later, the site is asked once more for these years or months, in silence. */
export function noteLooksBack(store: Pick<SalesStore, 'getNotes' | 'setNotes'>, periods: readonly string[], today: string): void {
  store.setNotes(noteLacking(store.getNotes(), () => false, periods.map(what => ({ kind: 'lookBack', what })), today));
}

/**
 * To be called before the sales are read. A year with very many sales takes far longer than an update has for what it asks in silence,
 * whoever has noted it. So its months are asked for, each only once: there may be time for a single one in an update.
 */
export function splitLooksBack(store: Pick<SalesStore, 'getNotes' | 'setNotes'>, agencyId: AgencyId, today: string): void {
  const notes = store.getNotes();
  const select = getDatabase().prepare(SELECT_BEYOND);
  const long = new Set(notes.filter(({ kind, what }) => (
    kind === 'lookBack' && what.length === 'YYYY'.length && select.get({ agencyId, ...getDays(what) }))));
  if (long.size === 0) return;
  store.setNotes(notes.flatMap(note => (long.has(note)
    ? listMonths(getDays(note.what), today).map(what => ({ ...note, what, tries: MOST_LOOKS_BACK }))
    : note)));
}
