import assert from 'node:assert/strict';
import { test } from 'node:test';
import { formatMoney, measureElapsed } from './formatting.ts';
import { chooseSloganScale } from './hero.ts';

test('money has two decimals in every language, and nothing is ever minus nothing', () => {
  for (const [value, locale, text] of [
    [1234.5, 'en', '$1,234.50'],
    [1234.5, 'de', '1.234,50 $'],
    [-3, 'en', '-$3.00'],
    [0.1 + 0.2, 'en', '$0.30'],
    [0.3 - 0.1 - 0.2, 'en', '$0.00'],
  ] as const) assert.equal(formatMoney(value, locale).replace(/\s/g, ' '), text);
});

test('elapsed time is told in the largest unit that it fills', () => {
  for (const [seconds, expected] of [
    [-50, null], [59, null], [60, '1 minuteShort'], [3599, '59 minuteShort'], [3600, '1 hourShort'],
    [86_399, '23 hourShort'], [86_400, '1 dayShort'], [864_000, '10 dayShort'],
  ] as const) {
    const elapsed = measureElapsed(seconds * 1000);
    assert.equal(elapsed && `${elapsed.count} ${elapsed.unit}`, expected);
  }
});

test('the slogans shrink in steps until the widest fits', () => {
  assert.deepEqual([[1000, 960], [1000, 961], [500, 960], [10, 960]].map(([width, widest]) => chooseSloganScale(width!, widest!)),
    [1, 0.95, 0.5, 0.35]);
});
