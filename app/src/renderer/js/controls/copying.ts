import { setDisabled } from '../elements.ts';
import { t } from '../shell/translations.ts';

const FEEDBACK_MS = 1600;

/** Copies the text and says so on the button, which then gets its own label back. */
export async function copyFromButton(button: HTMLButtonElement, labelKey: string, text: string): Promise<void> {
  try {
    await window.api.copyText(text);
  } catch {
    return;
  }
  showLabel(button, 'settings.copied');
  setDisabled(button, true);
  setTimeout(() => {
    showLabel(button, labelKey);
    setDisabled(button, false);
  }, FEEDBACK_MS);
}

/** The key stays on the button, so that the next translation of the interface keeps the label. */
export function showLabel(button: HTMLButtonElement, key: string): void {
  button.dataset.i18n = key;
  button.textContent = t(key);
}
