/*
 * Checks keyword analysis from stored records to finished figures: table, details, cloud, monthly
 * leaders, seasons and export. All tests share one database and one repository and run from top to
 * bottom. Each builds on the records that earlier ones stored, so moving a test or adding a sale
 * changes the figures expected further down.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';

import { sellAtAdobe } from '../../../../../tests/sites/records/adobe.ts';
import type { KeywordQuery, KeywordSort } from '../../../shared/keywords.ts';
import { openTestDatabase } from '../../database/assetDb/testDatabase.ts';
import { storeRecords } from '../../database/testStore.ts';
import { createKeywordAnalysisRepository } from './index.ts';
import { findSeason } from './seasonality.ts';

const db = openTestDatabase();
/**
 * Months count from 0 in `Date.UTC`, so the clock stands at 18 March 2026. With no sales stored,
 * the latest month 2 and the history year 2026 can come only from it.
 */
const repository = createKeywordAnalysisRepository(db, () => Date.UTC(2026, 2, 18, 9));
const { getKeywordAnalysis, getKeywordDetails, getKeywordExport, getKeywordSeasonality } = repository;

const all: KeywordQuery = { salesPeriod: 'all', minimumAssets: 1 };
/**
 * The spread comes last, so a query with its own `minimumAssets` replaces the 1.
 */
const list = (query: KeywordQuery) => getKeywordAnalysis({ minimumAssets: 1, ...query }).rows.map(({ keyword }) => keyword);

test('without sales there is a table of nothing', () => {
  // Page 7 does not exist in an empty table; the answer falls back to page 1 of 1.
  const { cloudPeriod, cloud, monthly, pagination } = getKeywordAnalysis({ page: 7 });
  assert.deepEqual([cloudPeriod, cloud, monthly.years, monthly.selectedYear, monthly.latestMonth], ['year', [], [], 'all', 2]);
  assert.deepEqual(pagination, { page: 1, pageSize: 25, total: 0, pageCount: 1 });
  const { months, history, ...season } = getKeywordSeasonality({ keyword: 'sea' });
  assert.deepEqual([months.length, history.map(({ year }) => year)], [12, [2026]]);
  assert.deepEqual(season, {
    keyword: 'sea', matchedAssets: 0, metric: 'downloads', peakMonth: null, seasonStart: null,
    recommendedUploadMonth: null, firstSale: null, historyYears: 1,
  });
  // An object without database methods must be refused when the repository is made, not at the
  // first question.
  assert.throws(() => createKeywordAnalysisRepository({} as typeof db), {
    message: 'Keyword analysis requires an open database.',
  });
});

test('keywords have the figures of all items that carry them', async () => {
  // The three spellings of the first item must count as one keyword and the empty string as none.
  // The amounts -5 and 0 must not become downloads. The 50 for `1.jpg` fits two items and must
  // reach neither, and the 70 of the other payment must not be credited to `beach.jpg`.
  await storeRecords('adobe', {
    items: [
      { id: 1, originalName: 'beach.jpg', creationDate: '2024-02-01', keywords: ['Sea', ' sea ', ',SEA.', 'sky', ''] },
      { id: 2, originalName: 'wave.mov', creationDate: '2022-05-01', assetType: 'Video', keywords: [{ name: 'sea' }, { text: 'wave' }] },
      { id: 3, originalName: 'robot.jpg', isGenTech: true, keywords: ['robot', { keyword: 'sky' }] },
      { id: 4, originalName: '1.jpg', creationDate: '2020-01-01', keywords: ['number'] },
      { id: 5, originalName: '1.jpg', creationDate: '2020-01-01', keywords: ['number'] },
      { id: 6, originalName: 'bare.jpg', creationDate: '2024-03-01' },
    ],
    sales: [
      sellAtAdobe(1, '2024-03-10T15:00:00Z', 10), sellAtAdobe(1, '2024-02-20', 5), sellAtAdobe(1, '2024-03-09', -5), sellAtAdobe(1, '2024-03-09', 0),
      // Sold under an id that the agency no longer lists: the name tells the item unless it has several of that name.
      sellAtAdobe(91, '2023-03-01', 2, { originalName: 'Wave.MOV' }), sellAtAdobe(92, '2024-03-01', 50, { originalName: '1.jpg' }),
      sellAtAdobe('__adobe_other_payment__', '2024-03-10', 70, { originalName: 'beach.jpg' }),
    ],
  });
  await storeRecords('shutterstock', {
    items: [{ sourceId: 1, originalFilename: 'beach.jpg', uploadedDate: '2024-03-01', keywords: ['sea'] }],
  });

  // Without a period the table covers the year of the latest sale, 2024. The keyword is on three
  // items, one of which sold: 10 + 5 = 15 over two downloads gives 7.5 each, and 15 over 39 + 70 +
  // 10 = 119 days gives 0.12605.
  const { rows, summary, filters } = getKeywordAnalysis({ minimumAssets: 1 });
  assert.deepEqual(rows[0], {
    keyword: 'Sea', assets: 3, soldAssets: 1, soldPercent: 33.3, downloads: 2, earnings: 15, rpd: 7.5,
    // 39 days since 1 February, 70 since the year began, 10 since 1 March.
    earningsPerAssetDay: 0.126050, agencies: 2, mediaTypes: 2,
  });
  // Five items at the first agency and one at the second have keywords; `bare.jpg` has none and is
  // not counted.
  assert.deepEqual(summary, { assets: 6, keywords: 5, eligibleKeywords: 5 });
  assert.deepEqual([filters.salesPeriod, filters.minimumAssets, filters.sort], ['year', 1, 'earnings']);
  // All time adds the 2 of March 2023, which reached the video through its name in spite of the
  // different case.
  assert.equal(getKeywordAnalysis(all).rows[0]!.earnings, 17);

  const details = getKeywordDetails({ ...all, keyword: ' SEA ' })!;
  assert.deepEqual(details.byAgency.map(({ label, assets, earnings }) => [label, assets, earnings]), [
    ['Adobe Stock', 2, 17], ['Shutterstock', 1, 0],
  ]);
  assert.deepEqual(details.byMedia.map(({ key, earnings }) => [key, earnings]), [['image', 15], ['video', 2]]);
  assert.deepEqual(details.byUploadYear.map(({ label, assets }) => [label, assets]), [['2024', 2], ['2022', 1]]);
  // `sky` is on two items, but only one of them also has `sea`.
  assert.deepEqual(details.related.map(({ keyword, assets }) => [keyword, assets]), [['sky', 1], ['wave', 1]]);
  assert.deepEqual(getKeywordDetails({ keyword: 'robot' })!.byUploadYear.map(({ label }) => label), ['Unknown']);
  // No item is stored for this agency, so there is nothing to describe.
  assert.equal(getKeywordDetails({ keyword: 'sea', status: 'unsold', agency: 'pond5' }), null);
});

// The spelling shown follows the chosen items: the second agency has only `sea`. An upload period
// of one year keeps items from early 2024 although the clock says 2026, so it cannot count from
// the clock. A minimum of 0 empties the table even though `Sea` has three items, while -3 still
// lists `robot` with its single one.
test('choices narrow the table', () => {
  for (const [query, keywords] of [
    [{ search: ' SE' }, ['Sea']],
    [{ agency: 'shutterstock' }, ['sea']],
    [{ media: 'video' }, ['sea', 'wave']],
    [{ media: 'ai-image' }, ['robot', 'sky']],
    [{ status: 'sold' }, ['Sea', 'sky']],
    [{ uploadPeriod: '1y' }, ['Sea', 'sky']],
    [{ minimumAssets: 2 }, ['Sea', 'sky', 'number']],
    [{ minimumAssets: 0 }, []],
    [{ minimumAssets: -3, search: 'robot' }, ['robot']],
    // A period that ends before it begins has no beginning.
    [{ salesPeriod: 'custom', from: '2024-01-01', to: '2023-12-31', status: 'sold' }, ['sea', 'wave']],
    [{ salesPeriod: 'month', status: 'sold', sort: 'keyword', direction: 'asc' }, ['Sea', 'sky']],
  ] satisfies [KeywordQuery, string[]][]) {
    // The query serves as the message, so a failure names its case.
    assert.deepEqual(list(query), keywords, JSON.stringify(query));
  }
  const sorted = (sort: KeywordSort, direction?: 'asc') => list({ sort, direction });
  // Equal counts stay in alphabetical order in both directions: `number` comes before `sky` here
  // and in the ascending list, too.
  assert.deepEqual(sorted('assets'), ['Sea', 'number', 'sky', 'robot', 'wave']);
  assert.deepEqual(sorted('assets', 'asc'), ['robot', 'wave', 'number', 'sky', 'Sea']);
});

test('the cloud shows the week of the latest sale, or the month or year when nothing with keywords sold in it', async () => {
  // Puts the period and each word with its weight into one flat list. The first reading asks for
  // unsold items and still expects words, so the status must not narrow the cloud.
  const read = (query: KeywordQuery) => {
    const { cloudPeriod, cloud } = getKeywordAnalysis(query);
    return [cloudPeriod, ...cloud.map(({ keyword, weight }) => `${keyword} ${weight}`)];
  };
  // 10 March 2024 is a Sunday.
  assert.deepEqual(read({ status: 'unsold', cloudWeight: 'earnings' }), ['week', 'Sea 10', 'sky 10']);
  // Stores a payout, which moves the day of the latest sale but adds no download to any keyword.
  const payOut = (transactionId: number, saleDate: string) => storeRecords('shutterstock', {
    sales: [{ transactionId, sourceAssetId: '1', saleDate, earnings: 2, currencyCode: 'USD', transactionType: 'Payout' }],
  });
  // The week of 18 March holds only the payout, so the month answers with the one sale of 10
  // March.
  await payOut(1, '2024-03-18');
  assert.deepEqual(read({}), ['month', 'Sea 1', 'sky 1']);
  // April holds only a payout as well. The year then finds the sales of 20 February and 10 March,
  // hence a weight of 2.
  await payOut(2, '2024-04-01');
  assert.deepEqual(read({}), ['year', 'Sea 2', 'sky 2']);
});

test('each month has its leaders, held against the items that were online in it', () => {
  // Months count from 0, so the latest month 3 is April, which the payout of the test before
  // brought about. Over all years, March adds up 2023 and 2024: two of four items sold, 10 + 2 =
  // 12, and 12 / 4 = 3 per item.
  const { years, selectedYear, latestMonth, leaders } = getKeywordAnalysis({ leaderYear: 'all' }).monthly;
  assert.deepEqual([years, selectedYear, latestMonth], [[2024, 2023], 'all', 3]);
  assert.deepEqual(leaders.slice(0, 4).map(({ downloads }) => downloads), [0, 1, 2, 0]);
  // March has come once for the photo, once at the second agency, and twice for the video.
  assert.deepEqual(leaders[2]!.rows[0], {
    keyword: 'Sea', assets: 4, soldAssets: 2, soldPercent: 50, downloads: 2, earnings: 12, rpd: 6, rpi: 3, agencies: 2,
  });
  // Reads March, at place 2, of the asked year.
  const inYear = (leaderYear: string | number) => {
    const { selectedYear: year, leaders: months } = getKeywordAnalysis({ leaderYear }).monthly;
    return [year, ...months[2]!.rows.map(({ keyword, assets, earnings }) => `${keyword} ${assets} ${earnings}`)];
  };
  // The year may come as text. In March 2023 only the video was online, so each of its keywords
  // has one item.
  assert.deepEqual(inYear('2023'), [2023, 'sea 1 2', 'wave 1 2']);
  // A year without sales gives way to the newest one that has them.
  assert.deepEqual(inYear(1999), [2024, 'Sea 3 10', 'sky 1 10']);
});

test('a keyword has a season', () => {
  const { months, history, firstSale, matchedAssets } = getKeywordSeasonality({ keyword: 'Sea', metric: 'rate' });
  // The first sale is that of the video, made under an id that is no longer listed.
  assert.deepEqual([matchedAssets, firstSale, history.map(({ year }) => year)], [3, '2023-03-01', [2024, 2023]]);
  // The rate is the share of online items that sold: 2 of 4 is 50 percent over both years, and 1
  // of 1 is 100 percent in March 2023.
  assert.deepEqual(months[2], { month: 2, downloads: 2, earnings: 12, soldAssets: 2, assetsOnline: 4, rate: 50 });
  assert.deepEqual(history[1]!.months[2], { month: 2, downloads: 1, earnings: 2, soldAssets: 1, assetsOnline: 1, rate: 100 });
  // May 2024 lies after the latest sale, so no item counts as online in it.
  assert.equal(history[0]!.months[4]!.assetsOnline, 0);

  // Places are months from 0, and the upload is advised two months before the season starts. In
  // the second case the peak of 9 occurs twice and the earlier month wins; its season begins in
  // December, so the search wraps round the year. In the third the other months are level, and the
  // start goes back as far as the month after the peak. Without any values there is no season.
  for (const [values, peakMonth, seasonStart, recommendedUploadMonth] of [
    [[0, 0, 1, 3, 8, 10, 4, 0, 0, 0, 0, 0], 5, 3, 1],
    [[9, 0, 0, 0, 9, 0, 0, 0, 0, 0, 0, 2], 0, 11, 9],
    [[5, 5, 5, 9, 5, 5, 5, 5, 5, 5, 5, 5], 3, 4, 2],
    [[0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0], null, null, null],
  ] as const) {
    assert.deepEqual(findSeason(values), { peakMonth, seasonStart, recommendedUploadMonth });
  }
});

test('the rows of the file are all keywords by earnings, whatever the table shows', async () => {
  // A keyword that looks like a formula must come through as plain text, and without sales it
  // still gets a row.
  await storeRecords('adobe', { items: [{ id: 7, creationDate: '2024-03-01', keywords: ['=1+1'] }] });
  // Page, page size and sorting must have no effect here, but the upload period still filters:
  // `robot` has no upload date, and `wave` and `number` are too old.
  const rows = getKeywordExport({ minimumAssets: 1, pageSize: 25, page: 3, sort: 'keyword', uploadPeriod: '1y' });
  assert.deepEqual(rows.map(({ keyword, earnings }) => `${keyword} ${earnings}`), ['Sea 15', 'sky 15', '=1+1 0']);
});
