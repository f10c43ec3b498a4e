import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  formatChange, formatDate, formatMoney, formatMonthName, formatNumber, formatPercent, getPageLocale, measureElapsed,
} from './formats.ts';

process.env.TZ = 'America/Los_Angeles';
const documentElement = { lang: 'en' };
Object.assign(globalThis, { document: { documentElement } });

function inLanguage(lang: string, write: () => string): string {
  documentElement.lang = lang;
  return write().replace(/\s/g, ' ');
}

test('pages write in the regional form of their language', () => {
  assert.deepEqual(['en', 'de-AT', 'ES', 'nl', 'fr', ''].map(language => getPageLocale(language)),
    ['en-GB', 'de-DE', 'es-EC', 'nl-NL', 'en-GB', 'en-GB']);
  const write = () => [formatMoney(1234.5), formatNumber(1234.5, 1), formatPercent(5.5, 1), formatDate('2026-10-05')].join(' | ');
  assert.equal(inLanguage('en', write), 'US$1,234.50 | 1,234.5 | 5.5% | 5 Oct 2026');
  assert.equal(inLanguage('de', write), '1.234,50 $ | 1.234,5 | 5,5 % | 05.10.2026');
  assert.equal(inLanguage('es', write), '$1.234,50 | 1.234,5 | 5,5 % | 5 oct 2026');
  assert.equal(inLanguage('nl', write), 'US$ 1.234,50 | 1.234,5 | 5,5% | 5 okt 2026');
});

for (const [text, write] of [
  ['$1,234.50', () => formatMoney(1234.5, { locale: 'en' })],
  ['€3.00', () => formatMoney(3, { currency: 'EUR' })],
  ['US$250 US$12.5', () => [250, 12.5].map(value => formatMoney(value, { decimals: [0, 2] })).join(' ')],
  ['US$0.00', () => formatMoney(0.3 - 0.1 - 0.2)],
  ['-US$3.00', () => formatMoney(-3)],
  ['0 — —', () => [formatNumber(NaN), formatNumber(null), formatPercent(undefined)].join(' ')],
  ['12% 12.3%', () => [formatPercent(12.34), formatPercent(12.34, 1)].join(' ')],
  ['+12.3% -4.0% 0.0% —', () => [12.345, -4, 0, Infinity].map(formatChange).join(' ')],
] as const) {
  test(`numbers are written as ${text}`, () => assert.equal(inLanguage('en', write), text));
}

test('a calendar day stays itself in every time zone, an instant is shown in this one', () => {
  const write = (value: string, form: Parameters<typeof formatDate>[1]) => inLanguage('en', () => formatDate(value, form));
  assert.equal(write('2026-03-01', 'day'), '1 Mar');
  assert.equal(write('2026-03', 'month'), 'Mar 2026');
  assert.equal(write('2026-03', 'shortMonth'), 'Mar 26');
  assert.equal(write('2026-03-01T06:30:00Z', 'dateTime'), '28 Feb 2026, 22:30');
  assert.equal(write('2026-07-01T06:30:00Z', 'shortDate'), '30 Jun 26');
  assert.deepEqual(['', 'soon'].map(value => write(value, 'date')), ['—', 'soon']);
  assert.deepEqual([formatMonthName(0), formatMonthName(11, 'long')], ['Jan', 'December']);
});

test('elapsed time is told in the largest unit that it fills', () => {
  for (const [seconds, expected] of [
    [-50, null], [59, null], [60, '1 minute'], [3599, '59 minute'], [3600, '1 hour'],
    [86_399, '23 hour'], [86_400, '1 day'], [864_000, '10 day'],
  ] as const) {
    const elapsed = measureElapsed(seconds * 1000);
    assert.equal(elapsed && `${elapsed.count} ${elapsed.unit}`, expected);
  }
});
