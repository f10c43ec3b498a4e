import type { Database } from 'better-sqlite3';

import type { AgencyConfig, AgencyId } from '../../shared/agencies.ts';
import type { Clock } from './clock.ts';
import type { ScrapeWindow } from './scrapeWindow.ts';

/**
 * What the agency readers hand to the refresh run and the store.
 * Records are kept whole; named fields are those that the run or the store reads itself.
 */

export type { AgencyId };

export type MediaType = 'image' | 'video' | 'audio';

/** One portfolio item; its id is the first present of `sourceId`, `source_id` and `id`. */
export interface RawAssetRecord {
  sourceId?: string | number | null;
  [field: string]: unknown;
}

/** One sale, payout or adjustment. */
export interface RawEarningsTransaction {
  [field: string]: unknown;
}

export interface AccountSummary {
  contributorId?: string | number | null;
  contributorName?: string | null;
  publicProfileUrl?: string | null;
  portfolioText?: string | null;
  lifetimeDownloads?: string | number | null;
  lifetimeEarnings?: string | number | null;
  availableEarnings?: string | number | null;
  lifetimeItemPageViews?: string | number | null;
  lifetimeArtistPageViews?: string | number | null;
  /** UTC ISO 8601 time of the reading. */
  scrapedAt?: string;
  [field: string]: unknown;
}

export interface PortfolioSnapshot {
  total?: number | null;
  photos?: number | null;
  videos?: number | null;
  vectors?: number | null;
  illustrations?: number | null;
  scrapedAt?: string;
  [field: string]: unknown;
}

export type BalanceValue =
  | { amount?: number | null; currencyCode?: string | null; currency_code?: string | null; label?: string | null }
  | number
  | string;

export interface EarningsReadResult {
  transactions: RawEarningsTransaction[];
  /** Null when the reader does not read the balance. */
  availableEarnings?: BalanceValue | null;
  /** True only when every requested range was read. */
  initialImportComplete: boolean;
  /** Payout categories that belong to no portfolio item. */
  syntheticAssets?: RawAssetRecord[];
  /**
   * What is missing although the read reached its end, as a sentence for the user: the run saves the rest and ends as
   * partial with this message.
   */
  problem?: string;
  [field: string]: unknown;
}

/** Calendar days as YYYY-MM-DD, which compare as texts; both belong to the range. */
export interface DateRange {
  startDate: string;
  endDate: string;
}

/** The sales of some days, a month or a year, read to the end while a first import goes on. */
export interface SalesStretch extends DateRange {
  transactions: RawEarningsTransaction[];
  /** Payout categories that belong to no portfolio item. */
  syntheticAssets?: RawAssetRecord[];
}

/** A stretch that an unfinished first import has saved. */
export interface ReadStretch extends DateRange {
  /** UTC ISO 8601 time at which its reading began: sales of that day and later may be missing. */
  readAt: string;
}

/** What the store tells a reader about the items that it already holds. */
export interface AssetSyncState {
  knownAssetIds: Set<string>;
  initialImportComplete: boolean;
  lastAssetSync: string | null;
}

/** What the store tells a reader about the sales that it already holds. */
export interface EarningsSyncState {
  initialImportComplete: boolean;
  /** The earliest upload date among the stored items, as the item's record holds it; only before the first complete import. */
  earliestAssetCreationDate: string | number | null;
  latestSaleDate: string | null;
  lastEarningsSync: string | null;
  /** What an interrupted first import has already saved; empty once the first import is complete. */
  readStretches: ReadStretch[];
}

export interface SubmissionSyncResult {
  warnings: string[];
  /** Open rows that left the agency's open lists. */
  gone?: number;
  /** Items found online again, which are saved; absent when the sync doesn't look for them. */
  resolvedAssets?: RawAssetRecord[];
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
  clock?: Clock;
}
