import { createElement, setDisabled } from '../elements.ts';
import { t } from '../shell/translations.ts';

/**
 * Every dialog in the window: a press beside it or on a button marked data-close closes it, as Escape does. Pages open
 * theirs with `showModal()` and mark the first field with `autofocus`.
 */
export function installDialogs(): void {
  let isPressedBeside = false;
  let firstPlace: Node | null = null;
  const ignoreStray = (event: MouseEvent): void => {
    const place = isBesideDialog(event) ? document : (event.target as Element).closest('dialog, .drawer, .drawer-scrim');
    if (event.detail < 2) firstPlace = place;
    if (place === firstPlace) return;
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  // The second press of a double click must not meet what the first has opened or left behind.
  document.addEventListener('mousedown', ignoreStray, { capture: true });
  document.addEventListener('click', ignoreStray, { capture: true });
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
      createElement('button', { type: 'button', className: 'button', autofocus: true }, t('settings.cancel')),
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

interface DialogSaving<Result> {
  /** Disabled during the save: the buttons that start it, or that would change what is being saved. */
  buttons: readonly HTMLButtonElement[];
  save(): Promise<Result>;
  onSaved(result: Result): void;
  showError(error: Error): void;
}

/**
 * Saves what was entered in a dialog, and closes it. When that fails, the dialog still has all of it, and is opened again if
 * the user has closed it meanwhile.
 */
export async function saveDialog<Result>(
  dialog: HTMLDialogElement, { buttons, save, onSaved, showError }: DialogSaving<Result>,
): Promise<void> {
  for (const button of buttons) setDisabled(button, true);
  try {
    const result = await save();
    dialog.close();
    onSaved(result);
  } catch (error) {
    if (!dialog.open) dialog.showModal();
    showError(error as Error);
  } finally {
    for (const button of buttons) setDisabled(button, false);
  }
}

/** A dialog's surroundings count as the dialog itself. */
function isBesideDialog({ target, clientX, clientY }: MouseEvent): boolean {
  if (!(target instanceof HTMLDialogElement)) return false;
  const { left, right, top, bottom } = target.getBoundingClientRect();
  return clientX < left || clientX > right || clientY < top || clientY > bottom;
}
