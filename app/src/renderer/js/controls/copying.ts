import { setDisabled } from '../elements.ts';
import { showText } from '../shell/translations.ts';

const FEEDBACK_MS = 1600;

/** Copies the text and says so on the button, which then gets its own label back. */
export async function copyFromButton(button: HTMLButtonElement, labelKey: string, text: string): Promise<void> {
  try {
    await window.api.copyText(text);
  } catch {
    return;
  }
  showText(button, 'settings.copied');
  setDisabled(button, true);
  setTimeout(() => {
    showText(button, labelKey);
    setDisabled(button, false);
  }, FEEDBACK_MS);
}
