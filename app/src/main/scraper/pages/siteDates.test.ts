import assert from 'node:assert/strict';
import { test } from 'node:test';

import { readMonthName, readSiteDate, readSiteDay } from './siteDates.ts';

for (const [text, language, date] of [
  ['05/03/2024', 'en-US', '2024-05-03T00:00:00.000Z'],
  ['05/03/2024', 'en-GB', '2024-03-05T00:00:00.000Z'],
  ['13/03/2024', 'en-US', '2024-03-13T00:00:00.000Z'],
  ['03/13/2024', 'de', '2024-03-13T00:00:00.000Z'],
  ['2024-03-05', 'en-US', '2024-03-05T00:00:00.000Z'],
  ['05.03.24, 23:59', 'de-DE', '2024-03-05T23:59:00.000Z'],
  ['2024年3月5日', 'ja', '2024-03-05T00:00:00.000Z'],
  ['Sep 12, 2025, 11:05 PM', 'en-US', '2025-09-12T23:05:00.000Z'],
  ['24. 3. 5.', 'ko', '2024-03-05T00:00:00.000Z'],
  ['5. März 2024', 'de', '2024-03-05T00:00:00.000Z'],
  ['mar., 5 de mayo de 2024', 'es', '2024-05-05T00:00:00.000Z'],
  ['5 марта 2024 г.', 'ru', '2024-03-05T00:00:00.000Z'],
  ['March 5, 2024', 'fr', '2024-03-05T00:00:00.000Z'],
  ['31. mar. 2024, 14.30', 'da', '2024-03-31T00:00:00.000Z'],
  ['5 mars 2024 à 14 h 30', 'fr-CA', '2024-03-05T00:00:00.000Z'],
  ['5 May 2024', 'not a language', '2024-05-05T00:00:00.000Z'],
  ['31/02/2024', 'de', null],
  ['May 2024', 'en', null],
  ['Pending 3', 'en', null],
] as const) {
  test(`on a page in ${language}, "${text}" is ${date}`, () => assert.equal(readSiteDate(text, language), date));
}

test('of an English date without the month\'s name, nothing is guessed', () => {
  const texts = ['Oct.24, 2026', '05 March 2024', '05/03/2024', 'Mon 05/03/2024', '24 Okt. 2026'];
  assert.deepEqual(texts.map(text => readSiteDay(text)), ['2026-10-24', '2024-03-05', null, null, null]);
  const now = Date.parse('2026-03-01T08:00Z');
  assert.deepEqual(['Today', ' yesterday', 'Today 5'].map(text => readSiteDay(text, now)), ['2026-03-01', '2026-02-28', null]);
});

test('a month is known by its name, its abbreviation, or so much of it that only one is left', () => {
  const names = ['Oct', 'sept.', 'MRT.', 'mei', 'okt', 'March', 'ma', 'juil'];
  assert.deepEqual(names.map(name => readMonthName(name, ['en', 'nl'])), [10, 9, 3, 5, 10, 3, null, null]);
});
