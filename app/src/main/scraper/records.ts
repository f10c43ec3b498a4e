import type { Database } from 'better-sqlite3';

import type { AgencyConfig, AgencyId } from '../../shared/agencies.ts';
import type { Clock } from '../common/clock.ts';
import type {
  AccountSummary, BalanceValue, DateRange, RawAssetRecord, RawEarningsTransaction, ReadSales, UnreadPeriod,
} from '../database/records.ts';
import type { DetailsReading } from './items/details.ts';
import type { ScrapeWindow } from './pages/scrapeWindow.ts';

/** What the agency readers hand to the refresh run. Named fields are those that the run reads itself. */
export interface EarningsReadResult {
  transactions: RawEarningsTransaction[];
  /** Null when the reader does not read the balance. */
  availableEarnings?: BalanceValue | null;
  /** True only when every requested range was read. */
  initialImportComplete: boolean;
  /** Of an agency whose sales come in monthly statements: the last month that was out, YYYY-MM. */
  latestStatement?: string;
  /** Payout categories that belong to no portfolio item. */
  syntheticAssets?: RawAssetRecord[];
  /**
   * The months and days that the site has not shown, or not all. The run tells the user, and the next reads find them in
   * their sync state. They don't keep a first import from being complete.
   */
  unreadPeriods?: UnreadPeriod[];
  /** The days that were read whole: stored sales of theirs that the site no longer shows are removed. */
  readSales?: ReadSales[];
  /** The ids of database rows with sales that their statement no longer has: these are removed, too. */
  replacedRows?: number[];
  [field: string]: unknown;
}

/** The sales of some days, a month or a year, read to the end while a first import goes on. */
export interface SalesStretch extends DateRange {
  transactions: RawEarningsTransaction[];
  /** Payout categories that belong to no portfolio item. */
  syntheticAssets?: RawAssetRecord[];
  readSales?: ReadSales[];
}

export interface SubmissionSyncResult {
  warnings: string[];
  [field: string]: unknown;
}

/** What the run gives every status sync. */
export interface SubmissionSyncContext {
  db: Database;
  agencyId: AgencyId;
  agency: AgencyConfig;
  scrapeWindow: ScrapeWindow;
  /** The stored portfolio items: one that left the open lists needs no search. */
  knownAssetIds: ReadonlySet<string>;
  /** As this run has read it. */
  accountSummary: AccountSummary;
  log: (text: string) => void;
  /** Tells afterwards which items lack their details. */
  details?: DetailsReading;
  clock?: Clock;
}
