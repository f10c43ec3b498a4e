import { createElement, setDisabled } from '../elements.ts';
import { showMessage } from '../shell/toasts.ts';
import { showText } from '../shell/translations.ts';
import { describeFailure } from '../shell/trouble.ts';

/** Gives every menu-anchor marked data-formats its button and a menu of these formats. */
export function fillExportMenus(): void {
  for (const anchor of document.querySelectorAll<HTMLElement>('[data-formats]')) {
    const label = createElement('span');
    showText(label, 'sales.export');
    const formats = anchor.dataset.formats!.split(' ');
    anchor.append(
      createElement('button', { type: 'button', className: 'button' },
        label, ' ', createElement('span', { className: 'caret', ariaHidden: 'true' })),
      createElement('div', { className: 'menu', hidden: true }, ...formats.map(format => (
        createElement('button', { type: 'button', value: format }, format.toUpperCase())))));
  }
}

/**
 * Buttons of which each has a format as its value, alone or in a menu. While an export runs, no other of them starts; a
 * save dialog that the user dismisses is no failure. A failure is a message of the window, unless the page has a line for it.
 */
export function bindExports(
  buttons: HTMLElement, run: (format: string) => Promise<unknown>, showFailure: (error: unknown) => void = showMessageOfFailure,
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

function showMessageOfFailure(error: unknown): void {
  showMessage(describeFailure(error), 'error');
}
