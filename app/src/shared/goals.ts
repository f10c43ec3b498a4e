/** The goal that the user has chosen for the dashboard. */
export interface DashboardGoalCard {
  id: number;
  name: string;
  /** An upload plan, or a target for the monthly earnings or downloads. */
  mode: 'uploads' | 'outcome';
  metric: 'earnings' | 'downloads';
  actual: number;
  mainTarget: number;
  /** 0 to 100; null without a target. */
  progressPercent: number | null;
  remainingPercent: number | null;
  averageMonthlyMetric: number | null;
  /** What the uploads of an upload plan earned in its latest month. */
  additionalMonthlyEarnings: number | null;
  /** Uploads per month; 0 for none. */
  paceTarget: number;
  paceUploaded: number;
  paceOnTrack: boolean | null;
  completedPlanMonths: number;
  metPlanMonths: number;
  dashboardVisible: boolean;
}
