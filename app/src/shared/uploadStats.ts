import type { AgencyId } from './agencies.ts';
import type { AssetKind } from './portfolio.ts';

export const UPLOAD_PERIODS = ['30d', '3m', '12m', 'all'] as const;
export const UPLOAD_CALENDAR_MODES = ['year', 'month-of-year', 'weekday'] as const;
export const UPLOAD_METRICS = ['soldPercent', 'downloads', 'earnings'] as const;
export const UPLOAD_CONTENT_PERIODS = ['year', 'all', 'custom'] as const;
export const UPLOAD_GRANULARITIES = ['month', 'quarter', 'half-year', 'year'] as const;
export const UPLOAD_PERFORMANCE_MEDIA = ['photo', 'video', 'all'] as const;

export type UploadMetric = (typeof UPLOAD_METRICS)[number];

/**
 * One question for all four parts of the page. Whatever is missing or unknown takes `12m`, `year`, `soldPercent`, `month`
 * and `all`, and the newest year with uploads.
 */
export interface UploadStatsQuery {
  period?: (typeof UPLOAD_PERIODS)[number];
  agency?: AgencyId | 'all';
  calendarAgency?: AgencyId | 'all';
  calendarMode?: (typeof UPLOAD_CALENDAR_MODES)[number];
  calendarYear?: number | string;
  contentAgency?: AgencyId | 'all';
  contentMetric?: UploadMetric;
  contentPeriod?: (typeof UPLOAD_CONTENT_PERIODS)[number];
  /** Days, for the custom period only. */
  contentFrom?: string;
  contentTo?: string;
  granularity?: (typeof UPLOAD_GRANULARITIES)[number];
  performanceAgency?: AgencyId | 'all';
  performanceMedia?: (typeof UPLOAD_PERFORMANCE_MEDIA)[number];
}

/** What uploads have brought since, whatever period they are from. Nothing is rounded. */
export interface UploadMetricSummary {
  uploaded: number;
  /** Those that sold at least once, be it for nothing. */
  sold: number;
  soldPercent: number;
  downloads: number;
  downloadsPerUpload: number;
  earnings: number;
  earningsPerUpload: number;
  /** What a sold file earns for each day since its upload; null when none sold. */
  medianDailyEarningsPerSoldAsset: number | null;
}

export interface UploadSeries {
  id: AgencyId;
  name: string;
  points: { key: string; value: number }[];
}

export interface UploadMainChart {
  period: NonNullable<UploadStatsQuery['period']>;
  agency: AgencyId | 'all';
  bucket: 'day' | 'week' | 'month';
  start: string;
  end: string;
  /** All have the same keys: YYYY-MM for months, else the first day. */
  series: UploadSeries[];
  summary: UploadMetricSummary;
}

export interface UploadCalendar {
  mode: NonNullable<UploadStatsQuery['calendarMode']>;
  agency: AgencyId | 'all';
  year: number;
  /** All years with uploads at any agency, newest first. */
  years: number[];
  /** Weekdays from Monday, "0", to Sunday, or months from "1". */
  cells: { key: string; label: string; value: number }[];
}

/** Null where there are no uploads, or too few for a percentage. */
export type UploadMetricValue = number | null;

export interface UploadContentMonth {
  key: string;
  total: number;
  summary: UploadMetricSummary;
  metricValue: UploadMetricValue;
  byType: Record<AssetKind, UploadMetricSummary & { metricValue: UploadMetricValue }>;
}

export interface UploadContentChart {
  agency: AgencyId | 'all';
  metric: UploadMetric;
  period: NonNullable<UploadStatsQuery['contentPeriod']>;
  minimumUploadsForPercentage: number;
  start: string;
  end: string;
  periods: UploadContentMonth[];
  mediaTypes: AssetKind[];
}

/** The period is a year, or a year with "-H1", "-Q1" or a month behind it. */
export type UploadPerformanceRow = UploadMetricSummary & { period: string };

export interface UploadPerformanceTable {
  granularity: NonNullable<UploadStatsQuery['granularity']>;
  agency: AgencyId | 'all';
  media: NonNullable<UploadStatsQuery['performanceMedia']>;
  /** The newest period first; those without uploads are missing. */
  rows: UploadPerformanceRow[];
}

export interface UploadStatsReport {
  agencies: { id: AgencyId; name: string }[];
  generatedAt: string;
  main: UploadMainChart;
  calendar: UploadCalendar;
  content: UploadContentChart;
  performance: UploadPerformanceTable;
}
