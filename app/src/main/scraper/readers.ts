import type { Database } from 'better-sqlite3';

import type { AgencyConfig } from '../../shared/agencies.ts';
import type {
  AccountSummary, AgencyId, AssetSyncState, EarningsReadResult, EarningsSyncState, PortfolioSnapshot, RawAssetRecord,
  SubmissionSyncContext, SubmissionSyncResult,
} from './records.ts';
import type { Clock } from './clock.ts';
import type { ScrapePage, ScrapeWindow } from './scrapeWindow.ts';

/**
 * The modules that read the agencies. A reader returns plain records and throws when it cannot read something; its
 * message begins with the agency's name and the step.
 */

export type ReportCount = (current: number | null, total: number | null) => void;

export interface AssetScanOptions {
  log?: (text: string) => void;
  /** Items read so far and how many there are. */
  onProgress?: ReportCount;
  /** Takes a filled batch. What it took is not returned again. */
  onBatch?: (batch: RawAssetRecord[]) => void | Promise<void>;
  /** Getty Images only: whether the contributor batches are read as well. */
  includeBatches?: boolean;
  clock?: Clock;
}

export interface EarningsReadOptions {
  /** Sales pages read so far and how many there are. */
  onProgress?: ReportCount;
  clock?: Clock;
}

/** The four reads of every agency. */
export interface AgencyReader {
  getAccountSummary(scrapeWindow: ScrapeWindow, agency: AgencyConfig): Promise<AccountSummary>;
  /** Called with the page that the account summary left in the window. */
  getPortfolio(scrapeWindow: ScrapeWindow, agency: AgencyConfig): Promise<PortfolioSnapshot>;
  /** Items not yet known, newest first; the whole portfolio until the first import is complete. */
  getAssetDetails(
    scrapeWindow: ScrapeWindow, agency: AgencyConfig, syncState: AssetSyncState, options?: AssetScanOptions,
  ): Promise<RawAssetRecord[]>;
  getEarnings(
    scrapeWindow: ScrapeWindow, agency: AgencyConfig, syncState: EarningsSyncState, options?: EarningsReadOptions,
  ): Promise<EarningsReadResult>;
}

/** Saves scanned items as submissions. */
type RecordSubmissions = (db: Database, agencyId: AgencyId, items: RawAssetRecord[]) => unknown;

/** Reads the agency's lists of items that are not online yet; only its own status sync looks inside. */
type StatusListReader = unknown;

interface ListSyncContext extends SubmissionSyncContext {
  reader: StatusListReader;
  knownAssetIds: Set<string>;
}

export interface AdobeReader extends AgencyReader {
  createAdobeReader(scrapeWindow: ScrapeWindow): StatusListReader;
  syncAdobeSubmissions(context: ListSyncContext): Promise<SubmissionSyncResult>;
  recordOnlineSubmissions: RecordSubmissions;
}

export interface DepositphotosReader extends AgencyReader {
  createReader(scrapeWindow: ScrapeWindow): StatusListReader;
  syncSubmissions(context: ListSyncContext): Promise<SubmissionSyncResult>;
  recordOnlineSubmissions: RecordSubmissions;
}

export interface DreamstimeReader extends AgencyReader {
  createReader(scrapeWindow: ScrapeWindow): StatusListReader;
  syncSubmissions(
    context: SubmissionSyncContext & { reader: StatusListReader; accountSummary: AccountSummary },
  ): Promise<SubmissionSyncResult>;
  recordOnlineSubmissions: RecordSubmissions;
}

export interface Pond5Reader extends AgencyReader {
  createPond5Reader(scrapeWindow: ScrapeWindow, agency: AgencyConfig): StatusListReader;
  syncPond5Submissions(context: ListSyncContext): Promise<SubmissionSyncResult>;
  recordOnlineSubmissions: RecordSubmissions;
}

export interface ShutterstockReader extends AgencyReader {
  syncShutterstockSubmissions(
    context: SubmissionSyncContext & { scrapePage: ScrapePage; contentStatusData: unknown },
  ): Promise<SubmissionSyncResult>;
  recordCatalogSubmissions: RecordSubmissions;
}

export interface GettyReader extends AgencyReader {
  /** Hands sold items that the store lacks to the callback, batch by batch. */
  reconcileMissingSoldAssets(
    scrapeWindow: ScrapeWindow, agency: AgencyConfig, agencyId: AgencyId, onBatch: (batch: RawAssetRecord[]) => void,
  ): Promise<unknown>;
}

export interface Readers {
  adobe: AdobeReader;
  depositphotos: DepositphotosReader;
  dreamstime: DreamstimeReader;
  getty: GettyReader;
  pond5: Pond5Reader;
  shutterstock: ShutterstockReader;
}
