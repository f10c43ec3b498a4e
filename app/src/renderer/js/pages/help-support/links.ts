/*
 * Makes elements marked with data attributes lead to a section of the settings page or open the
 * source of a license. Both functions bind the elements present at the time of the call, so links
 * added later get no listener.
 */
import type { LicenseKey } from '../../../../shared/application.ts';
import { scrollToElement } from '../../elements.ts';

export function bindSettingsSectionLinks(): void {
  for (const link of document.querySelectorAll<HTMLElement>('[data-settings-section]')) {
    link.addEventListener('click', () => {
      window.appRouter.showPage('settings');
      // The page has no size before the next frame.
      requestAnimationFrame(() => openSection(link.dataset.settingsSection!));
    });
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

function openSection(id: string): void {
  const section = document.getElementById(id);
  if (!section) return;
  // Opened before scrolling, so that the position is measured with the content unfolded.
  if (section instanceof HTMLDetailsElement) section.open = true;
  // The focus below must not scroll by itself, or it could undo this position.
  scrollToElement(section, 'start');
  // Who reads by keyboard or ear arrives there too.
  section.querySelector('summary')?.focus({ preventScroll: true });
}
