/*
 * Binds the settings button for a manual update check, and turns a version announced by the main
 * process into a notice. The two paths are independent: the notice needs no click.
 */
import type { UpdateCheckResult } from '../../../../shared/application.ts';
import { getElement, setDisabled } from '../../elements.ts';
import type { ToastType } from '../../shell/toastModel.ts';
import { showMessage } from '../../shell/toasts.ts';
import { t } from '../../shell/translations.ts';

/** What a manual update check says; for a found version the update window opens instead. */
const UPDATE_CHECK_MESSAGES: Partial<Record<UpdateCheckResult, [key: string, type: ToastType]>> = {
  current: ['updates.upToDate', 'success'],
  unavailable: ['updates.checkFailed', 'error'],
  disabled: ['updates.disabled', 'info'],
  busy: ['updates.busy', 'info'],
};

export function bindUpdateCheck(): void {
  window.api.onUpdateAvailable?.(version => showMessage(t('updates.availableNotice', { version }), 'info'));
  const button = getElement<HTMLButtonElement>('settings-check-updates');
  button?.addEventListener('click', async () => {
    // Disabled until the check has settled, so that a second click can't start another one
    // meanwhile. The finally block enables the button after a failure too.
    setDisabled(button, true);
    try {
      // A status without an entry gives undefined, and then nothing is said here.
      const message = UPDATE_CHECK_MESSAGES[(await window.api.checkForUpdates()).status];
      if (message) showMessage(t(message[0]), message[1]);
    } catch (error) {
      console.error('[settings] Update check failed:', error);
      showMessage(t('updates.checkFailed'), 'error');
    } finally {
      setDisabled(button, false);
    }
  });
}
