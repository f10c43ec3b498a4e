/*
 * Checks the bands for sizes, durations, file sizes and amounts, the country read from a sale's
 * terms, and the median. The band functions return a place in a list of labels, so the tests look
 * the label up and compare that. An unknown value gets `NONE`, which is no place in any list, and
 * the lookup gives undefined.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';

import { median } from '../../common/numbers.ts';
import {
  DURATION_ORDER, FILE_SIZE_ORDER, RESOLUTION_ORDER, resolutionCategory, SALE_VALUE_ORDER, saleValueBand, soldDurationBand,
  soldFileSizeBand,
} from './bands.ts';
import { countryCode } from './countries.ts';

test('sizes, durations and amounts fall into their bands', () => {
  // One edge is enough: 8000 × 100 is 8K+ by its long edge, and 2160 × 2160 is 4K by its short
  // one. 'True 4K' can be reached by the long edge only.
  for (const [width, height, category] of [
    [8000, 100, '8K+'], [6000, 4000, 'True 4K'], [3840, 2160, '4K / UHD'], [2160, 2160, '4K / UHD'], [2560, 1440, '2.5K / QHD'],
    [1080, 1920, 'Full HD'], [1280, 720, 'HD'], [640, 480, 'Below HD'], [0, 1080, undefined], [1920, Number.NaN, undefined],
  ] as const) {
    assert.equal(RESOLUTION_ORDER[resolutionCategory(width, height)], category, `${width} × ${height}`);
  }
  // The last two bands meet differently from the others: exactly 40 s still belongs to '30–40 s',
  // but exactly 30 s has left '20–30 s'.
  for (const [seconds, band] of [
    [0, '< 10 s'], [9.99, '< 10 s'], [10, '10–20 s'], [20, '20–30 s'], [30, '30–40 s'], [40, '30–40 s'], [40.1, '> 40 s'],
    [Number.NaN, undefined],
  ] as const) {
    assert.equal(DURATION_ORDER[soldDurationBand(seconds)], band, `${seconds} s`);
  }
  // An MB is 2 ** 20 bytes here, so 5 MB begin at 5,242,880.
  for (const [bytes, band] of [
    [5_242_879, '< 5 MB'], [5_242_880, '5–19 MB'], [300 * 2 ** 20, '250–499 MB'], [500 * 2 ** 20, '500+ MB'], [0, undefined],
  ] as const) {
    assert.equal(FILE_SIZE_ORDER[soldFileSizeBand(bytes)], band, `${bytes} bytes`);
  }
  // Amounts are not rounded first: 0.499 stays below the edge of 0.5.
  for (const [amount, band] of [
    [0.099, '< $0.10'], [0.1, '$0.10–$0.49'], [0.499, '$0.10–$0.49'], [0.5, '$0.50–$1.99'], [9.99, '$2–$9.99'],
    [49.99, '$10–$49.99'], [50, '$50+'],
  ] as const) {
    assert.equal(SALE_VALUE_ORDER[saleValueBand(amount)], band, `$${amount}`);
  }
});

test('a territory names the buyer\'s country, and a code only where it is the buyer\'s', () => {
  // A territory that is given always goes before the code: 'Bavaria' is in neither list, and the
  // answer is null although the code says DE.
  for (const [agency, sales_territory, country_code, country] of [
    ['getty', ' California ', null, 'US'], ['getty', 'United Kingdom (Great Britain)', 'US', 'GB'], ['getty', 'Sweden', null, 'SE'],
    ['getty', '', 'DE', null], ['getty', 'Worldwide', 'DE', null], ['pond5', 'Bavaria', 'DE', null], ['pond5', null, ' de', 'DE'],
    ['pond5', null, 'DEU', null], ['pond5', null, null, null],
  ] as const) {
    const terms = { product_type: null, license_type: null, country_code, sales_territory };
    assert.equal(countryCode(agency, terms), country, `${agency} ${sales_territory} ${country_code}`);
  }
});

test('the median is the middle of the sorted values', () => {
  for (const values of [[], [3], [4, 1], [5, 1, 9], [2, 2, 2, 1], [7, 3, 9, 1, 1, 8, 2, 2], [9, 8, 7, 6, 5, 4, 3, 2, 1, 0]]) {
    const sorted = values.toSorted((one, other) => one - other);
    const middle = values.length / 2;
    // With an even count these are the two middle places, with an odd one the same place twice: 1
    // and 2 of four values, 1 and 1 of three.
    const expected = values.length === 0 ? 0 : (sorted[Math.ceil(middle) - 1]! + sorted[Math.floor(middle)]!) / 2;
    assert.equal(median(Float64Array.from(values)), expected, `${values}`);
  }
});
