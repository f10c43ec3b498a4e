import { setDisabled } from '../elements.ts';

/**
 * Buttons of which each has a format as its value, alone or in a menu. While an export runs, no other of them starts; a
 * save dialog that the user dismisses is no failure. A failure is a message of the window, unless the page has a line for it.
 */
export function bindExports(
  buttons: HTMLElement, run: (format: string) => Promise<unknown>, showFailure: (error: unknown) => void = showMessage,
): void {
  buttons.addEventListener('click', async ({ target }) => {
    const format = (target as Element).closest<HTMLButtonElement>('button[value]')?.value;
    if (!format) return;
    const all = buttons.querySelectorAll<HTMLButtonElement>('button[value]');
    for (const button of all) setDisabled(button, true);
    try {
      await run(format);
    } catch (error) {
      console.error(`[export] Could not write ${format}:`, error);
      showFailure(error);
    } finally {
      for (const button of all) setDisabled(button, false);
    }
  });
}

function showMessage(): void {
  window.showMessage(window.t('message.operationFailed'), 'error');
}
