import { findElement, setDisabled } from '../../elements.ts';

/** Sends the form of a dialog once, and closes it when that has worked; what failed is said in it. */
export function bindForm(name: string, send: (form: HTMLFormElement) => Promise<() => void>): void {
  const dialog = findElement<HTMLDialogElement>(`${name}-modal`);
  const form = findElement<HTMLFormElement>(`${name}-form`);
  const button = findElement<HTMLButtonElement>(`${name}-save`);
  form.addEventListener('submit', async event => {
    event.preventDefault();
    if (button.disabled) return;
    showError(name, '');
    setDisabled(button, true);
    try {
      const finish = await send(form);
      dialog.close();
      finish();
    } catch (error) {
      console.error(`[${name}]`, error);
      // Closed meanwhile, it still has what was entered.
      if (!dialog.open) dialog.showModal();
      showError(name, (error as Error).message);
    } finally {
      setDisabled(button, false);
    }
  });
}

export function showError(name: string, message: string): void {
  const line = findElement(`${name}-error`);
  line.textContent = message;
  line.hidden = message === '';
}
