import assert from 'node:assert/strict';
import { test } from 'node:test';

import { systemClock } from '../../common/clock.ts';
import { createTestPage } from '../pages/testPage.ts';
import { createDayDialog, type ProductTable, getTableSettledMs, getTabsSettledMs, parseProductTab } from './dayDialog.ts';
import { readMonthlyRows } from './earningsPage.ts';
import type { ProductAssetRow } from './earningsRecords.ts';
import { createPatience } from './tables.ts';

test('the tabs of a day are those that the month\'s table announces, or stay and are not those of another day', () => {
  const { rows: [row] } = readMonthlyRows([['3/7/2025', '5', '$2.00', '$1.00', '$1.00', ...Array(12).fill('-')]], '2025-03');
  const getMs = (...texts: string[]) => getTabsSettledMs(texts.flatMap(text => parseProductTab(text) ?? []), row!, false, 900);
  assert.equal(getMs('Subscriptions (4)', 'On demand (1)', 'Clip packs (0)'), 100);
  assert.equal(getMs('Subscriptions (5)', 'On demand (0)'), 900);
  assert.equal(getMs('Subscriptions (3)', 'On demand (1)', 'Clip packs (1)'), 900);
  assert.equal(getMs('Subscriptions (4)', 'On demand (2)'), 900);
  assert.equal(getTabsSettledMs([parseProductTab('Subscriptions (6)')!], row!, true, 900), null);
  assert.equal(getMs('Subscriptions'), null);
  assert.deepEqual(parseProductTab('Single & other (1,234)'), {
    label: 'Single & other', count: 1234,
    product: { label: 'Single & other', key: 'single_image_and_other', column: 'singleImageAndOther' },
  });
  assert.deepEqual(parseProductTab('Holograms (1)'), { label: 'Holograms', count: 1, product: null });
});

const createRow = (sourceAssetId: string, dailyProductDownloads: string): ProductAssetRow => ({
  sourceAssetId, assetType: 'Image', dailyProductDownloads, dailyProductEarnings: '$0.10', thumbnailUrl: null,
  publicUrl: null,
});
const table: ProductTable = {
  rows: [createRow('1', '2'), createRow('2', '1')],
  tab: 'Enhanced (3)',
  currentPage: 1,
  hasNextPage: false,
  isLoading: false,
  isEmptyShown: false,
  answer: 'good',
};
for (const [situation, changes, wanted, isOld, settledMs] of [
  ['what its tab announces and the month has', {}, {}, false, 0],
  ['fewer downloads', { tab: 'Enhanced (4)' }, {}, false, 1500],
  ['fewer downloads, before an answer', { tab: 'Enhanced (4)', answer: null }, {}, false, null],
  ['fewer downloads, in rows that were shown for another one', { tab: 'Enhanced (4)' }, {}, true, null],
  ['the sign that there are no rows, again', { rows: [], isEmptyShown: true }, {}, true, 1500],
  ['no rows and no such sign', { rows: [] }, {}, false, null],
  ['fewer downloads, and a further page', { tab: 'Enhanced (4)', hasNextPage: true }, {}, false, 150],
  ['another amount than the month has', {}, { amount: 0.5 }, false, 900],
  ['the tab of another product', { tab: 'Enhanced video (3)' }, {}, false, null],
  ['rows that were shown for another one', {}, {}, true, 900],
  ['rows that were shown for another one, and a rounded amount', {}, { amount: 0.22 }, true, 900],
  ['rows that were shown for another one, and another amount', {}, { amount: 0.5 }, true, null],
  ['rows that were shown for another one, while it loads', { isLoading: true }, {}, true, null],
  ['another page', { currentPage: 1 }, { page: 2 }, false, null],
] as [string, Partial<ProductTable>, object, boolean, number | null][]) {
  test(`a product's table is there with ${situation}: ${settledMs}`, () => {
    const wantedTable = { label: 'Enhanced', page: 1, amount: 0.2, ...wanted };
    assert.equal(getTableSettledMs({ ...table, ...changes }, wantedTable, isOld, 900), settledMs);
  });
}

test('a page that was turned while the dialog began anew is turned again, and no other', async () => {
  const label = 'Subscriptions';
  let clicks = 0;
  let [currentPage, rowsPage] = [1, 1];
  const createButton = (): object => ({
    dataset: {},
    click: () => {
      clicks += 1;
      if (clicks === 1) button = createButton();
      // The number of the next page comes late, and its rows later.
      else {
        setTimeout(() => { currentPage = 2; }, 20);
        setTimeout(() => { rowsPage = 2; }, 400);
      }
    },
  });
  let button = createButton();
  const row = { sourceAssetId: '7', dailyProductDownloads: '1', dailyProductEarnings: '$0.10' };
  const page = createTestPage(() => ({ document: { querySelector: () => button }, performance: { clearResourceTimings() {} } }), {
    clickTab: () => true,
    extractCurrentProductPage: () => ({
      rows: [{ ...row, sourceAssetId: String(rowsPage) }], currentPage, hasNextPage: currentPage === 1, tab: `${label} (2)`,
    }),
  });
  await page.load('https://site.example');
  const dialog = createDayDialog(page, systemClock, createPatience());
  await dialog.selectProductTab(label, 0.1);
  const table = await dialog.clickNextProductPage(label, 2);
  assert.deepEqual([table.currentPage, table.rows[0]!.sourceAssetId, clicks], [2, '2', 2]);
});
