import { readFileSync } from 'node:fs';
import { join } from 'node:path';

import { replaceFile } from '../../platform/files.ts';
import { getUserDataFolder } from '../../platform/userData.ts';
import type { Language } from '../../shared/application.ts';
import { fallbackLanguage, isSupportedLanguage } from './translations.ts';

/** Remembers the chosen language for the windows that open before a page can say it. */
export function createLanguageStore(filePath: string) {
  function read(): Language {
    try {
      const stored = JSON.parse(readFileSync(filePath, 'utf8'));
      return isSupportedLanguage(stored?.language) ? stored.language : fallbackLanguage;
    } catch {
      return fallbackLanguage;
    }
  }

  function write(language: Language): void {
    try {
      replaceFile(filePath, JSON.stringify({ language }));
    } catch {
      // The next start is in English then; nothing else depends on the file.
    }
  }

  return { read, write };
}

export function getLanguageStore() {
  return createLanguageStore(join(getUserDataFolder(), 'language.json'));
}
