import { chartSmoothing } from '../charts/smoothing.ts';
import { appActions } from './agencyActions.ts';
import { agencyDatabase } from './agencyDatabase.ts';
import { agencyRefresh } from './agencyRefresh.ts';
import { agencyTimestamp } from './agencyTimestamp.ts';
import { appSettings } from './appSettings.ts';
import { createPageLoadTimer } from './pageLoadTimer.ts';
import { appRouter } from './router.ts';
import { toastModel } from './toastModel.ts';
import { showMessage } from './toasts.ts';
import { t } from './translations.ts';

const appPageLoadTimer = createPageLoadTimer();
for (const event of ['app:data-invalidated', 'app:day-changed'] as const) {
  window.addEventListener(event, () => appPageLoadTimer.invalidateData());
}

// Pages reach the shell through these alone and import nothing that runs in it; the agencies page is a part of it. The
// types are in globals.d.ts.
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
