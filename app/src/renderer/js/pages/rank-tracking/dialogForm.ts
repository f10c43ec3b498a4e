import { saveDialog } from '../../controls/dialogs.ts';
import { findElement } from '../../elements.ts';

/** Sends the form of a dialog once, and closes it when that has worked; what failed is said in it. */
export function bindForm(name: string, send: (form: HTMLFormElement) => Promise<() => void>): void {
  const dialog = findElement<HTMLDialogElement>(`${name}-modal`);
  const form = findElement<HTMLFormElement>(`${name}-form`);
  const button = findElement<HTMLButtonElement>(`${name}-save`);
  form.addEventListener('submit', async event => {
    event.preventDefault();
    if (button.disabled) return;
    showError(name, '');
    await saveDialog(dialog, {
      buttons: [button],
      save: () => send(form),
      onSaved: finish => finish(),
      showError(error) {
        console.error(`[${name}]`, error);
        showError(name, error.message);
      },
    });
  });
}

export function showError(name: string, message: string): void {
  const line = findElement(`${name}-error`);
  line.textContent = message;
  line.hidden = message === '';
}
