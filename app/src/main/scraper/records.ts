import type { Database } from 'better-sqlite3';

import type { AgencyConfig, AgencyId } from '../../shared/agencies.ts';
import type { Clock } from '../common/clock.ts';
import type {
  AccountSummary, BalanceValue, RawAssetRecord, RawEarningsTransaction,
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
  [field: string]: unknown;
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
