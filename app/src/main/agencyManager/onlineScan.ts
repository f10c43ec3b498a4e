import type { Database } from 'better-sqlite3';

import { debug } from '../../platform/logger.ts';
import type { AgencyConfig, AgencyId } from '../../shared/agencies.ts';
import { formatUtcDate } from '../../shared/calendar.ts';
import {
  getDatabase, markAssetSyncComplete, markInitialImportComplete, saveAssets, savePortfolioSnapshot,
} from '../database/assetDatabase.ts';
import { countAssets, getEarliestRawAssetCreationDate } from '../database/assetDb/assetsStore.ts';
import { reopenEarningsImport } from '../database/assetDb/earningsStore.ts';
import { valueToTimestamp } from '../database/assetDb/helpers.ts';
import { getReadStretches } from '../database/assetDb/salesStretches.ts';
import { saveAtOnce, saveInSlices, type Saver } from '../database/assetDb/slices.ts';
import { inTransaction } from '../database/assetDb/transaction.ts';
import type { AccountSummary, PortfolioSnapshot, RawAssetRecord } from '../database/records.ts';
import { MOST_UNLISTED } from '../scraper/items/nextPage.ts';
import type { RefreshRun } from './runSteps.ts';
import { notePortfolioCheck } from './scanSchedule.ts';
import { tolerate } from './updateProblems.ts';

export interface OnlineScan {
  /** Null when the counts could not be read. */
  portfolio: PortfolioSnapshot | null;
  assetDetails: RawAssetRecord[];
}

/** Reads the portfolio's counts and the items that came online since the last scan. */
export async function scanOnlineItems(run: RefreshRun, accountSummary: AccountSummary): Promise<OnlineScan> {
  const { agency, reader, scrapeWindow, assetState, areFilesLast, report, details, clock } = run;
  const isFirstImport = !assetState.initialImportComplete;
  const db = getDatabase();
  const save = isFirstImport ? saveInSlices : saveAtOnce;

  report('portfolio');
  // A step of its own: that the counts can be read must not end the note of lists that can't.
  const portfolio = await tolerate(run, 'online-counts', () => reader.getPortfolio(scrapeWindow, agency, clock, accountSummary), areFilesLast);
  if (portfolio) savePortfolioSnapshot(agency.id, portfolio);

  report('assets');
  // A first import keeps what it has read when it fails: the next one walks every list to its end again. Later scans
  // stop at the first page without a new item, so a half-saved one would hide what it had not reached.
  const heldBack: RawAssetRecord[] = [];
  const holdBack = (batch: RawAssetRecord[]): void => { heldBack.push(...batch); };
  // A first import reads the whole portfolio, so its size is known even where the reader cannot tell.
  const onProgress = (current: number | null, total: number | null): void =>
    report('assets', current, total ?? (isFirstImport ? portfolio?.total : null));
  const assetDetails = await reader.getAssetDetails(scrapeWindow, agency, assetState, {
    clock, details, log: debug, onProgress, onBatch: isFirstImport ? batch => saveItems(run, batch, save) : holdBack,
  });
  await saveItems(run, [...heldBack, ...assetDetails], save);

  const isWhole = isFirstImport && requireMostItems(agency, portfolio ?? {});
  const hasOlderFiles = isFirstImport && await isUploadedBeforeSales(db, agency.id);
  inTransaction(db, () => {
    if (isFirstImport) markInitialImportComplete(agency.id);
    if (hasOlderFiles) reopenEarningsImport(agency.id);
    // All files have just been compared. If some are missing, the comparison that is due then finds them.
    if (isWhole) notePortfolioCheck(db, agency.id, portfolio?.total ?? null);
    // The next update counts them again.
    if (portfolio) markAssetSyncComplete(agency.id);
  });
  return { portfolio, assetDetails };
}

/** Every item is a submission first; the item table holds only published ones. */
export async function saveItems(
  { agency: { id: agencyId }, reader, details }: RefreshRun, items: RawAssetRecord[], save: Saver,
): Promise<void> {
  const db = getDatabase();
  await save(db, items, slice => reader.recordSubmissions(db, agencyId, slice));
  await save(db, items, slice => inTransaction(db, () => {
    saveAssets(agencyId, slice);
    details.note(db, agencyId, slice);
  }));
}

/** Whether the sales were read before the files, and only since a later day than the first upload. */
async function isUploadedBeforeSales(db: Database, agencyId: AgencyId): Promise<boolean> {
  const firstUpload = valueToTimestamp(await getEarliestRawAssetCreationDate(db, agencyId));
  return firstUpload !== null && getReadStretches(db, agencyId).every(({ startDate }) => formatUtcDate(new Date(firstUpload)) < startDate);
}

/**
 * Fails when more than half of the portfolio is missing: a changed page must not pass for a small one. Returns whether all
 * items are there, but for a few, as the site's own count may be a little off.
 */
function requireMostItems(
  { id, name }: AgencyConfig, { total, photos, videos, vectors, illustrations }: PortfolioSnapshot,
): boolean {
  const storedItems = countAssets(id);
  const counted = total ?? 0;
  // Among all that it counts, a site can have uploads that are not online. Then the kinds tell how many are. None proves nothing.
  const ofKinds = [photos, videos, vectors, illustrations].reduce<number>((sum, count) => sum + (count ?? Number.NaN), 0) || Number.NaN;
  const isNear = (count: number): boolean => Math.abs(count - storedItems) <= Math.max(MOST_UNLISTED, count / 2);
  if (counted > storedItems && ![counted, ofKinds].some(isNear)) {
    throw new Error(`${name} portfolio scan: only ${storedItems} of ${counted} items could be read`);
  }
  return storedItems >= counted * 0.98;
}
