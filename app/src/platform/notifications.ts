import { withBrowser } from './browserProcess.ts';
import { showOverBus } from './busNotifications.ts';
import type { AppWindow, NotificationOptions } from './types.ts';
import { getWindows } from './windows.ts';

let lastNumber = 0;

/** Needs an open window: on most systems its page shows the notifications, and they vanish with it. */
export function notificationsSupported(): boolean {
  return findOwnWindow() !== undefined;
}

/** Resolves with whether the system has shown the notification. */
export async function showNotification(options: NotificationOptions): Promise<boolean> {
  if (process.platform === 'linux' && await showOverBus(options)) return true;
  // On a desktop without a server for notifications, the browser shows them itself, under its own name.
  return showFromPage(options);
}

async function showFromPage({ title, body, onClick }: NotificationOptions): Promise<boolean> {
  const window = findOwnWindow();
  if (!window) return false;
  await allowNotifications();
  const name = `notification${++lastNumber}`;
  const isShown = await window.runScript<boolean>(`(${SHOW_SCRIPT})(${JSON.stringify({ name, title, body })})`);
  if (isShown && onClick) {
    window.runScript<boolean>(`${name}.isClicked`).then(isClicked => isClicked && onClick(), () => {});
  }
  return isShown;
}

function findOwnWindow(): AppWindow | undefined {
  return getWindows().find(window => window.session === '' && !window.isDestroyed());
}

function allowNotifications(): Promise<void> {
  const permission = { origin: 'file:///', permission: { name: 'notifications' }, setting: 'granted' };
  return withBrowser('', ({ connection }) => connection.send('Browser.setPermission', permission));
}

const SHOW_SCRIPT = `({ name, title, body }) => new Promise(resolve => {
  const icon = document.querySelector('link[rel~="icon"]')?.href;
  const notification = new Notification(title, { body, icon });
  notification.isClicked = new Promise(end => {
    notification.addEventListener('click', () => end(true));
    notification.addEventListener('close', () => end(false));
  });
  globalThis[name] = notification;
  notification.addEventListener('show', () => resolve(true));
  notification.addEventListener('error', () => resolve(false));
  setTimeout(resolve, 5000, false);
})`;
