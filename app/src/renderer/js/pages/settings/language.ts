import type { Language } from '../../../../shared/application.ts';
import { getElement } from '../../elements.ts';
import { saveLocalSetting } from '../../shell/localSettings.ts';
import { appState } from '../../shell/state.ts';
import { showMessage } from '../../shell/toasts.ts';
import { translateInterface } from '../../shell/translations.ts';
import { describeFailure } from '../../shell/trouble.ts';

/**
 * The welcome window reads it too, before anything else can tell it the language. Users have the setting stored under the
 * name `pallorin`: with another one, it would be forgotten.
 */
const LANGUAGE_STORAGE_KEY = 'pallorin.language';

export function bindLanguageSwitcher(): void {
  const selector = getElement<HTMLSelectElement>('language-select');
  if (!selector) {
    console.warn('[settings] The language selector is missing.');
    return;
  }
  selector.value = appState.currentLanguage;
  selector.addEventListener('change', () => void changeLanguage(selector.value as Language));
}

async function changeLanguage(code: Language): Promise<void> {
  try {
    const { language, translations } = await window.api.setLanguage(code);
    appState.currentLanguage = language;
    appState.translations = translations;
    // It tells why updates have failed.
    appState.runtimeState = (await window.api.getAppState()).runtimeState;
    saveLocalSetting(LANGUAGE_STORAGE_KEY, language);
    translateInterface();
  } catch (error) {
    console.error('Language change failed:', error);
    showMessage(describeFailure(error), 'error');
  }
}
