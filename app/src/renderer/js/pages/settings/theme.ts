/*
 * Draws the theme kept in local storage when initialised, and again on a click on an element with
 * data-theme-value. An unknown name becomes the default before it reaches the page, the desktop
 * widget or storage.
 */
import { markPressed } from '../../elements.ts';
import { DEFAULT_THEME, THEME_STORAGE_KEY, isThemeName, showTheme } from '../../shell/appearance.ts';
import { readLocalSetting, saveLocalSetting } from '../../shell/localSettings.ts';

export function initialiseTheme(): void {
  // Without saving, an unknown stored name stays in storage until a button is clicked.
  applyTheme(readLocalSetting(THEME_STORAGE_KEY, DEFAULT_THEME), false);
  for (const button of findThemeButtons()) button.addEventListener('click', () => applyTheme(button.dataset.themeValue!));
}

function applyTheme(requested: string, save = true): void {
  const theme = isThemeName(requested) ? requested : DEFAULT_THEME;
  showTheme(theme);
  window.api.setDesktopWidgetTheme?.(theme);
  for (const button of findThemeButtons()) markPressed(button, button.dataset.themeValue === theme);
  if (save) saveLocalSetting(THEME_STORAGE_KEY, theme);
}

function findThemeButtons(): NodeListOf<HTMLElement> {
  return document.querySelectorAll<HTMLElement>('[data-theme-value]');
}
