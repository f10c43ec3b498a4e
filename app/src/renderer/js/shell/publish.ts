import { chartSmoothing } from '../charts/smoothing.ts';
import { appActions } from './agencyActions.ts';
import { agencyDatabase } from './agencyDatabase.ts';
import { agencyRefresh } from './agencyRefresh.ts';
import { agencyTimestamp } from './agencyTimestamp.ts';
import { appPageLoadTimer } from './appPageLoadTimer.ts';
import { appSettings } from './appSettings.ts';
import { appRouter } from './router.ts';
import { toastModel } from './toastModel.ts';
import { showMessage } from './toasts.ts';
import { t } from './translations.ts';

// For scripts that aren't the program's own; those import what they need.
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
