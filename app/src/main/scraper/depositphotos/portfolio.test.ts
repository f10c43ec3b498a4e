import assert from 'node:assert/strict';
import { test } from 'node:test';

import { buildAccountSummary } from './accountSummary.ts';
import { site, type TypeTabs } from './page.ts';
import { buildPortfolioSnapshot, buildRecord, updateRecord } from './portfolio.ts';

const tabs: TypeTabs = {
  image: 'Images (1,120)', png: 'PNG ( 3 )', vector: 'Vectors (0)', video: '4K Videos (7 files)', audio: 'Audio (2)', models: '3D (9)',
};

test('the type tabs count the portfolio, and a changed page does not pass for an empty one', () => {
  assert.deepEqual(buildPortfolioSnapshot(tabs, 'now'), {
    total: 1132, photos: 1123, videos: 7, vectors: 0, illustrations: 0, scrapedAt: 'now',
  });
  assert.throws(() => buildPortfolioSnapshot({ video: tabs.video! }, 'now'), {
    message: 'Depositphotos portfolio counts: image tab not found',
  });
  assert.throws(() => buildPortfolioSnapshot({ image: 'Images 12' }, 'now'), {
    message: 'Depositphotos portfolio counts: count missing in tab',
  });
});

test('the account is the one that the list of files names, or else the page with the balance', () => {
  const files = { balance: '', links: ['/portfolio-tips.html', '/portfolio-77.html'], name: '' };
  const earnings = { balance: '$1,234.56', links: ['/portfolio-78.html'], name: 'Ada' };
  const known = {
    contributorId: '77', contributorName: null, publicProfileUrl: `${site.origin}/portfolio-77.html`,
    availableEarnings: 1234.56, currency: 'USD', scrapedAt: 'now',
  };
  assert.deepEqual(buildAccountSummary(files, earnings, 'now'), known);
  const other = { ...known, contributorId: '78', contributorName: 'Ada', publicProfileUrl: `${site.origin}/portfolio-78.html` };
  for (const list of [null, { ...files, links: [] }]) assert.deepEqual(buildAccountSummary(list, earnings, 'now'), other);
  const unknown = { ...known, contributorId: null, publicProfileUrl: null, availableEarnings: null };
  assert.deepEqual(buildAccountSummary({ ...files, links: [] }, null, 'now'), unknown);
});

test('an item is what its details and its row tell', () => {
  const row = {
    id: '5', cells: ['', 'Heron', 'June 5, 2026', '1,204', '12', '$3.60', ''], thumb: '/5.jpg', type: 'image',
  };
  const item = {
    title: '', filename_orig: 'Depositphotos_5_heron.jpg', keywords: [{ keyword_name: 'bird' }, {}], is_editorial: 'yes',
  };
  const listed = updateRecord(null, row);
  const record = buildRecord(item, listed);
  assert.deepEqual(record, {
    sourceId: '5', title: null, description: null, filename_orig: 'Depositphotos_5_heron.jpg', type: 'image', status: null,
    width: null, height: null, isEditorial: true, keywords: ['bird'], thumbnail: `${site.origin}/5.jpg`, itemUrl: `${site.origin}/5`,
    onlineDate: '2026-06-05', views: 1204, downloads: 12, earned: 3.6, revenueShare: null, listTitle: 'Heron',
  });
  assert.deepEqual([listed.title, updateRecord(record, row)], ['Heron', record]);
  const renamed = updateRecord(record, { ...row, cells: row.cells.with(1, 'Egret') });
  assert.equal(renamed.title, 'Egret');
  // The site has lost its name.
  const { title, filename_orig: name } = buildRecord({ title: 'Egret' }, renamed);
  assert.deepEqual([title, name], ['Egret', 'Depositphotos_5_heron.jpg']);
});
