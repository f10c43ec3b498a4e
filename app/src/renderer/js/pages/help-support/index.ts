import { bindDiagnosticsCopy, loadApplicationInfo } from './diagnostics.ts';
import { bindLicenseLinks, bindSettingsSectionLinks } from './links.ts';
import { bindSupportDialog } from './supportDialog.ts';

// The About card on the settings page belongs here too: by now both fragments are in the document.
window.addEventListener('app:ready', () => {
  bindSettingsSectionLinks();
  bindDiagnosticsCopy();
  bindLicenseLinks();
  bindSupportDialog();
  void loadApplicationInfo();
}, { once: true });
