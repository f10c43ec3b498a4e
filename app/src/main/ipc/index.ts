import type { Services } from '../services/index.ts';
import { registerAgencyHandlers } from './agencies.ts';
import { registerApplicationHandlers } from './application.ts';
import { registerCollectionHandlers } from './collections.ts';
import { registerDesktopWidgetHandlers } from './desktopWidget.ts';
import { registerFigureHandlers } from './figures.ts';
import { registerGoalHandlers } from './goals.ts';
import { registerNotificationHandlers } from './notifications.ts';
import { registerRankTrackingHandlers } from './rankTracking.ts';
import { registerSupportHandlers } from './support.ts';

/** Attaches the handlers of every channel family. Call once. */
export function registerIpcHandlers(services: Services): void {
  registerApplicationHandlers(services);
  registerSupportHandlers(services);
  registerAgencyHandlers(services);
  registerDesktopWidgetHandlers(services);
  registerFigureHandlers(services);
  registerGoalHandlers(services);
  registerCollectionHandlers(services);
  registerRankTrackingHandlers(services);
  registerNotificationHandlers(services);
}
