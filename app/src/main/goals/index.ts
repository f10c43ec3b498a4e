import type { Database } from 'better-sqlite3';
import type { DashboardGoalCard, GoalsOverview } from '../../shared/goals.ts';
import type { Reading } from '../figures/thread/models.ts';
import { createGoalsStore } from './store.ts';

/** The user's goals with how far they are, which is worked out where sales and items are read. */
export function createGoalsRepository(db: Database, progress: Reading['goals'], now = Date.now) {
  const { list, save, remove, setDashboardVisible } = createGoalsStore(db, now);

  async function overview(): Promise<GoalsOverview> {
    return progress.getOverview(list());
  }

  /** The one goal that the user has chosen for the dashboard, or none. */
  async function dashboardGoals(): Promise<DashboardGoalCard[]> {
    const goal = list().find(({ dashboardVisible }) => dashboardVisible);
    return goal ? [await progress.getDashboardCard(goal)] : [];
  }

  return { overview, dashboardGoals, save, remove, setDashboardVisible };
}
