import {
  SIDEBAR_STORAGE_KEY, THEME_STORAGE_KEY, findShell, isThemeName, showSidebarState, showTheme,
} from './shell/appearance.ts';

// Runs while the page is still being parsed, so that the first paint already has the saved theme and sidebar.
try {
  const theme = localStorage.getItem(THEME_STORAGE_KEY);
  if (isThemeName(theme)) showTheme(theme);
  const shell = findShell();
  if (shell) showSidebarState(shell, localStorage.getItem(SIDEBAR_STORAGE_KEY) === 'true');
} catch (error) {
  console.error('[startup] Could not apply saved appearance preferences:', error);
}
