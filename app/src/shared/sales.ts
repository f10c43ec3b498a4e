import type { AgencyId } from './agencies.ts';

export const SALES_PERIODS = ['week', 'month', 'year', 'all', 'custom'] as const;
export type SalesAnalyticsPeriod = (typeof SALES_PERIODS)[number];

/** The filters of the sales views: every medium, two groups, and one class each. */
export const ALLOWED_MEDIA = [
  'all', 'all-photos', 'all-videos', 'photos', 'videos', 'ai-photos', 'ai-videos', 'vectors', 'illustrations',
] as const;
export type MediaFilter = (typeof ALLOWED_MEDIA)[number];

export type SalesGranularity = 'daily' | 'monthly' | 'yearly';

/** All but `downloads` are US dollars. */
export type SalesMetric = 'earnings' | 'downloads' | 'rpd' | 'rpi' | 'earningsPerAsset' | 'cumulativeEarnings';

/** Calendar days as YYYY-MM-DD; both belong to the period. */
export interface SalesDays {
  from: string | null;
  to: string | null;
}

/** What the sales graph asks for. Whatever is missing or unknown takes the first value, and this month. */
export interface SalesAnalyticsFilters {
  mode?: 'overview' | 'compare';
  period?: SalesAnalyticsPeriod;
  customPeriod?: SalesDays | null;
  media?: MediaFilter;
  /** Empty for all. */
  agencies?: AgencyId[];
  primaryMetric?: SalesMetric;
  /** Any metric but `none` asks for the combined series. */
  secondaryMetric?: SalesMetric | 'none';
  /** Instead of the one that suits the period. */
  granularity?: SalesGranularity;
  compare?: { customA: SalesDays; customB: SalesDays };
}

export interface SalesKpis {
  earnings: number;
  downloads: number;
  /** Revenue per download, without payments of the account. */
  rpd: number;
  /** Revenue per portfolio item. */
  rpi: number;
  sellingAssets: number;
}

/** One day, month or year of a series. */
export interface SalesAnalyticsPoint extends SalesKpis {
  /** YYYY-MM-DD, YYYY-MM or YYYY. */
  key: string;
  label: string;
  earningsPerAsset: number;
  /** As many as there were at the end of the day, month or year. */
  portfolioItems: number;
  /** Since the series began. */
  cumulativeEarnings: number;
}

interface SalesSeries {
  /** An agency's id, or `combined`. */
  id: string;
  agencyId?: string;
  name: string;
  points: SalesAnalyticsPoint[];
}

interface SalesComparison {
  summary: { periodA: number; periodB: number; difference: number; changePercent: number | null };
  series: Record<'periodA' | 'periodB', { name?: 'A' | 'B'; points: SalesAnalyticsPoint[] }>;
}

export interface SalesAnalyticsData {
  currency: 'USD';
  granularity: SalesGranularity;
  /** When sales were last read, as UTC ISO 8601 text. */
  updatedAt: string | null;
  /** Of the whole period; in a comparison of the second one. */
  kpis: SalesKpis;
  series: SalesSeries[];
  combinedSeries?: SalesSeries | null;
  comparison?: SalesComparison;
}

/** A table that a page shows, to be written as it is into a file. The fields after `rows` shape the PDF. */
export interface SalesExportPayload {
  format: 'csv' | 'pdf';
  /** Names the file, and heads the PDF unless a heading does. */
  title: string;
  heading?: string;
  period: string;
  headers: string[];
  /** Each as long as the headers. */
  rows: (string | number | null)[][];
  /** The table of the Sales page: with the program's logo, and on larger paper when it is wide. */
  tablePdf?: boolean;
  /** The first two columns are year and quarter, and become one cell for all rows that share them. */
  monthlyTable?: boolean;
  /** Indices of columns with money or counts, and of those with signed percentages. */
  valueColumns?: number[];
  percentColumns?: number[];
  /** Indices of rows that sum up a year. */
  yearTotalRows?: number[];
  tableColors?: Partial<Record<'text' | 'secondary' | 'border' | 'success' | 'danger', string>>;
}

/** Sales and their refunds can add up to a little less or more than nothing. */
const LEAST_AMOUNT = 1e-6;

/** By how many percent a value has changed; null when there is nothing to compare with. */
export function pointChangePercent(value: number, previous = 0): number | null {
  return Math.abs(previous) < LEAST_AMOUNT ? null : ((value - previous) / Math.abs(previous)) * 100;
}
