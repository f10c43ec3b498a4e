/*
 * Builds the keyword file from two rows and compares its name and full text, down to the byte
 * order mark and the quoting.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';

import { createKeywordFile } from './keywordAnalysisExport.ts';

test('the file has a row for each keyword', () => {
  const sea = {
    keyword: 'Sea', assets: 2, soldAssets: 1, soldPercent: 50, downloads: 2, earnings: 15, rpd: 7.5, earningsPerAssetDay: 0.16129,
    agencies: 2, mediaTypes: 1,
  };
  const { name, content } = createKeywordFile([sea, { ...sea, keyword: '=1+1' }], new Date('2026-03-18T23:00:00Z'));
  assert.equal(name, 'keyword-analysis-2026-03-18.csv');
  // `mediaTypes` has no column. The apostrophe before `=1+1` makes a spreadsheet take it for text.
  // A line break at the end would add an empty string here.
  assert.deepEqual(String(content).split('\r\n'), [
    '\ufeff"Keyword","Assets","Sold assets","Sold %","Downloads","Earnings USD","RPD USD","Earnings per asset-day USD","Agencies"',
    '"Sea","2","1","50","2","15","7.5","0.16129","2"',
    `"'=1+1","2","1","50","2","15","7.5","0.16129","2"`,
  ]);
  assert.throws(() => createKeywordFile(null as never), { message: 'Invalid keyword export.' });
});
