import { acquireBrowser, releaseBrowser } from './browserProcess.ts';
import type { AppWindow } from './types.ts';
import { getWindows } from './windows.ts';

interface NotificationOptions {
  title: string;
  body: string;
  onClick?: () => void;
}

let lastNumber = 0;

/** Notifications belong to a page of the application, and go when it does. */
export function notificationsSupported(): boolean {
  return findOwnWindow() !== undefined;
}

/** Resolves with whether the system has shown it. */
export async function showNotification({ title, body, onClick }: NotificationOptions): Promise<boolean> {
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

async function allowNotifications(): Promise<void> {
  const browser = await acquireBrowser('');
  try {
    await browser.connection.send('Browser.setPermission', {
      origin: 'file:///', permission: { name: 'notifications' }, setting: 'granted',
    });
  } finally {
    releaseBrowser('');
  }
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
