import { handleRead, handleRequest } from '../common/channel.ts';
import type { Services } from '../services/index.ts';
import { requireMainWindowSender } from '../windows/senderRules.ts';
import { requireNotificationId, requirePlainObject } from './arguments.ts';

export function registerNotificationHandlers({ notifications }: Services): void {
  handleRead('notifications:get-settings', () => notifications.getSettings());

  handleRead('notifications:list', options => notifications.list((options ?? {}) as { limit?: unknown }));

  handleRequest('notifications:save-settings', (event, settings) => {
    requireMainWindowSender(event, 'save notification settings');
    return notifications.saveSettings(requirePlainObject(settings, 'Notification settings'));
  });

  handleRequest('notifications:mark-read', (event, id) => {
    requireMainWindowSender(event, 'mark notifications read');
    return notifications.markRead(requireNotificationId(id));
  });

  handleRequest('notifications:clear', event => {
    requireMainWindowSender(event, 'clear notifications');
    return notifications.clear();
  });

  handleRequest('notifications:test', event => {
    requireMainWindowSender(event, 'create a test notification');
    return notifications.test();
  });
}
