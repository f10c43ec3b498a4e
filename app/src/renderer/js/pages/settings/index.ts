import { bindDiagnosticsCopy, loadApplicationInfo } from './diagnostics.ts';
import { bindLanguageSwitcher } from './language.ts';
import { bindLicenseLinks, bindSettingsSectionLinks } from './links.ts';
import { bindNotificationRules, loadNotificationRules } from './notifications.ts';
import { initialiseTheme } from './theme.ts';
import { bindUpdateCheck } from './updateCheck.ts';

/** What the whole window follows, so the shell calls it before any page is shown. */
export function bindPreferences(): void {
  bindUpdateCheck();
  initialiseTheme();
  bindLanguageSwitcher();
}

window.addEventListener('app:ready', () => {
  bindNotificationRules();
  void loadNotificationRules();
  bindSettingsSectionLinks();
  bindDiagnosticsCopy();
  bindLicenseLinks();
  void loadApplicationInfo();
}, { once: true });
