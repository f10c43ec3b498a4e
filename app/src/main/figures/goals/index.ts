/*
 * Answers questions about goals from the database: an overview of several goals, or the dashboard
 * card of one. Both take the summary from `stats` first and then work out the goal from the same
 * stored sales.
 */
import type { Database } from 'better-sqlite3';
import { formatLocalDate } from '../../../shared/calendar.ts';
import type { DashboardGoalCard, GoalsOverview, GoalsSummary, StoredGoal } from '../../../shared/goals.ts';
import type { UploadEarningsDecay } from '../../../shared/portfolioTrends.ts';
import { getSalesData } from '../../database/salesData/index.ts';
import { createDashboardCard } from './dashboardCard.ts';
import { present } from './present.ts';
import { readSummary } from './summary.ts';

interface PortfolioTrends {
  getUploadEarningsDecay(): UploadEarningsDecay;
}

/** Holds goals against the stored sales and items. The goals themselves come with the question. */
export function createGoalProgressRepository(
  db: Database, portfolioTrends: PortfolioTrends | null = null, now = Date.now,
) {
  /** The page and the dashboard share it until items, sales or the day change. */
  function stats(): GoalsSummary {
    const data = getSalesData(db);
    const today = formatLocalDate(new Date(now()));
    // `readSummary` serves as the key here. What is kept is a holder, not the summary itself, so
    // that a new day can replace the summary while the data stays the same.
    const kept = data.keep(readSummary, (): { summary?: GoalsSummary } => ({}));
    if (kept.summary?.asOf !== today) {
      // Without portfolio trends there are no decay groups to pass on.
      kept.summary = readSummary(data, portfolioTrends?.getUploadEarningsDecay().groups ?? [], today);
    }
    return kept.summary;
  }

  function getOverview(goals: readonly StoredGoal[]): GoalsOverview {
    const summary = stats();
    const data = getSalesData(db);
    return { summary, goals: goals.map(goal => present(data, goal, summary)) };
  }

  function getDashboardCard(goal: StoredGoal): DashboardGoalCard {
    const summary = stats();
    return createDashboardCard(getSalesData(db), goal, summary);
  }

  return { getOverview, getDashboardCard };
}
