/*
 * Ties the user's preferences and a few notices to their controls, to window.api and to
 * localStorage. Theme and sidebar work alike: the initialise function applies the stored value
 * without saving it, and later clicks go through the same apply function, which then saves. A
 * language change goes to window.api first, and its answer updates appState, the stored value and
 * the visible texts. The language selector starts from appState, so the application state must be
 * loaded before it is bound.
 */
import type { Language, UpdateCheckResult } from '../../../shared/application.ts';
import { markPressed, setDisabled } from '../elements.ts';
import {
  DEFAULT_THEME, SIDEBAR_STORAGE_KEY, THEME_STORAGE_KEY, findShell, isThemeName, showSidebarState, showTheme,
} from './appearance.ts';
import { getElement } from './components.ts';
import { appState } from './state.ts';
import type { ToastType } from './toastModel.ts';
import { showMessage } from './toasts.ts';
import { t, translateInterface } from './translations.ts';

/** The welcome window reads it too, before anything else can tell it the language. */
const LANGUAGE_STORAGE_KEY = 'pallorin.language';
const FULL_SCREEN_STORAGE_KEY = 'pallorin.fullScreenExplained';

/** What a manual update check says; for a found version the update window opens instead. */
const UPDATE_CHECK_MESSAGES: Partial<Record<UpdateCheckResult, [key: string, type: ToastType]>> = {
  current: ['updates.upToDate', 'success'],
  unavailable: ['updates.checkFailed', 'error'],
  disabled: ['updates.disabled', 'info'],
  busy: ['updates.busy', 'info'],
};

/**
 * Passes false so that starting up writes nothing: a user who never picks a theme has none stored
 * and follows DEFAULT_THEME.
 */
export function initialiseTheme(): void {
  applyTheme(readLocalSetting(THEME_STORAGE_KEY, DEFAULT_THEME), false);
  for (const button of findThemeButtons()) button.addEventListener('click', () => applyTheme(button.dataset.themeValue!));
}

export function applyTheme(requested: string, save = true): void {
  // The name may come from storage or a button's attribute; an unknown one becomes the default,
  // and that is also what gets saved.
  const theme = isThemeName(requested) ? requested : DEFAULT_THEME;
  showTheme(theme);
  window.api.setDesktopWidgetTheme?.(theme);
  for (const button of findThemeButtons()) markPressed(button, button.dataset.themeValue === theme);
  if (save) saveLocalSetting(THEME_STORAGE_KEY, theme);
}

export function initialiseSidebar(): void {
  const shell = findShell();
  if (!shell) return;
  applySidebarState(readLocalSetting(SIDEBAR_STORAGE_KEY, 'false') === 'true', false);
  getElement('sidebar-toggle')?.addEventListener('click', () => {
    // The class on the shell is the current state, so no separate variable can drift away from it.
    applySidebarState(!shell.classList.contains('sidebar-collapsed'));
  });
}

export function applySidebarState(collapsed: boolean, save = true): void {
  const shell = findShell();
  if (!shell) return;
  showSidebarState(shell, collapsed);
  // The attribute says the opposite of the stored value: a collapsed sidebar has aria-expanded
  // false and is saved as true.
  getElement('sidebar-toggle')?.setAttribute('aria-expanded', String(!collapsed));
  if (save) saveLocalSetting(SIDEBAR_STORAGE_KEY, String(collapsed));
}

export function bindLanguageSwitcher(): void {
  const selector = getElement<HTMLSelectElement>('language-select');
  if (!selector) {
    console.warn('[settings] The language selector is missing.');
    return;
  }
  selector.value = appState.currentLanguage;
  selector.addEventListener('change', () => void changeLanguage(selector.value as Language));
}

export async function changeLanguage(code: Language): Promise<void> {
  try {
    // The language in the answer counts, not the requested code. If the call fails, appState and
    // the stored language stay as they were.
    const { language, translations } = await window.api.setLanguage(code);
    appState.currentLanguage = language;
    appState.translations = translations;
    saveLocalSetting(LANGUAGE_STORAGE_KEY, language);
    translateInterface();
  } catch (error) {
    console.error('Language change failed:', error);
    showMessage(t('message.operationFailed'), 'error');
  }
}

export function bindUpdateCheck(): void {
  window.api.onUpdateAvailable?.(version => showMessage(t('updates.availableNotice', { version }), 'info'));
  const button = getElement<HTMLButtonElement>('settings-check-updates');
  button?.addEventListener('click', async () => {
    // Prevents a second click while the check runs; the finally block frees the button after a
    // failure too.
    setDisabled(button, true);
    try {
      const message = UPDATE_CHECK_MESSAGES[(await window.api.checkForUpdates()).status];
      if (message) showMessage(t(message[0]), message[1]);
    } catch (error) {
      console.error('[settings] Update check failed:', error);
      showMessage(t('updates.checkFailed'), 'error');
    } finally {
      setDisabled(button, false);
    }
  });
}

/** Full screen has no visible way out, so the first time it says which key leaves it. */
export function explainFullScreen(): void {
  window.api.onFullScreenEntered?.(() => {
    // Where storage can't be read, the fallback lets the message appear each time rather than not
    // at all.
    if (readLocalSetting(FULL_SCREEN_STORAGE_KEY, 'false') === 'true') return;
    const key = navigator.userAgent.includes('Mac OS') ? 'Ctrl+Cmd+F' : 'F11';
    showMessage(t('message.fullScreen', { key }), 'info');
    saveLocalSetting(FULL_SCREEN_STORAGE_KEY, 'true');
  });
}

export function readLocalSetting(key: string, fallback: string): string {
  try {
    // Only a missing key gives the fallback; a stored empty string is returned as it is.
    return localStorage.getItem(key) ?? fallback;
  } catch (error) {
    console.warn(`[settings] Could not read ${key}:`, error);
    return fallback;
  }
}

/**
 * After a failed write the choice still holds in the open window, since callers apply it
 * separately, but the next start won't know it.
 */
export function saveLocalSetting(key: string, value: string): void {
  try {
    localStorage.setItem(key, value);
  } catch (error) {
    console.warn(`[settings] Could not save ${key}:`, error);
  }
}

/**
 * Searches the page at each call, so applyTheme also marks buttons that were added after start-up.
 */
function findThemeButtons(): NodeListOf<HTMLElement> {
  return document.querySelectorAll<HTMLElement>('[data-theme-value]');
}
