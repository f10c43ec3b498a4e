import type { DesktopWidgetSettings } from '../../../../shared/application.ts';
import { getElement, setDisabled } from '../../elements.ts';
import { getTranslationValue } from '../../shell/translations.ts';

export function initializeDesktopWidget(): void {
  const toggle = getElement<HTMLInputElement>('desktop-widget-enabled');
  if (!toggle || !window.api.getDesktopWidgetSettings) return;

  const showSettings = ({ visible }: DesktopWidgetSettings) => {
    toggle.checked = visible === true;
    showStatus(toggle.checked ? 'settings.desktopWidgetEnabled' : 'settings.desktopWidgetDisabled');
  };

  toggle.addEventListener('change', async () => {
    const visible = toggle.checked;
    setDisabled(toggle, true);
    try {
      showSettings(await window.api.setDesktopWidgetVisible(visible));
    } catch (error) {
      console.error('[settings] Could not change the desktop widget:', error);
      toggle.checked = !visible;
      showStatus('settings.desktopWidgetUpdateFailed');
    } finally {
      setDisabled(toggle, false);
    }
  });
  // The widget can also be hidden from its own window.
  window.api.onDesktopWidgetVisibilityChanged?.(showSettings);

  window.api.getDesktopWidgetSettings().then(showSettings).catch(error => {
    console.error('[settings] Could not read the desktop widget settings:', error);
    showStatus('settings.desktopWidgetUnavailable');
  });
}

/**
 * The key stays on the line, so that the next translation of the interface renders it anew. The first answer can come
 * before the texts, and that is no missing translation.
 */
function showStatus(key: string): void {
  const status = getElement('desktop-widget-status');
  if (!status) return;
  status.dataset.i18n = key;
  const text = getTranslationValue(key);
  status.textContent = typeof text === 'string' ? text : key;
}
