import type { MessageSender } from '../../platform/types.ts';
import { handleMessage, handleRead, handleRequest } from '../common/channel.ts';
import type { Services } from '../services/index.ts';
import { getMainWindow } from '../windows/index.ts';
import { isMainWindowPage, requireMainWindowSender } from '../windows/senderRules.ts';

export function registerDesktopWidgetHandlers({ desktopWidget }: Services): void {
  handleRead('desktop-widget:get-settings', () => desktopWidget.getSettings());

  handleRequest('desktop-widget:set-visible', (event, visible) => {
    if (event.window === getMainWindow()) requireMainWindowSender(event, 'change widget visibility');
    // The widget may take itself off the desktop, but not put itself there.
    else requireWidgetSender(event, visible !== true);
    if (typeof visible !== 'boolean') throw new Error('Widget visibility must be a boolean.');
    return desktopWidget.setVisible(visible);
  });

  handleRequest('desktop-widget:get-data', event => {
    requireWidgetSender(event);
    return desktopWidget.getWidgetData();
  });

  handleRequest('desktop-widget:get-theme', event => {
    requireWidgetSender(event);
    return desktopWidget.getTheme();
  });

  handleRequest('desktop-widget:get-translations', event => {
    requireWidgetSender(event);
    return desktopWidget.getTranslations();
  });

  handleMessage('desktop-widget:set-theme', (event, theme) => {
    if (isMainWindowPage(event)) desktopWidget.setTheme(theme);
  });

  function requireWidgetSender(event: MessageSender, isAllowed = true): void {
    if (!isAllowed || !desktopWidget.isWidgetSender(event)) throw new Error('Invalid desktop widget sender');
  }
}
