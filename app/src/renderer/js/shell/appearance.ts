import type { ThemeName } from '../../../shared/application.ts';

export { isThemeName } from '../../../shared/themes.ts';

/** Users have these settings stored under the name `pallorin`: with another one, they would be forgotten. */
export const THEME_STORAGE_KEY = 'pallorin.theme';
export const SIDEBAR_STORAGE_KEY = 'pallorin.sidebarCollapsed';
export const DEFAULT_THEME: ThemeName = 'light';

export function showTheme(theme: ThemeName): void {
  document.documentElement.setAttribute('color-theme', theme);
}

/** The element that holds sidebar and pages; the welcome window has none. */
export function findShell(): Element | null {
  return document.querySelector('.app-shell');
}

export function showSidebarState(shell: Element, collapsed: boolean): void {
  shell.classList.toggle('sidebar-collapsed', collapsed);
}
