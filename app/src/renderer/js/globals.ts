import { getLastUpdate, hasAgencyDatabase } from '../../shared/agencyDatabase.ts';
import { chartSmoothing } from './charts/smoothing.ts';
import { askToConfirm } from './controls/dialogs.ts';
import { initializeDesktopWidget } from './pages/settings/desktopWidget.ts';
import { appActions } from './shell/agencyActions.ts';
import { agencyRefresh } from './shell/agencyRefresh.ts';
import { agencyTimestamp } from './shell/agencyTimestamp.ts';
import { appPageLoadTimer } from './shell/appPageLoadTimer.ts';
import { appRouter } from './shell/router.ts';
import { toastModel } from './shell/toastModel.ts';
import { showMessage } from './shell/toasts.ts';
import { t } from './shell/translations.ts';

/** What the main window offers to scripts that aren't its own, beside `api`. */
const globals = {
  appRouter,
  appSettings: { initializeDesktopWidget },
  chartSmoothing,
  agencyTimestamp,
  agencyDatabase: Object.freeze({ lastUpdateOf: getLastUpdate, hasDatabase: hasAgencyDatabase }),
  toastModel,
  appPageLoadTimer,
  /** The program asks with it before an export replaces a file. */
  askToConfirm,
  appTranslate: t,
  t,
  showMessage,
  appActions,
  agencyRefresh,
};

type Globals = typeof globals;

declare global {
  interface Window extends Globals {}
}

Object.assign(window, globals);
