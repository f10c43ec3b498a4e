/*
 * Starts the renderer: the imports let the pages register their listeners, then initialise runs
 * once the document is parsed. It loads the page fragments, reads the application state,
 * translates, binds the controls and finally announces the pages, each step building on the one
 * before. An error at any step ends the start with a message and still releases the start-up gate.
 */
import { installControls } from './controls/install.ts';
import './globals.ts';
import './notifications/index.ts';
import './pages/agencies/index.ts';
import './pages/collections/index.ts';
import './pages/dashboard/index.ts';
import './pages/goals/index.ts';
import './pages/help-support/index.ts';
import './pages/hot-sales/index.ts';
import './pages/keywords/index.ts';
import './pages/portfolio-trends/index.ts';
import './pages/portfolio/index.ts';
import './pages/rank-tracking/index.ts';
import './pages/sales-stats/index.ts';
import './pages/sales/index.ts';
import { initializeDesktopWidget } from './pages/settings/desktopWidget.ts';
import { bindPreferences } from './pages/settings/index.ts';
import './pages/upload-stats/index.ts';
import { initializeAgencyDropdownVisibility } from './shell/agencyFilters.ts';
import { appPageLoadTimer } from './shell/appPageLoadTimer.ts';
import { announce } from './shell/events.ts';
import { loadAllPages } from './shell/fragments.ts';
import { explainFullScreen } from './shell/fullScreen.ts';
import { watchLocalDay } from './shell/localDay.ts';
import { STARTUP_DATA_PAGES, rendererStartedAt } from './shell/pageLoadTimer.ts';
import { activePage, appRouter } from './shell/router.ts';
import { initialiseSidebar } from './shell/sidebar.ts';
import { appState, loadApplicationState } from './shell/state.ts';
import { showMessage } from './shell/toasts.ts';
import { getTranslationValue, translateInterface } from './shell/translations.ts';
import { tellTrouble } from './shell/trouble.ts';

// The pages' scripts only register listeners when they load.
document.addEventListener('DOMContentLoaded', () => void initialise());

/** Starts the shell, then every page. The pages' first reads are on their way before the welcome window may close. */
async function initialise(): Promise<void> {
  try {
    await loadAllPages();
    appPageLoadTimer.displaySummary();
    initializeDesktopWidget();
    // Must come before the translation, since the language and its texts arrive with the state.
    await loadApplicationState();
    translateInterface();
    bindControls();
    // Runs again so that texts which binding the controls has put in the page are translated too.
    translateInterface();
    startPages();
    const readyAfter = performance.now() - rendererStartedAt;
    console.debug(`[page-load] Application shell ready in ${readyAfter.toFixed(1)} ms; startup page data preload started.`);
  } catch (error) {
    // The start-up gate must not wait for reads that will never come.
    window.api?.finishStartupPreload?.();
    console.error('Application initialisation failed:', error);
    // The start may have failed before any translations were there; then the lookup gives no
    // string and the English sentence is used.
    const text = getTranslationValue('message.initialisationFailed');
    showMessage(typeof text === 'string' ? text : 'The application interface could not be initialised.', 'error');
  }
}

/**
 * Needs the fragments and the state to be loaded. The bridge is used without a check here, so a
 * missing one throws and ends up in the error path of initialise.
 */
function bindControls(): void {
  bindPreferences();
  initialiseSidebar();
  explainFullScreen();
  installControls();
  initializeAgencyDropdownVisibility();
  watchLocalDay();
  window.api.onTrouble(tellTrouble);
}

/**
 * The router shows its page first, so that activePage has an answer for app:ready. The gate is
 * told last, after the listeners have had their events and could send their first reads.
 */
function startPages(): void {
  appRouter.initialize();
  announce('app:ready', { language: appState.currentLanguage, activePage: activePage() });
  for (const page of STARTUP_DATA_PAGES) announce('app:page-changed', { page });
  window.api.finishStartupPreload?.();
}
