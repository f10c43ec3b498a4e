import { saveFile } from '../../platform/index.ts';
import type { AppWindow, FileToSave } from '../../platform/types.ts';
import { t } from '../common/translations.ts';

/** Saves the file where the user wants it. Some systems' dialogs replace a file without asking: there the page asks. */
export function saveExport(window: AppWindow, file: FileToSave): Promise<{ canceled: boolean }> {
  return saveFile(window, file, name => {
    const texts = [t('message.replaceFile', { name }), t('message.replace')];
    return window.runScript<boolean>(`askToConfirm(...${JSON.stringify(texts)})`);
  });
}
