/*
 * Restores the sidebar's collapsed state from localStorage and toggles it on click. Both ways go
 * through applySidebarState, which updates the shell and the toggle button; the restoring call
 * passes false, so only a change is saved.
 */
import { getElement } from '../elements.ts';
import { findShell, SIDEBAR_STORAGE_KEY, showSidebarState } from './appearance.ts';
import { readLocalSetting, saveLocalSetting } from './localSettings.ts';

export function initialiseSidebar(): void {
  const shell = findShell();
  if (!shell) return;
  applySidebarState(readLocalSetting(SIDEBAR_STORAGE_KEY, 'false') === 'true', false);
  getElement('sidebar-toggle')?.addEventListener('click', () => {
    // The next state is the opposite of what the shell's class shows now.
    applySidebarState(!shell.classList.contains('sidebar-collapsed'));
  });
}

export function applySidebarState(collapsed: boolean, save = true): void {
  const shell = findShell();
  if (!shell) return;
  showSidebarState(shell, collapsed);
  getElement('sidebar-toggle')?.setAttribute('aria-expanded', String(!collapsed));
  if (save) saveLocalSetting(SIDEBAR_STORAGE_KEY, String(collapsed));
}
