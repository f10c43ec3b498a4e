/*
 * Types what the main window shares and the events it hears; it has no effect at run time. Nearly
 * all properties take their type by `typeof` from the module that owns the value, so a change
 * there carries over to `window` by itself.
 */
import type { chartSmoothing } from './charts/smoothing.ts';
import type { appActions } from './shell/agencyActions.ts';
import type { agencyDatabase } from './shell/agencyDatabase.ts';
import type { agencyRefresh } from './shell/agencyRefresh.ts';
import type { agencyTimestamp } from './shell/agencyTimestamp.ts';
import type { appSettings } from './shell/appSettings.ts';
import type { AppEvents } from './shell/events.ts';
import type { PageLoadTimer } from './shell/pageLoadTimer.ts';
import type { appRouter } from './shell/router.ts';
import type { toastModel } from './shell/toastModel.ts';
import type { showMessage } from './shell/toasts.ts';
import type { t } from './shell/translations.ts';

/**
 * An entry of AppEvents becomes a CustomEvent that has the entry's type as its `detail`.
 */
type EventsByName = { [Name in keyof AppEvents]: CustomEvent<AppEvents[Name]> };

declare global {
  /** What the main window offers to scripts that aren't the program's own, beside `api`. */
  interface Window {
    appRouter: typeof appRouter;
    appSettings: typeof appSettings;
    chartSmoothing: typeof chartSmoothing;
    agencyTimestamp: typeof agencyTimestamp;
    agencyDatabase: typeof agencyDatabase;
    toastModel: typeof toastModel;
    appPageLoadTimer: PageLoadTimer;
    appTranslate: typeof t;
    t: typeof t;
    showMessage: typeof showMessage;
    appActions: typeof appActions;
    agencyRefresh: typeof agencyRefresh;
  }

  // Merged into the browser's own map, so `window.addEventListener` knows these names and types
  // the listener's event.
  interface WindowEventMap extends EventsByName {}
}
