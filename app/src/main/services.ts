/*
 * Wires the main process together: createServices builds the repositories, the services and the
 * desktop widget around one database connection and returns them as a single object. Figures are
 * read through the reading thread, whose parts are handed to the services that need them. The
 * widget gets functions instead of values, so data, texts and the main window are looked up when
 * they are asked for. `onDamage` is given to the reading thread and also stands behind
 * reportDamage, so both report a damaged file to the same place.
 */
import type { Database } from 'better-sqlite3';

import { getPrimaryDisplay, notificationsSupported, showNotification } from '../platform/index.ts';
import type { WidgetTexts } from '../shared/application.ts';
import { getAgencies } from './agencies.ts';
import { getRuntimeState } from './agencyState.ts';
import { createCollectionProjectsRepository } from './collectionProjectsRepository.ts';
import { createDashboardService } from './dashboardService.ts';
import { DatabaseOpenError } from './database/assetDb/connection.ts';
import { createDesktopWidget } from './desktopWidget.ts';
import { createGoalsRepository } from './goalsRepository.ts';
import { push } from './ipc/channel.ts';
import { createKeywordThemesService } from './keywordThemesService.ts';
import { createNotificationService } from './notificationService.ts';
import { createSearchScan } from './rankTracking/searchScan.ts';
import { createRankTrackingRepository } from './rankTrackingRepository.ts';
import { createRankTrackingService } from './rankTrackingService.ts';
import { createReadingThread } from './reading/client.ts';
import { createSupportDiagnostics } from './support/diagnostics.ts';
import { createThumbnailCache } from './thumbnailCache/index.ts';
import { getLanguage, t } from './translations.ts';
import { createWidgetWindow, getMainWindow } from './windows.ts';

/**
 * Each name is looked up as a translation under `widget.`, so 'today' gives t('widget.today'), but
 * it reaches the widget without that prefix.
 */
const widgetTextKeys = [
  'todayEarnings', 'weekEarnings', 'monthEarnings', 'today', 'week', 'month', 'downloadsCount', 'downloadsOne',
  'agency', 'earnings', 'downloads', 'updatedJustNow', 'allAgencies', 'previousPeriod', 'nextPeriod', 'summaryLabel',
];

export type Services = ReturnType<typeof createServices>;

/**
 * Makes every service once, over the one connection. The order matters: later ones use earlier ones and the tables
 * that these create. A service whose feature is still to come stands here as the least that answers.
 */
export function createServices(db: Database, onDamage: (error: Error) => void) {
  const supportDiagnostics = createSupportDiagnostics();
  const thumbnailCache = createThumbnailCache(db);
  // Takes the path of the file, as a better-sqlite3 connection can't be shared with another
  // thread.
  const readingThread = createReadingThread(db.name, { onDamage });
  const { reading } = readingThread;
  const rankTracking = createRankTrackingService(
    createRankTrackingRepository(db), createSearchScan(reading.ownRecords));
  const dashboard = createDashboardService({ repository: reading.dashboard, getAgencies, getRuntimeState });
  const desktopWidget = createDesktopWidget({
    createWindow: createWidgetWindow,
    getWorkArea: async () => (await getPrimaryDisplay()).workArea,
    getData: () => dashboard.getDashboardData(),
    getTranslations: getWidgetTexts,
    onShown: keepMainWindowInFront,
    onVisibilityChanged: settings => push(getMainWindow(), 'desktop-widget:visibility-changed', settings),
  });
  // Has to exist before the notifications, which take listCollections off it at once.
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
  // Rank tracking is made before the notifications, so the link to them can only be set here.
  rankTracking.setTrackerRunCompleteHandler(trackerId => notifications.evaluateAfterRankTrackingRun(trackerId));

  return {
    db, supportDiagnostics, thumbnailCache, rankTracking, reading, readingThread, dashboard, desktopWidget, collections,
    goals, keywordThemes, notifications,
    /** For what meets a damaged place in the file outside the reading thread. */
    reportDamage: (error: unknown) => onDamage(new DatabaseOpenError(db.name, error, 'read')),
  };
}

function getWidgetTexts(): WidgetTexts {
  return {
    language: getLanguage(),
    strings: Object.fromEntries(widgetTextKeys.map(key => [key, t(`widget.${key}`)])),
  };
}

function keepMainWindowInFront(): void {
  // Lets the current event finish first. The window is looked up only then, as it may have been
  // closed meanwhile.
  setImmediate(() => {
    const window = getMainWindow();
    // A hidden or minimized window is left as it is. Nobody waits for the focus, so a failure has
    // to be caught here.
    if (window?.isVisible() && !window.isMinimized()) window.focus().catch(() => {});
  });
}
