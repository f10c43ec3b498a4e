import type { Database } from 'better-sqlite3';

import type { AgencyConfig, AgencyId } from '../../shared/agencies.ts';
import type { Clock } from '../common/clock.ts';
import type {
  AccountSummary, AssetSyncState, BalanceValue, DateRange, EarningsSyncState, Lacking, PortfolioSnapshot, RawAssetRecord,
  RawEarningsTransaction, StoredSales,
} from '../database/records.ts';
import type { DetailsReading } from './items/details.ts';
import type { AssetScanOptions, ItemList } from './items/itemScan.ts';
import type { ScrapeWindow } from './pages/scrapeWindow.ts';
import type { SalesAnswer } from './sales/answers.ts';

/**
 * The modules that read the agencies. A reader returns plain records, and saves only the files in review itself. It throws when
 * it cannot read something; its message begins with the agency's name and the step.
 *
 * Each agency has a folder: `index.ts` is what the runs call, `page.ts` tells about the site (of Getty Images, which has three,
 * `sites.ts`), and every kind of data has a file. Beside these folders stands what they share:
 * - `pages/` to get a page, in the window (`openPage.ts`) or from inside it (`requestKit.ts`), and to look into it
 *   (`pageScript.ts`)
 * - `items/` to go through lists of items: online (`itemScan.ts`) and in review (`statusSync.ts`); and to read what only an
 *   item's own pages tell (`details.ts`)
 * - `sales/` to read sales part by part (`reading.ts`) or from a list (`salesPages.ts`), to go on with an interrupted first
 *   import (`stretches.ts`), and to hand over what the site has shown (`answers.ts`)
 * - `lacking.ts` remembers what a site has refused
 *
 * `README.md` tells what a reader answers, and what follows from it.
 */

/** Pages, months or years read so far and how many there are; also the month (YYYY-MM) or year that is being read. */
type ReportSales = (current: number | null, total: number | null, month?: string) => void;

export interface EarningsReadOptions {
  /** The account summary that this run has read: its balance counts where the sales pages show none. */
  accountSummary?: AccountSummary;
  onProgress?: ReportSales;
  /** Takes what the site has shown, and saves it. What it took is not returned again. */
  onAnswer?: (answer: SalesAnswer) => void | Promise<void>;
  /** Only this is read: it was lacking, or has to be looked at once more. */
  only?: Lacking;
  /** Whether this is not to be asked for now: the site has refused it for days. */
  isSpared?: (lacking: Lacking) => boolean;
  /** Whether this was already lacking on another day. */
  wasLacking?: (lacking: Lacking) => boolean;
  /** Whether it was for so long that it is asked for only once a week. */
  isLongLacking?: (lacking: Lacking) => boolean;
  /** The stored transaction with this id, for a site that uses one id for several. */
  findStored?: (transactionId: string) => RawEarningsTransaction | null;
  /** Whether any sale of these days is stored. */
  hasStoredSales?: (days: DateRange) => boolean;
  /** Whether the account has never sold anything, as its balance and the agency's counts tell. */
  isUnsold?: () => Promise<boolean>;
  /** What is stored of these days, for a reader that compares it with what the site shows. */
  getStoredSales?: (days: DateRange, list?: 'payments') => StoredSales[];
  /** The ids of all stored files, also of those that are gone. */
  getStoredIds?: () => Set<string>;
  clock?: Clock;
}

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

/** What the refresh run asks of every agency. */
export interface AgencyReader {
  getAccountSummary(scrapeWindow: ScrapeWindow, agency: AgencyConfig, clock?: Clock): Promise<AccountSummary>;
  getPortfolio(scrapeWindow: ScrapeWindow, agency: AgencyConfig, clock: Clock, accountSummary: AccountSummary): Promise<PortfolioSnapshot>;
  /** Items not yet known, newest first; the whole portfolio until the first import is complete. */
  getAssetDetails(
    scrapeWindow: ScrapeWindow, agency: AgencyConfig, syncState: AssetSyncState, options?: AssetScanOptions,
  ): Promise<RawAssetRecord[]>;
  /** The lists in which the site shows the online items. */
  openItemLists(scrapeWindow: ScrapeWindow, agency: AgencyConfig, clock?: Clock): Promise<ItemList[]>;
  getEarnings(
    scrapeWindow: ScrapeWindow, agency: AgencyConfig, syncState: EarningsSyncState, options?: EarningsReadOptions,
  ): Promise<EarningsReadResult>;
  /** For an agency whose sales come in statements: the month (YYYY-MM) of that on which a sale stands. */
  getStatement?(sale: RawEarningsTransaction): string | null;
  /** Brings the stored submissions in line with the site's lists of items that are not online yet. */
  syncSubmissions(context: SubmissionSyncContext): Promise<SubmissionSyncResult>;
  /** Saves scanned items as submissions: every item is one first. */
  recordSubmissions(db: Database, agencyId: AgencyId, items: readonly RawAssetRecord[]): unknown;
}
