// What the store is given and gives. Agencies' records are stored whole: only fields that the program reads are named.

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
  /** Null when the site has not shown it, blank when the account has none. */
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

/** Calendar days as YYYY-MM-DD, which compare as texts; both belong to the range. */
export interface DateRange {
  startDate: string;
  endDate: string;
}

/** Days whose sales an unfinished first import has saved. */
export interface ReadStretch extends DateRange {
  /** UTC ISO 8601 time at which its reading began: sales of that day and later may be missing. */
  readAt: string;
}

/** What a file has brought with one licence on some days, as it is stored. */
export interface StoredSales {
  license: string;
  file?: string | null;
  count: number;
  earnings: number;
  /** What they have brought by themselves, where `earnings` is their share of another table's sum. */
  listed?: number;
}

/** What the store tells a reader about the items that it already holds. */
export interface AssetSyncState {
  /** Without items that the agency no longer lists: if it lists one again, it is new. */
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

/** Some sites show payments or adjustments in lists of their own. */
export type SalesList = 'sales' | 'payments' | 'adjustments';

/** What each of them is, and when it is asked for again: `scraper/README.md`. */
export type LackingKind =
  SalesList | 'lookBack' | 'amounts' | 'history' | 'silence' | 'balance' | 'details' | 'coming' | 'batch' | 'list' | 'soldFile' | 'step';

/** What a site has refused. */
export interface Lacking {
  kind: LackingKind;
  /** A year, a month or a day as YYYY, YYYY-MM or YYYY-MM-DD, or the id of a file, a batch or a list. */
  what: string;
}

export interface LackingNote extends Lacking {
  /** On how many days the site has refused it. */
  tries: number;
  /** The last of these days; or that on which it became doubtful. */
  askedOn: string;
  /** The site no longer refuses it, but has shown nothing there, or not all that it had shown before. */
  isDoubtful: boolean;
}

/** A sale as far as it matters whether it is still there. */
export interface Sale {
  key: string;
  /** Its day, or the month of the statement on which it stands; null when the site doesn't tell it. */
  place: string | null;
  /** Where a month has several statements: which of them. The site can fail to show a single one. */
  statement?: string;
  /** What it is, whatever the site calls it; null where the site doesn't tell enough. */
  identity: string | null;
  /** Empty for a payment of the account. */
  file: string;
  list: SalesList;
  /** It stands in its list below older ones: a later read of its day can end before it. */
  isOutOfOrder: boolean;
}

export interface StoredSale extends Sale {
  firstSeenAt: string;
  lastSeenAt: string;
  /** The day on which the site first lacked it; null while it shows the sale. */
  missingSince: string | null;
}

/** What an answer of a site says of the stored sales. */
export interface Verdict {
  /** Why sales go, by their keys. */
  gone: Map<string, string>;
  /** Since when others are missing, by their keys; null for those that are not missing after all. */
  missing: Map<string, string | null>;
  /** Where the site can show more on another day. */
  doubtful: Lacking[];
  /** A look back lacks stored sales. They stay all the same. */
  isPartial?: boolean;
}
