/*
 * Hands the same services object to the registration function of each channel family, so that the
 * caller has one function to call and needs to know none of the families.
 */
import { registerAgencyHandlers } from './ipc/agencies.ts';
import { registerAnalyticsHandlers } from './ipc/analytics.ts';
import { registerApplicationHandlers } from './ipc/application.ts';
import { registerCollectionHandlers } from './ipc/collections.ts';
import { registerDesktopWidgetHandlers } from './ipc/desktopWidget.ts';
import { registerGoalHandlers } from './ipc/goals.ts';
import { registerNotificationHandlers } from './ipc/notifications.ts';
import { registerRankTrackingHandlers } from './ipc/rankTracking.ts';
import { registerSupportHandlers } from './ipc/support.ts';
import type { Services } from './services.ts';

/** Attaches the handlers of every channel family. Call once. */
export function registerIpcHandlers(services: Services): void {
  // The calls run one after another, so an error thrown by one leaves the families below it
  // without handlers. A further family needs its own call here besides the import.
  registerApplicationHandlers(services);
  registerSupportHandlers(services);
  registerAgencyHandlers(services);
  registerDesktopWidgetHandlers(services);
  registerAnalyticsHandlers(services);
  registerGoalHandlers(services);
  registerCollectionHandlers(services);
  registerRankTrackingHandlers(services);
  registerNotificationHandlers(services);
}
