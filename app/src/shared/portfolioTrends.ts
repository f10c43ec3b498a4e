import type { AgencyId } from './agencies.ts';

export const TRENDS_SALES_PERIODS = ['6m', '12m', 'all'] as const;
export const COHORT_GROUPINGS = ['year', 'quarter'] as const;

/** What the page asks for: only `vintage` goes by it. Whatever is missing or unknown takes `12m`, `all` and `year`. */
export interface PortfolioTrendsQuery {
  salesPeriod?: (typeof TRENDS_SALES_PERIODS)[number];
  agency?: AgencyId | 'all';
  cohortGrouping?: (typeof COHORT_GROUPINGS)[number];
}

/** A whole number from 0 to 100; null where nothing can be rated. */
export type Score = number | null;

/** How earnings are spread over files, agencies or upload batches. Only what earned something counts. */
export interface ConcentrationMetric {
  score: Score;
  count: number;
  /** What the largest one, five and ten have of all earnings, in percent. Empty without earnings. */
  top: number[];
  /** By percentage: how many of the largest bring that much of all earnings. */
  thresholds: Partial<Record<50 | 75 | 80 | 90 | 95, number>>;
}

export interface AgencyEarningsShare {
  agencyId: string;
  agencyName: string;
  earnings: number;
  share: number;
}

export interface RenewalMetric {
  score: Score;
  evergreenScore: number;
  recentTractionScore: number;
  /** What files bring that are older than a year, in percent of all earnings with an upload day. */
  evergreenEarningsShare: number;
  /** Files uploaded in the year that ends with the half-year. */
  recentAssets: number;
  recentAssetsEarning: number;
  recentAssetsEarningPercent: number;
}

export type Criterion = 'asset' | 'agency' | 'cohort' | 'renewal';
export type HealthScores = Record<Criterion, Score>;

/** One completed half-year, as its own sales rate it. Amounts are US dollars and shares percentages everywhere. */
export interface BaseTrendsPeriod {
  /** Such as 2025 H2. */
  key: string;
  score: Score;
  totalEarnings: number;
  /** From files whose upload day is known. */
  attributedEarnings: number;
  unattributedEarnings: number;
  assetCoverage: number;
  uploadDateCoverage: number;
  /** Less than 70 % of the earnings can be put down to an upload day. */
  limitedConfidence: boolean;
  scores: HealthScores;
  asset: ConcentrationMetric;
  agency: ConcentrationMetric & { agencies: AgencyEarningsShare[]; topAgencyShare: number };
  /** `topCohort` is the half-year of the uploads that earned most. */
  cohort: ConcentrationMetric & { topCohort: string | null; topCohortShare: number };
  renewal: RenewalMetric;
}

interface Outlook {
  baseScore: Score;
  decayBufferScore: Score;
}

/** The same, rated also by the half-years before it and by what is about to decay. `score` is the overall one. */
export interface TrendsPeriod extends BaseTrendsPeriod {
  asset: BaseTrendsPeriod['asset'] & {
    outlook: Outlook & { retentionPercent: number | null; newEarningPercent: number | null };
  };
  agency: BaseTrendsPeriod['agency'] & { outlook: { baseScore: Score; momentumScore: Score } };
  cohort: BaseTrendsPeriod['cohort'] & { outlook: Outlook & { momentumScore: Score } };
  renewal: RenewalMetric & { outlook: Outlook & { evergreenMomentumScore: Score; recentTractionScore: number } };
  baseScores: HealthScores;
  rawStructuralScore: Score;
  structuralScore: Score;
  /** The changes are percentages. */
  momentum: { score: Score; yearOverYearChange: number | null; previousHalfChange: number | null };
  outlook: {
    diversificationScore: Score;
    dampedMomentumScore: Score;
    decayBufferScore: Score;
    vulnerableEarningsShare: number;
  };
}

export interface VintageMonth {
  /** YYYY-MM in UTC. */
  key: string;
  total: number;
  /** By upload label. */
  segments: Record<string, number>;
}

/** What each month earned, by when the files were uploaded. */
export interface EarningsVintage {
  period: NonNullable<PortfolioTrendsQuery['salesPeriod']>;
  agency: NonNullable<PortfolioTrendsQuery['agency']>;
  grouping: NonNullable<PortfolioTrendsQuery['cohortGrouping']>;
  /** The newest uploads first, what has no upload day last. */
  labels: string[];
  /** Oldest first, without a gap. */
  months: VintageMonth[];
}

export type MediaGroup = 'image' | 'video' | 'aiImage' | 'aiVideo';

export interface DecayPoint {
  /** Calendar months since the upload. */
  month: number;
  /** Earnings per file, in percent of what its batch earned when it was established. */
  value: number;
}

export interface DecayGroup {
  id: MediaGroup;
  /** The page's text key. */
  label: 'nonAiImages' | 'nonAiVideos' | 'aiImages' | 'aiVideos';
  eligible: boolean;
  /** What there is too little of. */
  reasons: ('assets' | 'cohorts' | 'sales')[];
  assetCount: number;
  cohortCount: number;
  saleCount: number;
  halfLifeMonths: number | null;
  quarterLifeMonths: number | null;
  points: DecayPoint[];
}

/** How the earnings of uploads fall with their age. */
export interface UploadEarningsDecay {
  halfLifeMonths: number | null;
  quarterLifeMonths: number | null;
  groups: DecayGroup[];
  /** What a medium needs at least, to be shown. */
  thresholds: { assets: number; months: number; cohorts: number; sales: number };
}

export interface PortfolioTrendsReport {
  /** UTC ISO 8601 text. */
  generatedAt: string;
  agencies: { id: AgencyId; name: string }[];
  /** The latest completed half-year, which also ends `history`. */
  current: TrendsPeriod;
  /** Half-years with earnings, oldest first. */
  history: TrendsPeriod[];
  vintage: EarningsVintage;
  decay: UploadEarningsDecay;
}

/** A chart for a PDF file: `title` gives the proposed file name, `heading` the title in it; the size is in pixels. */
export interface ChartPdfExportRequest {
  title: string;
  heading: string;
  svg: string;
  width: number;
  height: number;
}
