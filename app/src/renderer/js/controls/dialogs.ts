import { createElement } from '../elements.ts';

/**
 * Every dialog in the window: a press beside it or on a button marked data-close closes it, as Escape does. Pages open
 * theirs with `showModal()` and mark the first field with `autofocus`.
 */
export function installDialogs(): void {
  let isPressedBeside = false;
  // A text that is marked with the mouse up to the window's edge must not close what is being written.
  document.addEventListener('pointerdown', event => { isPressedBeside = isBesideDialog(event); });
  document.addEventListener('click', event => {
    const target = event.target as Element;
    if (target.closest('[data-close]') || (isPressedBeside && isBesideDialog(event))) target.closest('dialog')?.close();
  });
}

/** Asks before something is lost for good. `action` is the text of the button that does it. */
export function askToConfirm(question: string, action: string): Promise<boolean> {
  const dialog = createElement('dialog', { className: 'dialog dialog--question', role: 'alertdialog' },
    createElement('p', { className: 'dialog-body' }, question),
    createElement('footer', { className: 'dialog-footer' },
      createElement('button', { type: 'button', className: 'button', autofocus: true }, window.t('settings.cancel')),
      createElement('button', { type: 'button', className: 'button button--danger', value: 'yes' }, action)));
  dialog.ariaLabel = question;
  for (const button of dialog.querySelectorAll('button')) button.addEventListener('click', () => dialog.close(button.value));
  document.body.append(dialog);
  dialog.showModal();
  return new Promise(resolve => {
    dialog.addEventListener('close', () => {
      dialog.remove();
      resolve(dialog.returnValue === 'yes');
    }, { once: true });
  });
}

/** A dialog's surroundings count as the dialog itself. */
function isBesideDialog({ target, clientX, clientY }: MouseEvent): boolean {
  if (!(target instanceof HTMLDialogElement)) return false;
  const { left, right, top, bottom } = target.getBoundingClientRect();
  return clientX < left || clientX > right || clientY < top || clientY > bottom;
}
