import { handleRead, handleRequest } from '../common/channel.ts';
import type { Services } from '../services/index.ts';
import { requireMainWindowSender } from '../windows/senderRules.ts';
import { requirePlainObject, requireRecordId } from './arguments.ts';

export function registerGoalHandlers({ goals }: Services): void {
  handleRead('goals:get-overview', () => goals.overview());
  handleRead('goals:get-dashboard', () => goals.dashboardGoals());

  handleRequest('goals:set-dashboard-visible', (event, id, visible) => {
    requireMainWindowSender(event, 'change goal dashboard visibility');
    if (typeof visible !== 'boolean') throw new Error('Goal visibility must be a boolean.');
    return goals.setDashboardVisible(requireRecordId(id, 'Goal ID'), visible);
  });

  handleRequest('goals:create', (event, settings) => {
    requireMainWindowSender(event, 'create goal');
    return goals.save(requirePlainObject(settings, 'Goal settings'));
  });

  handleRequest('goals:update', (event, id, settings) => {
    requireMainWindowSender(event, 'update goal');
    const input = requirePlainObject(settings, 'Goal settings');
    return goals.save(input, requireRecordId(id, 'Goal ID'));
  });

  handleRequest('goals:delete', (event, id) => {
    requireMainWindowSender(event, 'delete goal');
    return goals.remove(requireRecordId(id, 'Goal ID'));
  });
}
