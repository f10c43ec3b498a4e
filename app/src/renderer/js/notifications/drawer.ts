/*
 * Runs the notification panel: its counter, its list and its buttons. The main process holds the
 * notifications; `render` redraws everything from the list it answers with, so no copy is kept
 * here. Whether the panel is open is read from its `hidden` attribute, which `showDrawer` alone
 * changes. Reloads go through `refreshList` and the user's changes through `run`, and both log a
 * failure instead of passing it on.
 */
import type { NotificationItem, NotificationList } from '../../../shared/notifications.ts';
import { createEmptyState } from '../controls/emptyState.ts';
import { createButton, createElement, findElement, setDisabled } from '../elements.ts';
import { openSection } from '../pages/openSection.ts';
import { appRouter } from '../shell/router.ts';
import { t } from '../shell/translations.ts';
import { formatDate } from '../texts/formats.ts';

const MOST_LISTED = 150;

/** The bell of the sidebar and the panel behind it. */
export function bindDrawer(): void {
  findElement('notification-center-button').addEventListener('click', () => {
    // The panel opens at once with the entries it had, and the fresh ones replace them when they
    // arrive.
    showDrawer(true);
    void refreshList();
  });
  findElement('notification-close').addEventListener('click', () => showDrawer(false));
  findElement('notification-scrim').addEventListener('click', () => showDrawer(false));
  window.addEventListener('keydown', event => {
    if (event.key === 'Escape' && isOpen()) showDrawer(false);
  });
  // Null stands for all notifications, where an entry sends its own id.
  findElement('notification-mark-all').addEventListener('click', () => run(async () => {
    render(await window.api.markNotificationsRead(null));
  }));
  findElement('notification-clear').addEventListener('click', () => run(async () => {
    await window.api.clearNotifications();
    await refreshList();
  }));
  window.api.onNotificationsChanged(() => void refreshList());
  window.api.onNotificationNavigate(route => {
    if (route) appRouter.showPage(route);
  });
}

/** The counter and the list as they are now; after a failure they stay as they were. */
export async function refreshList(): Promise<void> {
  // Errors end here, so callers may drop the promise without leaving a rejection unhandled.
  try {
    render(await window.api.getNotifications({ limit: MOST_LISTED }));
  } catch (error) {
    console.error('[notifications] Could not load notifications:', error);
  }
}

function render({ unread, items }: NotificationList): void {
  const badge = findElement('notification-badge');
  // 99 is still shown as it is, 100 becomes 99+. The count comes with the answer, not from the
  // entries, whose number is limited.
  badge.textContent = unread > 99 ? '99+' : String(unread);
  badge.hidden = unread < 1;
  findElement('notification-actions').hidden = items.length === 0;
  setDisabled(findElement<HTMLButtonElement>('notification-mark-all'), unread === 0);
  const entries = items.length > 0 ? items.map(createEntry) : [createEmptyState(t('notifications.empty'), '', createSettingsButton())];
  findElement('notification-list').replaceChildren(...entries);
}

/** At first every rule is off, so nothing would ever come. */
function createSettingsButton(): HTMLElement {
  return createButton('button--small', () => {
    // Closing comes first, since nothing in the page can take the focus while the shell is inert.
    showDrawer(false);
    openSection('settings', 'settings-notifications', 'start');
  }, t('notifications.choose'));
}

function createEntry(item: NotificationItem): HTMLElement {
  // Title and body are set as text, so markup in them is shown and not interpreted.
  const entry = createElement(
    'button', { type: 'button', className: item.read ? 'notification' : 'notification is-unread' },
    createElement('i'),
    createElement('strong', { textContent: item.title }),
    createElement('span', { textContent: item.body }),
    createElement('time', { dateTime: item.createdAt, textContent: formatDate(item.createdAt, 'dateTime') }),
  );
  // If marking fails, the lines after it are skipped: the page stays and the panel remains open
  // for another try.
  entry.addEventListener('click', () => run(async () => {
    await window.api.markNotificationsRead(item.id);
    if (item.route) appRouter.showPage(item.route);
    showDrawer(false);
  }));
  return entry;
}

/** The page behind the open panel rests, for the keyboard as for the pointer. */
function showDrawer(open: boolean): void {
  // A second click of a double click ends here and doesn't move the focus again.
  if (open === isOpen()) return;
  findElement('notification-drawer').hidden = !open;
  findElement('notification-scrim').hidden = !open;
  document.querySelector<HTMLElement>('.app-shell')!.inert = open;
  // Must come last, as a hidden or inert element can't be focused: opening needs the panel shown,
  // closing needs the shell active again.
  findElement(open ? 'notification-close' : 'notification-center-button').focus({ preventScroll: true });
}

function isOpen(): boolean {
  return !findElement('notification-drawer').hidden;
}

/** What fails changes nothing on the screen. */
function run(action: () => Promise<void>): void {
  action().catch(error => console.error('[notifications] Could not change notifications:', error));
}
