/** What uploads are planned and counted by, always in this order. */
export const uploadCategories = ['photos', 'videos', 'aiPhotos', 'aiVideos'] as const;

export const MOST_GOALS = 5;
/** The longest plan, in months. */
export const MOST_GOAL_MONTHS = 120;
/** In a month. */
export const MOST_UPLOADS = 100_000;
export const HIGHEST_TARGET = 1e9;

export type UploadCategory = (typeof uploadCategories)[number];
export type ByCategory<Value> = Record<UploadCategory, Value>;
export type GoalMetric = 'earnings' | 'downloads';
/** US dollars, and a number of sales. */
export type Results = Record<GoalMetric, number>;

/** New files per month. */
export type UploadMix = ByCategory<number>;
export type UploadCategoryCounts = ByCategory<number> & { total: number };

/** What a page sends to create or change a goal. */
export interface GoalInput {
  name: string;
  /** An upload plan, or a target for the monthly earnings or downloads. */
  mode: 'uploads' | 'outcome';
  metric: GoalMetric;
  period: 'monthly';
  target: number;
  months: number;
  uploadsByType: UploadMix;
  uploadsPerMonth: number;
}

export interface StoredGoal {
  id: number;
  name: string;
  mode: GoalInput['mode'];
  metric: GoalMetric;
  /** New goals are monthly; stored ones can also be by the week or in total. */
  period: 'monthly' | 'weekly' | 'total';
  /** Null for an upload plan. */
  target: number | null;
  months: number;
  uploadsPerMonth: number;
  uploadsByType: UploadMix;
  dashboardVisible: boolean;
  /** YYYY-MM-DD. */
  startDate: string;
  createdAt: string;
}

/** The results of a calendar month for each file that was online by its end. */
export interface CategoryMonthRate extends Results {
  files: number;
  downloadsCount: number;
}

/** What the portfolio has brought lately, and what estimates are made of. */
export interface GoalsSummary {
  week: Results;
  month: Results;
  /** The average of the three months before this one. */
  runRate: Results;
  /** A month's results of one file; null for less than 20 files. */
  yieldPerFile: Results | null;
  yieldPerFileByCategory: ByCategory<Results>;
  /** The twelve months before this one, from "01" to "12". */
  monthlyRpiByCategory: Record<string, ByCategory<CategoryMonthRate>>;
  /** What a file earns at an age of 0 to 60 months, compared with a mature one; null where nothing tells it. */
  earningsAgeProfile: ByCategory<number[] | null>;
  /** What today's files will earn 0 to 120 months ahead, compared with today. */
  existingDecayByCategory: ByCategory<number[]>;
  uniqueFiles: number;
  portfolioCategories: UploadCategoryCounts;
  estimateAvailable: boolean;
  /** Today, as YYYY-MM-DD. */
  asOf: string;
}

export interface GoalMonth {
  /** YYYY-MM. */
  key: string;
  /** `partial` is the first month of an upload plan that began in the middle of it. */
  phase: 'reference' | 'complete' | 'partial' | 'current' | 'future';
  earnings: number | null;
  downloads: number | null;
  /** What files earned that were uploaded for the plan. */
  uploadEarnings: number | null;
  forecast: number | null;
  uploadsByType: UploadMix | null;
  uploads: number | null;
  uploadMet: boolean | null;
}

export interface GoalHistory {
  /** Three months before the plan, then its own. */
  months: GoalMonth[];
  /** The average of the three months before the plan. */
  reference: number;
  latestCompleted: GoalMonth | null;
  differencePercent: number | null;
  requiredIncreasePercent: number | null;
  gapRemainingPercent: number | null;
  completedMonths: number;
  uploadsMetMonths: number;
}

/** For the plan's last month. */
export interface GoalProjection {
  monthly: number;
  weekly: number;
  total: number | null;
  low: number;
  high: number;
  additionalLow: number;
  additionalHigh: number;
  lowWeekly: number;
  highWeekly: number;
}

export interface GoalAgencyCoverage {
  /** `lateFiles` are those new files that another agency had before the plan. */
  agencies: { agencyId: string; files: number; lateFiles: number }[];
  fullyCovered: number;
  plannedToDate: number;
}

export interface GoalView extends StoredGoal {
  actual: number;
  uploadsCompleted: number;
  uploadsByCategory: UploadCategoryCounts;
  startPortfolioByType: UploadMix;
  planUploads: number;
  planPortfolioFiles: number;
  agencyCoverage: GoalAgencyCoverage;
  /** Null for goals that are not monthly. */
  history: GoalHistory | null;
  projectedAdditionalEarnings: number | null;
  /** In percent, at most 100. */
  progress: number;
  projection: GoalProjection | null;
}

export interface GoalsOverview {
  summary: GoalsSummary;
  /** The newest first. */
  goals: GoalView[];
}

/** The goal that the user has chosen for the dashboard. */
export interface DashboardGoalCard {
  id: number;
  name: string;
  mode: GoalInput['mode'];
  actual: number;
  mainTarget: number;
  /** 0 to 100; null without a target. */
  progressPercent: number | null;
  metric: GoalMetric;
  averageMonthlyMetric: number | null;
  /** What the uploads of an upload plan earned in its latest month. */
  additionalMonthlyEarnings: number | null;
  paceUploaded: number;
  /** Uploads per month; 0 for none. */
  paceTarget: number;
  paceOnTrack: boolean | null;
  completedPlanMonths: number;
  metPlanMonths: number;
}
