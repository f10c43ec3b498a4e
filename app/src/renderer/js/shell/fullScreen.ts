import { readLocalSetting, saveLocalSetting } from './localSettings.ts';
import { showMessage } from './toasts.ts';
import { t } from './translations.ts';

/** Stored by every installation: with another name than `pallorin`, the explanation would come once more. */
const FULL_SCREEN_STORAGE_KEY = 'pallorin.fullScreenExplained';

/** Full screen has no visible way out, so the first time it says which key leaves it. */
export function explainFullScreen(): void {
  window.api.onFullScreenEntered?.(() => {
    if (readLocalSetting(FULL_SCREEN_STORAGE_KEY, 'false') === 'true') return;
    const key = navigator.userAgent.includes('Mac OS') ? 'Ctrl+Cmd+F' : 'F11';
    showMessage(t('message.fullScreen', { key }), 'info');
    saveLocalSetting(FULL_SCREEN_STORAGE_KEY, 'true');
  });
}
