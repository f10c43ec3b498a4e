/*
 * Stores notifications in the database and passes on each one that the store takes. A new message
 * goes through `create`: first into the store, then to the desktop if the settings and the system
 * allow it, and last to the page as a signal to load the list again. One that the store refuses
 * goes no further, so the event key decides how often the same event is told. A click on a desktop
 * message leads back to the window and to the message's route.
 */
import type { Database } from 'better-sqlite3';

import type { AppWindow, NotificationOptions } from '../platform/types.ts';
import { AGENCY_NAMES, type AgencyId } from '../shared/agencies.ts';
import type { NotificationList, NotificationSettings, NotificationTest } from '../shared/notifications.ts';
import { formatUtcDate } from './calendar.ts';
import { error as logError, info } from './logger.ts';
import { mergeSettings } from './notifications/settings.ts';
import { createNotificationStore, type NewNotification } from './notifications/store.ts';
import { t } from './translations.ts';

export interface NotificationServiceOptions {
  db: Database;
  getWindow: () => AppWindow | null;
  /** The notifications of the operating system. */
  desktop: { isSupported: () => boolean; show: (options: NotificationOptions) => Promise<boolean> };
}

/**
 * False when the store has not added it. `nativeAttempted` says that the message was handed to the
 * desktop, not that it was seen there.
 */
type Created = false | { created: true; nativeAttempted: boolean };

/** Keeps what is worth a message, and shows it on the desktop when the user wants that. */
export function createNotificationService(
  { db, getWindow, desktop }: NotificationServiceOptions, now = Date.now,
) {
  const store = createNotificationStore(db, now);

  function saveSettings(input: Record<string, unknown>): NotificationSettings {
    // What is stored and returned is the merged form and not the raw input, so the caller should
    // go on with the returned settings.
    const settings = mergeSettings(input);
    store.saveSettings(settings);
    return settings;
  }

  function list({ limit }: { limit?: unknown } = {}): NotificationList {
    return store.list(limit);
  }

  /** One notification, or all of them without an id. */
  function markRead(id?: string | null): NotificationList {
    // An empty id counts as none and so marks all of them.
    store.markRead(id || null);
    tellPage();
    return store.list();
  }

  function clear(): boolean {
    store.clear();
    tellPage();
    return true;
  }

  function test(): NotificationTest {
    // With the time in its key, a later test is an event of its own and not a repetition.
    const created = create({
      type: 'test',
      eventKey: `test:${now()}`,
      title: t('notificationMessages.testTitle'),
      body: t('notificationMessages.testBody'),
      route: 'settings',
    });
    return {
      stored: created !== false,
      nativeSupported: desktop.isSupported(),
      nativeEnabled: store.getSettings().nativeEnabled,
      nativeAttempted: created !== false && created.nativeAttempted,
    };
  }

  /** Once a day for each agency and step: the next refresh often meets the same problem. */
  function reportAgencyProblem(agencyId: AgencyId, failedStep?: string): Created {
    // A missing or blank step becomes `read`. Without the trimming, ` balance ` and `balance`
    // would give two keys and so two messages on one day.
    const step = failedStep?.trim() || 'read';
    const agency = AGENCY_NAMES[agencyId];
    // The day in the key is that of UTC, so the same problem can be told again after midnight UTC,
    // whatever the local time is.
    return create({
      type: 'agency-problem',
      eventKey: `agency-problem:${agencyId}:${step}:${formatUtcDate(new Date(now()))}`,
      title: t('notificationMessages.agencyProblemTitle', { agency }),
      body: t('notificationMessages.agencyProblemBody', { agency }),
      route: 'help-support',
      data: { agencyId, step },
    });
  }

  function create(notification: NewNotification): Created {
    // Has to come first: a repeated event must reach neither the desktop nor the page.
    if (!store.add(notification)) return false;
    const nativeAttempted = showOnDesktop(notification);
    tellPage();
    return { created: true, nativeAttempted };
  }

  function showOnDesktop({ title, body, route }: NewNotification): boolean {
    if (!store.getSettings().nativeEnabled || !desktop.isSupported()) return false;
    // Not awaited, so storing never waits for the system. Both outcomes end in the log, and a
    // rejection is handled here because no caller sees this promise.
    desktop.show({ title, body, onClick: () => openPage(route) }).then(
      isShown => (isShown
        ? info('[notifications] Native notification displayed.')
        : logError('[notifications] Native notification failed:', 'the system has not shown it')),
      error => logError('[notifications] Native notification failed:', error),
    );
    return true;
  }

  function openPage(route?: string | null): void {
    // Looked up at the time of the click, which can come long after the message, when the window
    // is closed or another one.
    const window = getWindow();
    if (!window || window.isDestroyed()) return;
    // The route below is sent without waiting for this. An error from a window that was destroyed
    // meanwhile is expected and not logged.
    bringToFront(window).catch(error => {
      if (!window.isDestroyed()) logError('[notifications] Could not show the window:', error);
    });
    if (route) window.send('notifications:navigate', route);
  }

  function tellPage(): void {
    const window = getWindow();
    if (window && !window.isDestroyed()) window.send('notifications:changed');
  }

  return {
    getSettings: store.getSettings, saveSettings, list, markRead, clear, test, reportAgencyProblem,
    // No rule is applied yet.
    async evaluateAfterScrape(_agencyId: AgencyId, _options: { baselineOnly: boolean }): Promise<void> {},
    async evaluateAfterRankTrackingRun(_trackerId: string): Promise<void> {},
  };
}

async function bringToFront(window: AppWindow): Promise<void> {
  // Each step waits for the one before it, so that the focus goes to a window that is already
  // restored and shown.
  if (window.isMinimized()) await window.restore();
  await window.show();
  await window.focus();
}
