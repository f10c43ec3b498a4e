import assert from 'node:assert/strict';
import { test } from 'node:test';

import { expectNextPage, judgePage, type PageOutcome } from './nextPage.ts';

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

const again = { isSecondLook: true };
const unsure = { isSure: false, expected: 'unlikely' } as const;

for (const [next, when, came, asked] of [
  ['give', 'it has items', 'items'],
  ['giveAgain', 'items have left the list', 'fewer'],
  ['askAgain', 'the list seems to be empty', 'emptyList'],
  ['give', 'the list is still empty', 'emptyList', again],
  ['lookBefore', 'it has no item of the interrupted reading', 'items', unsure],
  ['lookBefore', 'the interrupted reading stopped on a page that is gone', 'missing', unsure],
  ['lookBefore', 'the interrupted reading stopped on a page that is empty now', 'empty', unsure],
  ['failure', 'the site refuses the one on which to go on', 'refused', unsure],
  ['askAgain', 'something else is where to go on', 'else', unsure],
  ['end', 'it is empty, and not sure to be there', 'empty', { expected: 'unlikely' }],
  ['end', 'the last one is shown again', 'repeated', { expected: 'unlikely' }],
  ['askAgain', 'it is missing, and not sure to be there', 'missing', { expected: 'unlikely' }],
  ['end', 'it is still missing', 'missing', { expected: 'unlikely', ...again }],
  ['end', 'the site refuses one behind all that is counted', 'refused', { expected: 'surplus' }],
  ['end', 'something else is behind all that is counted', 'else', { expected: 'surplus' }],
  ['askAgain', 'it is due, but empty', 'empty'],
  ['end', 'it is due, but still empty', 'empty', again],
  ['end', 'it is empty, and sure to be behind the last one', 'empty', { isLast: true }],
  ['failure', 'it is still empty, and says that others follow', 'empty', { ...again, isLast: false }],
  ['askAgain', 'it is due, but another is shown', 'repeated'],
  ['failure', 'it is due, but another is still shown', 'repeated', again],
  ['failure', 'it is due, but still missing', 'missing', again],
  ['failure', 'the site refuses it, as it did several times in a row', 'refused'],
] as [ReturnType<typeof judgePage>, string, PageOutcome, Partial<Parameters<typeof judgePage>[0]>?][]) {
  test(`a requested page leads to ${next} when ${when}`, () => {
    assert.equal(judgePage({ isSure: true, expected: 'due', came, isSecondLook: false, ...asked }), next);
  });
}
