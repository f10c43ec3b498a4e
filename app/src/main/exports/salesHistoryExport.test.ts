/*
 * Covers the way of a sales table from an unchecked payload to a named CSV or PDF file, and the
 * markup that is printed. One valid payload serves as the base, and the tests spread it with a
 * single change or two. The markup is tested on the page text itself, without printing.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';

import { setUserDataFolder } from '../../platform/userData.ts';
import type { SalesExportPayload } from '../../shared/sales.ts';
import { createTestFolder } from '../database/assetDb/testDatabase.ts';
import { createSalesFile } from './salesHistoryExport.ts';
import { createSalesTablePage } from './salesTablePage.ts';

/**
 * Each row has as many cells as there are headings, which the check of the payload demands.
 */
const HISTORY: SalesExportPayload = {
  format: 'csv', title: 'a/b:c', period: 'all', headers: ['Date', 'Earnings'], rows: [['5 Mar', 2.5], ['=1+1', null]],
};

test('a table becomes a file that is named for it', async () => {
  assert.deepEqual(await createSalesFile(HISTORY), {
    name: 'a_b_c-sales.csv', content: '\ufeff"Date","Earnings"\r\n"5 Mar","2.5"\r\n"\'=1+1",""',
  });
  assert.equal((await createSalesFile({ ...HISTORY, title: '' })).name, 'asset-sales.csv');
  // The title is cut to 150 characters before the ending is added.
  assert.equal((await createSalesFile({ ...HISTORY, title: 'x'.repeat(200), rows: [] })).name, `${'x'.repeat(150)}-sales.csv`);
  // This title passes the limit of characters but not that of 220 bytes: at 3 bytes a letter, 73
  // of them take 219, and the odd byte left over is dropped instead of becoming a broken letter.
  assert.equal((await createSalesFile({ ...HISTORY, title: '東'.repeat(150) })).name, `${'東'.repeat(73)}-sales.csv`);
  setUserDataFolder(createTestFolder());
  const { name, content } = await createSalesFile({ ...HISTORY, format: 'pdf' });
  assert.equal(name, 'a_b_c-sales.pdf');
  assert.equal(content.toString('latin1', 0, 5), '%PDF-');
});

test('anything that is no table is refused before the user is asked for a file', async () => {
  // The 25 headings come without rows, so that their number alone is the reason for the refusal;
  // the row with one cell fails against two headings.
  const changes = [{ format: 'xls' }, { headers: [] }, { headers: Array(25).fill('x'), rows: [] }, { rows: [['5 Mar']] }, { rows: null }];
  for (const change of changes) await assert.rejects(createSalesFile({ ...HISTORY, ...change }), { message: 'Invalid sales export' });
});

test('a printed table merges years and quarters, marks changes and holds no markup of its texts', () => {
  const total = ['', '', 'Total 2025', 'US$9', '+0.4%'];
  // The total is row 3, counted from zero. It ends the merged cell of 2025 after three rows, and
  // its own empty cells stay unmerged.
  const page = createSalesTablePage({
    format: 'pdf',
    title: 'sales-table',
    heading: 'A <b> & "c"',
    period: 'all',
    headers: ['Year', 'Quarter', 'Period', 'Total', '%'],
    rows: [
      ['2025', 'Q2', 'Apr', 'US$1', '-3.0%'], ['2025', 'Q1', 'Mar', 'US$1', ''], ['2025', 'Q1', 'Feb', 'US$1', '0.0%'],
      total, ['2024', 'Q1', 'Mar', 'US$1', ''],
    ],
    tablePdf: true,
    monthlyTable: true,
    valueColumns: [3],
    percentColumns: [4],
    yearTotalRows: [3],
    tableColors: { text: 'red', border: 'url(https://example.com)', danger: ' rgb(1 2 3 / 50%) ' },
  }, Buffer.from('logo'));
  // What follows the last `</tr>` is an empty string, which `slice` removes. A change of `0.0%`
  // counts as neither gain nor loss.
  assert.deepEqual(/<tbody>(.*)<\/tbody>/.exec(page)![1]!.split('</tr>').slice(0, -1), [
    '<tr><td class="merged" rowspan="3">2025</td><td class="merged">Q2</td><td>Apr</td><td class="number">US$1</td><td class="number loss">-3.0%</td>',
    '<tr><td class="merged" rowspan="2">Q1</td><td>Mar</td><td class="number">US$1</td><td class="number"></td>',
    '<tr><td>Feb</td><td class="number">US$1</td><td class="number">0.0%</td>',
    '<tr class="total"><td></td><td></td><td>Total 2025</td><td class="number">US$9</td><td class="number gain">+0.4%</td>',
    '<tr><td class="merged">2024</td><td class="merged">Q1</td><td>Mar</td><td class="number">US$1</td><td class="number"></td>',
  ]);
  assert.match(page, /<h1>A &lt;b&gt; &amp; &quot;c&quot;<\/h1>/);
  assert.match(page, /color: red; font-size: 10pt/);
  assert.match(page, /\.loss { color: rgb\(1 2 3 \/ 50%\); }/);
  // The border given above is a `url(...)` and not a plain colour, so the default stands in its
  // place.
  assert.match(page, /border-bottom: 1px solid #dce3eb/);
  assert.match(page, /size: A4 landscape/);
  assert.match(page, /<img src="data:image\/png;base64,bG9nbw=="/);
});
