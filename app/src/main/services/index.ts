/*
 * Creates the application's long-lived services and hands them out as one object, from which the
 * Services type is derived. Several of them get two ways to the data: the connection itself and
 * the matching part of what the reading thread offers. Two links run between services: a finished
 * rank tracking run makes the notifications evaluate it, and the widget draws its data from the
 * dashboard. Creation reads fields of what was made earlier, so moving a line up can fail at once.
 */
import type { Database } from 'better-sqlite3';

import { getPrimaryDisplay, notificationsSupported, showNotification } from '../../platform/index.ts';
import type { WidgetTexts } from '../../shared/application.ts';
import { getAgencies } from '../agencies/agencies.ts';
import { getRuntimeState } from '../agencies/agencyState.ts';
import { createCollectionProjectsRepository } from '../collections/index.ts';
import { push } from '../common/channel.ts';
import { getLanguage, t } from '../common/translations.ts';
import { createReadingThread } from '../figures/thread/client.ts';
import { createGoalsRepository } from '../goals/index.ts';
import { createKeywordThemesService } from '../keywordThemes/index.ts';
import { createNotificationService } from '../notifications/index.ts';
import { createRankTrackingService } from '../rankTracking/index.ts';
import { createSearchScan } from '../rankTracking/searchScan.ts';
import { createRankTrackingRepository } from '../rankTracking/store.ts';
import { createSupportDiagnostics } from '../support/diagnostics.ts';
import { createThumbnailCache } from '../thumbnailCache/index.ts';
import { createDesktopWidget } from '../windows/desktopWidget.ts';
import { createWidgetWindow, getMainWindow } from '../windows/index.ts';
import { createDashboardService } from './dashboard.ts';

/**
 * getWidgetTexts adds `widget.` for the lookup only, so a text that the widget needs has to be
 * listed here by its bare key.
 */
const widgetTextKeys = [
  'todayEarnings', 'weekEarnings', 'monthEarnings', 'today', 'week', 'month', 'downloadsCount', 'downloadsOne',
  'agency', 'earnings', 'downloads', 'updatedJustNow', 'updatedAgo', 'allAgencies', 'previousPeriod', 'nextPeriod',
  'summaryLabel',
];

export type Services = ReturnType<typeof createServices>;

/**
 * Makes every service once, over the one connection. The order matters: later ones use earlier ones and the tables
 * that these create.
 */
export function createServices(db: Database) {
  const supportDiagnostics = createSupportDiagnostics();
  const thumbnailCache = createThumbnailCache(db);
  // Gets the file's path instead of `db`, because a better-sqlite3 connection belongs to the
  // thread that opened it.
  const readingThread = createReadingThread(db.name);
  const { reading } = readingThread;
  const rankTracking = createRankTrackingService(
    createRankTrackingRepository(db), createSearchScan(reading.ownRecords));
  const dashboard = createDashboardService({ repository: reading.dashboard, getAgencies, getRuntimeState });
  const desktopWidget = createDesktopWidget({
    createWindow: createWidgetWindow,
    // Asked anew at each call, as the primary display can change while the application runs.
    getWorkArea: async () => (await getPrimaryDisplay()).workArea,
    getData: () => dashboard.getDashboardData(),
    getTranslations: getWidgetTexts,
    onShown: keepMainWindowInFront,
    onVisibilityChanged: settings => push(getMainWindow(), 'desktop-widget:visibility-changed', settings),
  });
  // Its listCollections is passed on below without the object, so it must not depend on `this`.
  const collections = createCollectionProjectsRepository(db, reading.collections);
  const goals = createGoalsRepository(db, reading.goals);
  const keywordThemes = createKeywordThemesService(db, reading.keywordThemes);
  const notifications = createNotificationService({
    db,
    getWindow: getMainWindow,
    reading: reading.notifications,
    listCollections: collections.listCollections,
    desktop: { isSupported: notificationsSupported, show: showNotification },
  });
  // Joined by a handler, as `notifications` does not exist yet when the tracking service is made.
  rankTracking.setTrackerRunCompleteHandler(trackerId => notifications.evaluateAfterRankTrackingRun(trackerId));

  return {
    db, supportDiagnostics, thumbnailCache, rankTracking, reading, readingThread, dashboard, desktopWidget, collections,
    goals, keywordThemes, notifications,
  };
}

function getWidgetTexts(): WidgetTexts {
  // Language and strings are read per call, so asking again after a change of language gives the
  // new texts.
  return {
    language: getLanguage(),
    strings: Object.fromEntries(widgetTextKeys.map(key => [key, t(`widget.${key}`)])),
  };
}

function keepMainWindowInFront(): void {
  setImmediate(() => {
    const window = getMainWindow();
    // With no window the condition is undefined and nothing happens; the empty catch keeps a
    // failed focus from becoming an unhandled rejection.
    if (window?.isVisible() && !window.isMinimized()) window.focus().catch(() => {});
  });
}
