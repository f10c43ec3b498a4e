import assert from 'node:assert/strict';
import { test } from 'node:test';

import { expectNextPage } from './nextPage.ts';

for (const [next, what, lengths, total, isLast, pageSize] of [
  ['due', 'nothing has been shown', [], null],
  ['none', 'the last page was empty', [10, 0], 30, false],
  ['none', 'the last page says so, whatever is counted', [10, 10], 30, true],
  ['none', 'the pages have room for more than is counted', [10, 10, 5], 25],
  ['none', 'nothing is counted, and the last page is shorter than another', [10, 9], null],
  ['none', 'nothing is counted, and the last page is shorter than a full one', [9], 0, undefined, 10],
  ['surplus', 'the pages have room for just what is counted', [10, 10], 20],
  ['surplus', 'one of so many lacks a row', [10, 9], 20],
  ['surplus', 'the count is right, but another page is to follow', [10, 10], 20, false],
  ['surplus', 'more is shown than counted, to the end of a full page', [10, 10], 15],
  ['unlikely', 'neither a count nor the page tells', [10, 10], null],
  ['unlikely', 'more is counted, but the last page was short', [10, 10, 5], 55],
  ['unlikely', 'hardly anything is missing', [10, 10], 23],
  ['unlikely', 'no more is missing than a row of each page', [10, 10, 10, 10, 10], 55, false],
  ['due', 'more is counted', [10, 10], 24],
  ['due', 'only the page says that another one follows', [10, 9], null, false],
  ['due', 'another one follows, and more is shown than counted', [10, 10], 15, false],
] as [string, string, number[], number | null, boolean?, number?][]) {
  test(`the next page is ${next} when ${what}`, () => {
    assert.equal(expectNextPage({ lengths, total, isLast, pageSize }), next);
  });
}
