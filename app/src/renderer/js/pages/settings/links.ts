import type { LicenseKey } from '../../../../shared/application.ts';
import { openSection } from '../openSection.ts';

export function bindSettingsSectionLinks(): void {
  for (const link of document.querySelectorAll<HTMLElement>('[data-settings-section]')) {
    link.addEventListener('click', () => openSection('settings', link.dataset.settingsSection!, 'start'));
  }
}

export function bindLicenseLinks(): void {
  for (const link of document.querySelectorAll<HTMLElement>('[data-license-source]')) {
    link.addEventListener('click', () => {
      window.api.openLicenseSource(link.dataset.licenseSource as LicenseKey).catch(error => {
        console.warn('[settings] Could not open license source:', error);
      });
    });
  }
}
