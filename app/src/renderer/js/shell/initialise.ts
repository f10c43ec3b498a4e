/*
 * Brings the renderer from an empty shell to working pages in a fixed sequence: fragments,
 * application state, translated texts, controls, then the router and the first data reads. Later
 * steps lean on earlier ones, since controls are looked up in the page and the language selector
 * takes its value from appState. A failed step skips the rest and ends in an error toast.
 */
import { installControls } from '../controls/install.ts';
import { initializeAgencyDropdownVisibility } from './agencyFilters.ts';
import { appPageLoadTimer } from './appPageLoadTimer.ts';
import { appSettings } from './appSettings.ts';
import { loadAllPages } from './components.ts';
import { announce } from './events.ts';
import { watchLocalDay } from './localDay.ts';
import { STARTUP_DATA_PAGES, rendererStartedAt } from './pageLoadTimer.ts';
import { bindLanguageSwitcher, bindUpdateCheck, explainFullScreen, initialiseSidebar, initialiseTheme } from './preferences.ts';
import { activePage, appRouter } from './router.ts';
import { appState, loadApplicationState } from './state.ts';
import { showMessage } from './toasts.ts';
import { getTranslationValue, translateInterface } from './translations.ts';

/** Starts the shell, then every page. The pages' first reads are on their way before the welcome window may close. */
export async function initialise(): Promise<void> {
  try {
    await loadAllPages();
    appPageLoadTimer.displaySummary();
    appSettings.initializeDesktopWidget();
    await loadApplicationState();
    translateInterface();
    bindControls();
    translateInterface();
    startPages();
    // Counted from the moment pageLoadTimer.ts was evaluated.
    const readyAfter = performance.now() - rendererStartedAt;
    console.debug(`[page-load] Application shell ready in ${readyAfter.toFixed(1)} ms; startup page data preload started.`);
  } catch (error) {
    // The start-up gate must not wait for reads that will never come.
    window.api?.finishStartupPreload?.();
    console.error('Application initialisation failed:', error);
    // The failure may have come before the translations did, so an English sentence stands ready.
    const text = getTranslationValue('message.initialisationFailed');
    showMessage(typeof text === 'string' ? text : 'The application interface could not be initialised.', 'error');
  }
}

function bindControls(): void {
  bindUpdateCheck();
  initialiseTheme();
  initialiseSidebar();
  bindLanguageSwitcher();
  explainFullScreen();
  installControls();
  initializeAgencyDropdownVisibility();
  watchLocalDay();
}

/**
 * The router goes first: it shows the page in the address and announces it. The loop announces the
 * data pages without showing them, so with #goals in the address, goals is announced twice.
 */
function startPages(): void {
  appRouter.initialize();
  announce('app:ready', { language: appState.currentLanguage, activePage: activePage() });
  for (const page of STARTUP_DATA_PAGES) announce('app:page-changed', { page });
  window.api.finishStartupPreload?.();
}
