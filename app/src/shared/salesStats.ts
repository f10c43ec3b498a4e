import type { AgencyId } from './agencies.ts';

export const SALES_STATS_PERIODS = ['30d', '6m', '12m', 'all', 'custom'] as const;
export type SalesStatsPeriod = (typeof SALES_STATS_PERIODS)[number];

export const SALES_STATS_MEDIA = ['image', 'video', 'ai-image', 'ai-video'] as const;
export type SalesStatsMedia = (typeof SALES_STATS_MEDIA)[number];

/** `image` and `video` include what was generated. */
export type SalesStatsAssetType = 'all' | SalesStatsMedia;

/** What the page asks for. Whatever is missing or unknown takes `12m` and `all`. */
export interface SalesStatsQuery {
  period?: SalesStatsPeriod;
  agency?: AgencyId | 'all';
  assetType?: SalesStatsAssetType;
  /** YYYY-MM-DD, for the period `custom`. */
  from?: string | null;
  to?: string | null;
}

/** One bar: the sales that have something in common. Amounts are US dollars everywhere. */
export interface SalesBreakdownItem {
  label: string;
  sales: number;
  earnings: number;
}

/** Of how many sales something is known. */
export interface SalesCoverage {
  known: number;
  total: number;
  percent: number;
}

/** One month or year in UTC. */
export interface SalesTrendPoint {
  /** YYYY-MM or YYYY. */
  key: string;
  /** Revenue per download; null without downloads. */
  rpd: number | null;
  /** Revenue per portfolio item, with the payments of the account; null without items. */
  rpi: number | null;
  downloads: number;
  earnings: number;
  /** At the end of the month or year. */
  portfolioAssets: number;
}

/** The categories of payments with a text, by its key. Any other category is the title of its payments. */
export const PAYOUT_CATEGORIES: Readonly<Record<string, string>> = {
  'AI training': 'aiTraining', 'Free collection': 'freeCollection', 'Unlimited descriptions': 'unlimitedDescriptions',
};

/** One payment that belongs to no portfolio item. */
export interface UnattributedPayoutDetail {
  category: string;
  agencyId: string;
  agencyName: string;
  transactionId: number;
  assetId: string | null;
  originalFilename: string | null;
  date: string | null;
  earnings: number;
  transactionType: string | null;
  productType: string | null;
  licenseType: string | null;
  countryCode: string | null;
  salesTerritory: string | null;
  assetType: string | null;
  categoryPayoutCount: number;
  categoryEarnings: number;
  /** Of all sales and payments of the period and agency. */
  categoryEarningsSharePercent: number;
  /** The agency's own record, as JSON. */
  rawDetails: string;
}

export interface SalesStats {
  /** UTC ISO 8601 text. */
  generatedAt: string;
  agencies: { id: AgencyId; name: string }[];
  filters: Required<Pick<SalesStatsQuery, 'period' | 'agency' | 'assetType'>>;
  /** Payments of the account count in `earnings` only, and only where all media do. */
  kpis: { sales: number; earnings: number; averageSale: number; medianSale: number; rpd: number };
  productTypes: SalesBreakdownItem[];
  licensesByAgencyAndMedia: Record<AgencyId, Record<'image' | 'video', SalesBreakdownItem[]>>;
  /** By two-letter country code; every country. */
  countries: SalesBreakdownItem[];
  media: SalesBreakdownItem[];
  dimensionsByMedia: Record<'image' | 'video', SalesBreakdownItem[]>;
  fps: SalesBreakdownItem[];
  duration: SalesBreakdownItem[];
  fileSizes: SalesBreakdownItem[];
  saleValues: SalesBreakdownItem[];
  unattributed: SalesBreakdownItem[];
  unattributedDetails: UnattributedPayoutDetail[];
  coverages: Record<'geography' | 'dimensions' | 'fps' | 'duration' | 'fileSize', SalesCoverage>;
  /** Oldest first. */
  trends: SalesTrendPoint[];
  trendGranularity: 'month' | 'year';
}

export interface UnattributedPayoutsQuery extends SalesStatsQuery {
  format: 'csv' | 'pdf';
}

export interface UnattributedPayoutsExport {
  canceled: boolean;
  /** How many payments were written. */
  rows?: number;
  format?: 'csv' | 'pdf';
}
