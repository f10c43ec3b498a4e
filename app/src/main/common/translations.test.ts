import assert from 'node:assert/strict';
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';

import type { Dictionary } from '../../shared/application.ts';
import { createLanguageStore } from './languageStore.ts';
import {
  getLanguage, getSection, getStartupStrings, loadLanguage, mergeTranslations, readLocaleFile, setLanguage,
  supportedLanguages, t,
} from './translations.ts';

test('every language has the same texts with the same placeholders', () => {
  const expected = describeTexts(readLocaleFile('en'));
  for (const language of supportedLanguages) assert.deepEqual(describeTexts(readLocaleFile(language)), expected, language);
});

test('every language can be chosen', () => {
  const settings = readFileSync(new URL('../../renderer/pages/settings/index.html', import.meta.url), 'utf8');
  const offered = Array.from(settings.matchAll(/<option value="(\w+)" lang="\1">/g), ([, language]) => language);
  assert.deepEqual(offered.sort(), supportedLanguages.toSorted());
});

test('texts write shares as the pages do: German and Spanish with a no-break space', () => {
  const misplaced = { en: /[\d}]\s%/, nl: /[\d}]\s%/, de: /[\d}][^\u00a0]?%/, es: /[\d}][^\u00a0]?%/ };
  for (const language of supportedLanguages) {
    const texts = listTexts(readLocaleFile(language)).filter(([, text]) => misplaced[language].test(text));
    assert.deepEqual(texts, [], language);
  }
});

test('every text that a page or the code names exists', () => {
  const app = new URL('../../../', import.meta.url);
  const inPages = /data-i18n[\w-]*="([^"]+)"/g;
  const inCode = new RegExp(`'((?:${Object.keys(loadLanguage('en')).join('|')})(?:\\.[\\w:-]+)+)'`, 'g');
  const missing: string[] = [];
  for (const file of readdirSync(app, { recursive: true, encoding: 'utf8' })) {
    if (!/\.(html|ts)$/.test(file) || file.endsWith('.test.ts')) continue;
    for (const [, key] of readFileSync(new URL(file, app), 'utf8').matchAll(file.endsWith('.html') ? inPages : inCode)) {
      if (!key!.endsWith('.html') && t(key!) === key) missing.push(`${key} in ${file}`);
    }
  }
  assert.deepEqual(missing, []);
});

test('texts are found by their path and get their values', () => {
  setLanguage('de');
  assert.equal(t('scraper.loginRequired', { agency: 'Pond5' }), 'Bitte melde dich vor dem Aktualisieren bei Pond5 an.');
  assert.equal(t('startup.pages.sales:analytics'), 'Verkaufsanalyse');
  assert.equal(t('startup.nothing'), 'startup.nothing');
  loadLanguage('xx');
  assert.equal(getLanguage(), 'en');
});

test('a section in another language leaves the active one', () => {
  setLanguage('nl');
  assert.equal(getSection('startup', 'de').loaded, 'Geladen');
  assert.deepEqual(getStartupStrings('xx'), readLocaleFile('en').startup);
  assert.deepEqual(getStartupStrings(7), readLocaleFile('en').startup);
  assert.equal(getLanguage(), 'nl');
});

test('what a language lacks stays English', () => {
  const base = { page: { title: 'Title', help: 'Help' }, other: 'Other' };
  const merged = mergeTranslations(base, { page: { title: 'Titel' } });
  assert.deepEqual(merged, { page: { title: 'Titel', help: 'Help' }, other: 'Other' });
  assert.equal(base.page.title, 'Title');
});

test('the chosen language is remembered, and anything unreadable is English', t => {
  const folder = mkdtempSync(join(tmpdir(), 'language-'));
  t.after(() => rmSync(folder, { recursive: true }));
  const path = join(folder, 'language.json');
  const store = createLanguageStore(path);
  assert.equal(store.read(), 'en');
  store.write('es');
  assert.equal(createLanguageStore(path).read(), 'es');
  for (const content of ['{"language":"xx"}', 'null', '{"lang']) {
    writeFileSync(path, content);
    assert.equal(store.read(), 'en', content);
  }
  createLanguageStore(join(folder, 'missing', 'language.json')).write('de');
});

function describeTexts(texts: Dictionary): string[] {
  return listTexts(texts).map(([path, text]) => `${path} ${(text.match(/\{\w+\}/g) ?? []).sort().join(' ')}`).sort();
}

function listTexts(texts: Dictionary, path = ''): [path: string, text: string][] {
  return Object.entries(texts).flatMap(([key, text]) => (
    typeof text === 'object' ? listTexts(text, `${path}${key}.`) : [[`${path}${key}`, text] as [string, string]]));
}
