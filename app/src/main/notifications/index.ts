import type { Database } from 'better-sqlite3';

import { error as logError, info } from '../../platform/logger.ts';
import type { AppWindow, NotificationOptions } from '../../platform/types.ts';
import { AGENCY_NAMES, type AgencyId } from '../../shared/agencies.ts';
import { formatUtcDate } from '../../shared/calendar.ts';
import type { CollectionProject } from '../../shared/collections.ts';
import type { NotificationList, NotificationSettings, NotificationTest } from '../../shared/notifications.ts';
import { numberValue } from '../common/numbers.ts';
import { t } from '../common/translations.ts';
import { inTransaction } from '../database/assetDb/transaction.ts';
import type { Reading } from '../figures/thread/models.ts';
import { evaluateBestSeller } from './bestSellerRule.ts';
import { formatNumber } from './formatNumber.ts';
import { evaluateSearch } from './keywordRule.ts';
import { findRestarted, getTargetKey, startTargets } from './milestones.ts';
import { evaluateRefresh } from './refreshRules.ts';
import type { EvaluationTools } from './rules.ts';
import { mergeSettings } from './settings.ts';
import { createNotificationStore, type NewNotification } from './store.ts';

export interface NotificationServiceOptions {
  db: Database;
  getWindow: () => AppWindow | null;
  reading: Reading['notifications'];
  listCollections: () => Promise<CollectionProject[]>;
  /** The notifications of the operating system. */
  desktop: { isSupported: () => boolean; show: (options: NotificationOptions) => Promise<boolean> };
}

/** Why an update failed that nobody has watched. */
export interface UpdateProblem {
  /** The sentence that the update ended with. */
  message: string;
  needsLogin?: boolean;
}

/** More notifications at once, as after a holiday, would cover the screen for minutes: one message stands for them all. */
const MOST_ON_DESKTOP = 5;
/** After so many failed unattended updates in a row the user hears of the agency. */
const FAILURES_TOLD = 2;

type DesktopMessage = Pick<NewNotification, 'title' | 'body' | 'route'>;

type Created = false | { created: true; nativeAttempted: boolean };

/** Keeps what is worth a message, and shows it on the desktop when the user wants that. */
export function createNotificationService(
  { db, getWindow, reading, listCollections, desktop }: NotificationServiceOptions, now = Date.now,
) {
  const store = createNotificationStore(db, now);
  const tools: EvaluationTools = { store, reading, now, apply };
  let lastTurn: Promise<unknown> = Promise.resolve();

  function saveSettings(input: Record<string, unknown>): NotificationSettings {
    const before = store.getSettings();
    const settings = mergeSettings(input);
    const restarted = findRestarted(before, settings);
    inTransaction(db, () => {
      store.saveSettings(settings);
      // Should `startTargets` below fail, the next refresh finds no target and sets one.
      for (const rule of restarted) store.setState(getTargetKey(rule), null);
    });
    if (restarted.length > 0) {
      inTurn(() => startTargets(tools, restarted)).catch(error => (
        logError('[notifications] Could not start the new milestones:', error)));
    }
    return settings;
  }

  function list({ limit }: { limit?: unknown } = {}): NotificationList {
    return store.list(limit);
  }

  /** One notification, or all of them without an id. */
  function markRead(id?: string | null): NotificationList {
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

  /**
   * Once a day for each agency and step: the next refresh often meets the same problem. The refresh's own message is shown
   * when something is missing in the sales, or only the balance; for other steps there is a general text.
   */
  function reportAgencyProblem(agencyId: AgencyId, failedStep?: string, message?: string): Created {
    const step = failedStep?.trim() || 'read';
    const agency = AGENCY_NAMES[agencyId];
    const ownTitle = message !== undefined && { earnings: 'salesProblemTitle', balance: 'balanceProblemTitle' }[step];
    return create({
      type: 'agency-problem',
      eventKey: `agency-problem:${agencyId}:${step}:${formatUtcDate(new Date(now()))}`,
      title: t(`notificationMessages.${ownTitle || 'agencyProblemTitle'}`, { agency }),
      body: ownTitle ? message : t('notificationMessages.agencyProblemBody', { agency }),
      route: 'help-support',
      data: { agencyId, step },
    });
  }

  /**
   * Tells of an agency whose unattended updates fail, or it could do so for weeks unnoticed: of a missing login at once, of
   * other trouble, which may pass, when the next update fails too. An update that succeeds marks the notification as read,
   * and only after it there can be another one.
   */
  function noteUpdate(agencyId: AgencyId, problem?: UpdateProblem): void {
    const key = `failed_updates:${agencyId}`;
    const event = `agency-problem:${agencyId}:update:`;
    const before = numberValue(store.getState(key));
    const failures = problem ? Math.max(before + 1, problem.needsLogin ? FAILURES_TOLD : 0) : 0;
    if (failures !== before) store.setState(key, failures);
    if (!problem && before >= FAILURES_TOLD) {
      store.markEventsRead(event);
      tellPage();
    }
    if (!problem || before >= FAILURES_TOLD || failures < FAILURES_TOLD) return;
    create({
      type: 'agency-problem',
      eventKey: `${event}${now()}`,
      title: t('notificationMessages.updateProblemTitle', { agency: AGENCY_NAMES[agencyId] }),
      body: problem.message,
      route: 'agencies',
      data: { agencyId, step: 'update' },
    });
  }

  function create(notification: NewNotification): Created {
    if (!store.add(notification)) return false;
    return { created: true, nativeAttempted: announce([notification]) };
  }

  function apply(rules: Parameters<EvaluationTools['apply']>[0]): void {
    const created: NewNotification[] = [];
    inTransaction(db, () => rules(notification => {
      const isNew = store.add(notification);
      if (isNew) created.push(notification);
      return isNew;
    }));
    if (created.length > 0) announce(created);
  }

  /** Tells the page and, if the user wants that, the desktop. Returns whether the desktop is to show the notifications. */
  function announce(created: readonly NewNotification[]): boolean {
    const nativeAttempted = store.getSettings().nativeEnabled && desktop.isSupported();
    if (nativeAttempted) (created.length > MOST_ON_DESKTOP ? [countTogether(created)] : created).forEach(showOnDesktop);
    tellPage();
    return nativeAttempted;
  }

  function showOnDesktop({ title, body, route }: DesktopMessage): void {
    desktop.show({ title, body, onClick: () => openPage(route) }).then(
      isShown => (isShown
        ? info('[notifications] Native notification displayed.')
        : logError('[notifications] Native notification failed:', 'the system has not shown it')),
      error => logError('[notifications] Native notification failed:', error),
    );
  }

  function openPage(route?: string | null): void {
    const window = getWindow();
    if (!window || window.isDestroyed()) return;
    bringToFront(window).catch(error => {
      if (!window.isDestroyed()) logError('[notifications] Could not show the window:', error);
    });
    if (route) window.send('notifications:navigate', route);
  }

  function tellPage(): void {
    const window = getWindow();
    if (window && !window.isDestroyed()) window.send('notifications:changed');
  }

  /** Tells what the refresh has brought; one that ends an agency's first import only sets what later ones go by. */
  function evaluateAfterScrape(
    agencyId: AgencyId,
    { baselineOnly = false, areRatesMissing = false, hasNext = false, left = [] as readonly AgencyId[] } = {},
  ): Promise<NotificationList | { created: 0; baselineEstablished: true }> {
    return inTurn(async () => {
      await evaluateRefresh(tools, { agencyId, baselineOnly, areRatesMissing, hasNext, left, listCollections });
      if (!baselineOnly) return store.list();
      info(`[notifications] Initial ${agencyId} import stored as the notification baseline; alerts suppressed.`);
      return { created: 0, baselineEstablished: true };
    });
  }

  function evaluateAfterRankTrackingRun(trackerId: string): Promise<NotificationList> {
    return inTurn(async () => {
      await evaluateSearch(tools, trackerId);
      return store.list();
    });
  }

  /** What one evaluation remembers is what the next one compares with: they never overlap. */
  function inTurn<Result>(work: () => Promise<Result>): Promise<Result> {
    const turn = lastTurn.then(work);
    lastTurn = turn.catch(() => {});
    return turn;
  }

  return {
    getSettings: store.getSettings, saveSettings, list, markRead, clear, test, reportAgencyProblem, noteUpdate,
    evaluateAfterScrape, evaluateAfterRankTrackingRun,
    /** For an update whose last agency has failed. Otherwise that agency's evaluation looks for the best seller. */
    evaluateBestSeller: () => inTurn(() => evaluateBestSeller(tools)),
  };
}

function countTogether(created: readonly NewNotification[]): DesktopMessage {
  return {
    title: t('notificationMessages.severalTitle', { count: formatNumber(created.length) }),
    body: t('notificationMessages.severalBody'),
  };
}

async function bringToFront(window: AppWindow): Promise<void> {
  if (window.isMinimized()) await window.restore();
  await window.show();
  await window.focus();
}
