import type { AgencyId } from './agencies.ts';

export const KEYWORD_KINDS = ['image', 'video', 'ai-image', 'ai-video'] as const;
export const KEYWORD_SALES_PERIODS = ['year', 'all', 'month', 'custom'] as const;
export const KEYWORD_UPLOAD_PERIODS = ['all', '1y', '3y', '5y'] as const;
export const KEYWORD_STATUSES = ['all', 'sold', 'unsold'] as const;
export const KEYWORD_WEIGHTS = ['sales', 'earnings', 'soldAssets'] as const;
export const KEYWORD_SEASON_METRICS = ['downloads', 'earnings', 'soldAssets', 'rate'] as const;
export const KEYWORD_SORTS = [
  'earnings', 'keyword', 'assets', 'soldAssets', 'soldPercent', 'downloads', 'rpd', 'earningsPerAssetDay', 'agencies',
] as const;

/** Where an agency's record of a keyword can have its text: the first one that is there counts. */
export const KEYWORD_FIELDS = ['name', 'keyword', 'text', 'value'] as const;

type KeywordKind = (typeof KEYWORD_KINDS)[number];
export type KeywordSeasonMetric = (typeof KEYWORD_SEASON_METRICS)[number];
export type KeywordSort = (typeof KEYWORD_SORTS)[number];

/** Whatever is missing or unknown takes the first of its choices; an agency and media, all. */
export interface KeywordQuery {
  agency?: AgencyId | 'all';
  /** `image` and `video` include what was generated. */
  media?: KeywordKind | 'all';
  salesPeriod?: (typeof KEYWORD_SALES_PERIODS)[number];
  /** Days, for the custom period only. */
  from?: string | null;
  to?: string | null;
  uploadPeriod?: (typeof KEYWORD_UPLOAD_PERIODS)[number];
  status?: (typeof KEYWORD_STATUSES)[number];
  /** On how many items a keyword must stand; 5 when missing. */
  minimumAssets?: number;
  search?: string;
  page?: number;
  pageSize?: number;
  sort?: KeywordSort;
  /** Anything but `asc` is descending. */
  direction?: 'asc' | 'desc';
  cloudWeight?: (typeof KEYWORD_WEIGHTS)[number];
  /** A year without sales stands for the newest one with sales. */
  leaderYear?: number | string;
}

export interface KeywordDetailsQuery extends KeywordQuery {
  keyword: string;
}

export interface KeywordSeasonalityQuery extends Pick<KeywordQuery, 'agency' | 'media'> {
  keyword: string;
  metric?: KeywordSeasonMetric;
}

/** Items of agencies count here, not files: what two agencies have counts twice. */
export interface KeywordFigures {
  assets: number;
  soldAssets: number;
  soldPercent: number;
  downloads: number;
  earnings: number;
  /** Earnings per download. */
  rpd: number;
  /** For each day on which an item could sell in the period. */
  earningsPerAssetDay: number;
}

export interface KeywordMetric extends KeywordFigures {
  keyword: string;
  /** How many agencies, and kinds of items, have the keyword. */
  agencies: number;
  mediaTypes: number;
}

export interface KeywordCloudItem {
  keyword: string;
  sales: number;
  earnings: number;
  soldAssets: number;
  weight: number;
}

export interface KeywordBreakdownRow extends KeywordFigures {
  /** An agency, a `KeywordKind`, a year, or `unknown`. */
  key: string;
  label: string;
  assetDays: number;
}

/** In the view of all years, an item counts once for each year in which it was online or sold in that month. */
export interface MonthlyLeaderRow extends Omit<KeywordFigures, 'earningsPerAssetDay'> {
  keyword: string;
  /** Earnings per item online. */
  rpi: number;
  agencies: number;
}

export interface KeywordMonths {
  /** With sales, newest first. */
  years: number[];
  selectedYear: number | 'all';
  /** Months count from 0 for January. */
  latestMonth: number;
  leaders: { month: number; downloads: number; rows: MonthlyLeaderRow[] }[];
}

export interface KeywordAnalysisResult {
  generatedAt: string;
  agencies: { id: AgencyId; name: string }[];
  filters: Required<Pick<
    KeywordQuery,
    'agency' | 'media' | 'salesPeriod' | 'uploadPeriod' | 'status' | 'minimumAssets' | 'search' | 'sort' | 'direction'
  >>;
  cloudPeriod: 'week' | 'month' | 'year';
  /** The heaviest first. */
  cloud: KeywordCloudItem[];
  rows: KeywordMetric[];
  pagination: { page: number; pageSize: number; total: number; pageCount: number };
  monthly: KeywordMonths;
  summary: { assets: number; keywords: number; eligibleKeywords: number };
}

export interface KeywordDetails {
  metric: KeywordMetric;
  byAgency: KeywordBreakdownRow[];
  byMedia: KeywordBreakdownRow[];
  /** The newest year first. */
  byUploadYear: KeywordBreakdownRow[];
  /** Other keywords of the same items. */
  related: KeywordMetric[];
  /** What all chosen items earn for each day on which they could sell. */
  portfolioAverage: number;
}

export interface SeasonalityMonth {
  month: number;
  downloads: number;
  earnings: number;
  /** Once for each year in which an item sold in that month. */
  soldAssets: number;
  /** Once for each year in which an item was online in that month. */
  assetsOnline: number;
  /** Downloads for each hundred items online. */
  rate: number;
}

export interface KeywordSeasonality {
  keyword: string;
  matchedAssets: number;
  metric: KeywordSeasonMetric;
  /** All years together. */
  months: SeasonalityMonth[];
  /** The newest year first. */
  history: { year: number; months: SeasonalityMonth[] }[];
  peakMonth: number | null;
  seasonStart: number | null;
  /** Two months before the season starts: reviews and search results take their time. */
  recommendedUploadMonth: number | null;
  /** The day of the first sale. */
  firstSale: string | null;
  historyYears: number;
}
