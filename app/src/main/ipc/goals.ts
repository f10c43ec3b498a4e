import type { Services } from '../services.ts';
import { handleRead } from './channel.ts';

export function registerGoalHandlers({ goals }: Services): void {
  handleRead('goals:get-dashboard', () => goals.dashboardGoals());
}
