/*
 * Keeps the interface texts of one active language in module state and looks them up by dotted
 * key. `loadLanguage` replaces the language and its dictionary together, and `t` and the getters
 * then read them. Each dictionary is laid over the fallback one, so a text that a locale lacks
 * appears in the fallback language. `getSection` builds its result apart from that state.
 */
import type { Dictionary, Language } from '../../shared/application.ts';
import de from '../locales/de.json' with { type: 'json' };
import en from '../locales/en.json' with { type: 'json' };
import es from '../locales/es.json' with { type: 'json' };
import nl from '../locales/nl.json' with { type: 'json' };

const localeFiles: Record<Language, Dictionary> = { en, es, nl, de };

export const supportedLanguages = Object.keys(localeFiles) as Language[];
export const fallbackLanguage = 'en';

let activeLanguage: Language = fallbackLanguage;
/**
 * Runs while the module loads, so `t` has texts before anyone calls `loadLanguage`. `localeFiles`
 * must stand above this line.
 */
let activeDictionary = readLocaleFile(fallbackLanguage);

export function isSupportedLanguage(value: unknown): value is Language {
  return supportedLanguages.includes(value as Language);
}

export function loadLanguage(language: unknown): Dictionary {
  activeLanguage = isSupportedLanguage(language) ? language : fallbackLanguage;
  // The merge builds a new object, so the imported locale objects keep their own texts.
  activeDictionary = mergeTranslations(readLocaleFile(fallbackLanguage), readLocaleFile(activeLanguage));
  return activeDictionary;
}

export function setLanguage(language: Language): void {
  loadLanguage(language);
}

export function getLanguage(): Language {
  return activeLanguage;
}

export function getTranslations(): Dictionary {
  return activeDictionary;
}

/** The active text at a dotted key, with its "{name}" placeholders filled in. A key without a text gives itself. */
export function t(key: string, parameters: Record<string, string | number> = {}): string {
  let text: string | Dictionary | undefined = activeDictionary;
  // "message.diskFull" goes first to the section "message", then to its text. A missing part gives
  // undefined, which stays so to the end.
  for (const part of key.split('.')) text = typeof text === 'object' ? text[part] : undefined;
  if (typeof text !== 'string') return key;
  // The callback inserts values literally, even with a "$" in them. `??` lets 0 and an empty text
  // through; a name without a value keeps its braces.
  return text.replace(/\{(\w+)\}/g, (placeholder, name: string) => String(parameters[name] ?? placeholder));
}

export function getStartupStrings(language: unknown): Dictionary {
  return getSection('startup', language);
}

/** One section for a window that opens in a language of its own; the active language stays. */
export function getSection(section: string, language: unknown): Dictionary {
  const chosen = isSupportedLanguage(language) ? language : fallbackLanguage;
  return mergeTranslations(sectionOf(fallbackLanguage, section), sectionOf(chosen, section));
}

export function readLocaleFile(language: Language): Dictionary {
  return localeFiles[language];
}

export function mergeTranslations(base: Dictionary, overlay: Dictionary): Dictionary {
  const merged: Dictionary = { ...base };
  for (const [key, value] of Object.entries(overlay)) {
    const below = merged[key];
    // Sections merge key by key: {a: {x: 1, y: 2}} under {a: {x: 3}} gives {a: {x: 3, y: 2}}.
    merged[key] = typeof value === 'object' ? mergeTranslations(typeof below === 'object' ? below : {}, value) : value;
  }
  return merged;
}

function sectionOf(language: Language, section: string): Dictionary {
  const texts = readLocaleFile(language)[section];
  return typeof texts === 'object' ? texts : {};
}
