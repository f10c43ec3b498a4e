import { chartSmoothing } from './charts/smoothing.ts';
import { appSettings } from './pages/settings/desktopWidget.ts';
import { appActions } from './shell/agencyActions.ts';
import { agencyDatabase } from './shell/agencyDatabase.ts';
import { agencyRefresh } from './shell/agencyRefresh.ts';
import { agencyTimestamp } from './shell/agencyTimestamp.ts';
import { appPageLoadTimer } from './shell/appPageLoadTimer.ts';
import { appRouter } from './shell/router.ts';
import { toastModel } from './shell/toastModel.ts';
import { showMessage } from './shell/toasts.ts';
import { t } from './shell/translations.ts';

declare global {
  /** What the main window offers to scripts that aren't the program's own, beside `api`. */
  interface Window {
    appRouter: typeof appRouter;
    appSettings: typeof appSettings;
    chartSmoothing: typeof chartSmoothing;
    agencyTimestamp: typeof agencyTimestamp;
    agencyDatabase: typeof agencyDatabase;
    toastModel: typeof toastModel;
    appPageLoadTimer: typeof appPageLoadTimer;
    appTranslate: typeof t;
    t: typeof t;
    showMessage: typeof showMessage;
    appActions: typeof appActions;
    agencyRefresh: typeof agencyRefresh;
  }
}

Object.assign(window, {
  appRouter,
  appSettings,
  chartSmoothing,
  agencyTimestamp,
  agencyDatabase,
  toastModel,
  appPageLoadTimer,
  appTranslate: t,
  t,
  showMessage,
  appActions,
  agencyRefresh,
});
