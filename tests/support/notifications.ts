/*
 * Builds a notification service over a test's database, with its figures read directly in the
 * calling thread. The figures, the collections and the service share one clock. The given options
 * are spread last, so whatever they name replaces the default here.
 */
import type { Database } from 'better-sqlite3';

import { createNotificationFiguresRepository } from '../../app/src/main/figures/notifications/index.ts';
import { createPortfolioHealthRepository } from '../../app/src/main/figures/portfolioTrends/index.ts';
import { createNotificationService, type NotificationServiceOptions } from '../../app/src/main/notifications/index.ts';
import { createCollections } from './collections.ts';

/** The service without a reading thread, a window and a desktop, but for those that are given. */
export function createNotifications(
  db: Database, now = Date.now, options: Partial<NotificationServiceOptions> = {},
) {
  const figures = createNotificationFiguresRepository(db, createPortfolioHealthRepository(db, now), now);
  return createNotificationService({
    db,
    getWindow: () => null,
    reading: {
      // The async wrapper turns a failure of the direct read into a rejected promise.
      getFigures: async query => figures.getFigures(query),
      getVisibility: async trackerId => figures.getVisibility(trackerId),
    },
    listCollections: createCollections(db, now).listCollections,
    desktop: { isSupported: () => false, show: async () => false },
    ...options,
  }, now);
}
