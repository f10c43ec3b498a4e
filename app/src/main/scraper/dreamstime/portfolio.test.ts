import assert from 'node:assert/strict';
import { test } from 'node:test';

import { buildAccountSummary } from './accountSummary.ts';
import { buildItemDetails, buildPublicDetails, buildRecord, parseSize, type PublicPage } from './itemPages.ts';
import { parseListTotal, parsePageCount, site } from './page.ts';
import { updateRecord } from './portfolio.ts';

const publicPage: PublicPage = {
  description: 'A grey heron.', keywords: 'heron, bird,,', uploadDate: '2024-03-05T08:00:00Z',
  stamp: 'Royalty-Free Stock Photo',
  licenses: [{ code: 'u-el', isDisabled: false }, { code: 'sr-el', isDisabled: true }, { code: '', isDisabled: false }],
  sizes: [
    { name: 'HD', text: '1280x720px 141.7MB mp4' },
    { name: 'Full HD', text: '1920 x 1080 px 25.5MB MOV' },
    { name: 'Master', text: '1920x1080px 2.1GB mov' },
    { name: 'Unknown', text: '' },
  ],
};
const imageUrl = `${site.origin}/heron-image12`;

test('an item is what its row, its statistics and its public page tell', () => {
  const row = {
    id: '12', title: 'Heron', url: imageUrl, thumb: '/12.jpg', meta: 'Level 3 | 1,204 downloads',
    info: 'File ID: 12 Uploaded: 05 March 2024 | Extended licenses | online since: 12 March 2024',
  };
  const details = buildItemDetails(['Original\u00a0filename was: heron 1.jpg', 'Download Excel', 'Heron', 'A grey…'])!;
  const whole = buildRecord(updateRecord(null, row), details, publicPage);
  assert.deepEqual(whole, {
    sourceId: '12', title: 'Heron', description: 'A grey heron.', filename_orig: 'heron 1.jpg', thumbnail: '/12.jpg',
    uploadDate: '2024-03-05', onlineDate: '2024-03-12', downloads: 1204, level: 3, itemUrl: imageUrl,
    keywords: ['heron', 'bird'], licenseStamp: 'Royalty-Free Stock Photo', isEditorial: false, extendedLicenses: ['u-el'],
    extendedLicensesUnavailable: ['sr-el'], publicUploadDate: '2024-03-05',
  });

  // The item is listed before it has a public page.
  const bare = buildRecord(updateRecord(null, { ...row, meta: '', info: 'File ID: 12' }), details, null);
  const { description, keywords, isEditorial, downloads, onlineDate } = bare;
  assert.deepEqual([description, keywords, isEditorial, downloads, onlineDate], ['A grey…', [], null, null, null]);
  const nameless = buildItemDetails(['Original filename was:', 'Heron', 'A grey…']);
  assert.deepEqual(nameless, { filename: null, description: 'A grey…' });
  const below = buildItemDetails(['Original filename was:', 'heron 1.jpg', 'Heron', 'A grey…']);
  assert.deepEqual(below, details);
  assert.equal(buildItemDetails(['No such file']), null);

  // What the site refuses or leaves blank this time, it can tell later, or has told before.
  const known = buildRecord(updateRecord(null, row), details, undefined);
  assert.deepEqual([known.filename_orig, known.description, known.keywords], ['heron 1.jpg', 'A grey…', undefined]);
  assert.deepEqual(buildRecord(known, undefined, publicPage), whole);
  assert.deepEqual(buildRecord(whole, nameless!, { ...publicPage, description: null, keywords: '' }), whole);
});

test('only a video has the size of its largest variant', () => {
  const video = buildPublicDetails({ ...publicPage, stamp: 'Editorial Stock Footage' }, imageUrl);
  const { isEditorial, width, height, fileSizeBytes, fileFormat, videoVariant } = video;
  assert.deepEqual(
    [isEditorial, width, height, fileSizeBytes, fileFormat, videoVariant],
    [true, 1920, 1080, 2_254_857_830, 'mov', 'Master'],
  );
  assert.equal(buildPublicDetails({ ...publicPage, sizes: [] }, `${site.origin}/heron-video12`).width, null);
  assert.equal(buildPublicDetails({ ...publicPage, stamp: 'Stock Photo' }, imageUrl).isEditorial, null);
  assert.deepEqual(parseSize(publicPage.sizes[1]!), {
    width: 1920, height: 1080, fileSizeBytes: 26_738_688, fileFormat: 'mov', videoVariant: 'Full HD',
  });
});

test('the account summary has the counts of all lists, or null, and names the contributor', () => {
  const entries = { 'CURRENT EARNINGS': '$1,234.50', 'ONLINE FILES': '1,450', 'REFUSED FILES': '0' };
  assert.deepEqual(buildAccountSummary({ memberId: '77', name: '', entries }, 'now'), {
    contributorId: '77', contributorName: null, publicProfileUrl: null, availableEarnings: 1234.5, currency: 'USD',
    onlineFiles: 1450, pendingFiles: null, refusedFiles: 0, unfinishedFiles: null, scrapedAt: 'now',
  });
  for (const [text, balance] of [['$12.345', 12.345], ['$1,234', 1234], ['1.234,50 $', 1234.5], ['0,50 $', 0.5]] as const) {
    const summary = buildAccountSummary({ memberId: '77', name: '', entries: { 'CURRENT EARNINGS': text } }, 'now');
    assert.equal(summary.availableEarnings, balance, text);
  }
  assert.throws(() => buildAccountSummary({ memberId: 'ada', name: null, entries }, 'now'), /contributor id not found$/);
});

test('counters read with and without thousands', () => {
  const texts = ['Showing 1 - 20 of 1,245 images', 'Showing 1-3 of 3 files', '1 of 13 pages', '1 of 1 page', '2 of 3 pagesNext', 'page 2'];
  assert.deepEqual(texts.map(parseListTotal), [1245, 3, null, null, null, null]);
  assert.deepEqual(texts.map(parsePageCount), [null, null, 13, 1, 3, null]);
});
