/*
 * Takes the upload stats repository from stored items and sales to the finished report, with the
 * clock standing at 09:00 UTC on 18 March 2026. The tests share one database and need their order:
 * the first expects it empty, the second fills it with Adobe and Shutterstock records, the next
 * ones read those, and the last adds Getty items. One more dated item in the second test would
 * therefore shift the counts expected further down.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';

import { sellAtAdobe } from '../../../../../tests/sites/records/adobe.ts';
import type { UploadStatsQuery } from '../../../shared/uploadStats.ts';
import { openTestDatabase } from '../../database/assetDb/testDatabase.ts';
import { storeRecords } from '../../database/testStore.ts';
import { createUploadStatsRepository } from './index.ts';

const db = openTestDatabase();
// A Wednesday.
const { getUploadStats } = createUploadStatsRepository(db, () => Date.UTC(2026, 2, 18, 9));

/**
 * The sale may lie before the upload. That does no harm, since sales are added up over all time
 * without a look at their date.
 */
const sell = (id: number | string, amount: number, more = {}) => sellAtAdobe(id, '2026-03-01', amount, more);

const listPerformance = (query: UploadStatsQuery) => getUploadStats(query).performance.rows.map(row =>
  [row.period, row.uploaded, row.sold, row.downloads, row.earnings, row.medianDailyEarningsPerSoldAsset]);

test('without uploads every chart is there, and empty', () => {
  const { main, calendar, content, performance } = getUploadStats({ period: 'all', contentPeriod: 'all' });
  // With no batch the earliest day is Infinity, so "all" falls back to the first of the current
  // month. Each of the six agencies still has its series.
  assert.deepEqual([main.start, main.end, main.series.length], ['2026-03-01', '2026-03-18', 6]);
  assert.deepEqual(main.series[0]!.points, [{ key: '2026-03', value: 0 }]);
  // Percentages divide by at least 1, so no uploads give 0 and not NaN, whereas a median without
  // sold items is null.
  assert.deepEqual([main.summary.soldPercent, main.summary.medianDailyEarningsPerSoldAsset], [0, null]);
  assert.deepEqual([calendar.year, calendar.years, content.periods.map(({ key }) => key)], [2026, [], ['2026-03']]);
  assert.deepEqual(performance.rows, []);
  assert.throws(() => createUploadStatsRepository({} as typeof db), {
    message: 'Upload stats repository requires an open database.',
  });
});

test('uploads are counted with all that they have brought since', async () => {
  // Six of these nine count: 7 has no day, 8 was rejected, and 9 is too early. Items 5 and 6 share
  // a name, so the sale of 100 under the unlisted id 16 can't be given to either. What is left for
  // 2024 is 7 dollars over the 443 days since item 5 was uploaded.
  await storeRecords('adobe', {
    items: [
      { id: 1, originalName: 'beach.jpg', creationDate: '2026-03-08' },
      { id: 2, originalName: 'shoot/Fjord.jpg', creationDate: '2026-03-18' },
      { id: 3, originalName: 'given.jpg', creationDate: '2026-03-08' },
      { id: 4, originalName: 'unsold.eps', isGenTech: true, creationDate: '2025-07-01' },
      { id: 5, originalName: '1.jpg', creationDate: '2024-12-30' },
      { id: 6, originalName: '1.jpg', creationDate: '2024-12-31' },
      { id: 7, originalName: 'no day.jpg' },
      { id: 9, originalName: 'epoch.jpg', creationDate: '1970-01-01' },
      { id: 8, originalName: 'rejected.jpg', creationDate: '2026-03-08', status: 'Rejected' },
    ],
    sales: [
      sell(1, 20), sell(1, -5, { saleDate: 'unknown day' }), sell(3, 0),
      // Two sales of one item that the agency lists under another id by now; only the second names its file.
      sell(17, 1), sell(17, 3, { originalName: 'fjord.JPG' }),
      sell(5, 7), sell(16, 100, { originalName: '1.jpg' }),
      sell('__adobe_other_payment__', 50, { originalName: 'beach.jpg' }),
    ],
  });
  // The same file name at another agency is an upload of its own, and Adobe's sales don't count
  // for it. So 2026 has four uploads, of which three sold.
  await storeRecords('shutterstock', {
    items: [{ id: 1, originalFilename: 'beach.jpg', uploadedDate: '2026-03-08', isGenTech: true }],
  });

  // 15 dollars in ten days, after a refund, 4 on the day of the upload, and nothing.
  assert.deepEqual(listPerformance({ granularity: 'year' }), [
    ['2026', 4, 3, 4, 19, 1.5], ['2025', 1, 0, 0, 0, null], ['2024', 2, 1, 1, 7, 7 / 443],
  ]);
  // Periods without uploads have no row, here the first half of 2025, and the newest comes first.
  assert.deepEqual(listPerformance({ granularity: 'half-year' }).map(([period]) => period), ['2026-H1', '2025-H2', '2024-H2']);
  assert.deepEqual(listPerformance({ granularity: 'quarter' }).map(([period]) => period), ['2026-Q1', '2025-Q3', '2024-Q4']);
  // The generated unsold.eps of July 2025 is listed because "photo" also takes in "AI photo".
  // March has three uploads and not four, since Shutterstock's is filtered out.
  assert.deepEqual(listPerformance({ performanceMedia: 'photo', performanceAgency: 'adobe' }).map(([period, count]) => [period, count]), [
    ['2026-03', 3], ['2025-07', 1], ['2024-12', 2],
  ]);
  assert.deepEqual(listPerformance({ performanceMedia: 'video' }), []);
});

test('the history goes by months, by weeks from Monday, or by days, and ends today', () => {
  const describe = (query: UploadStatsQuery) => {
    const { start, end, series, summary } = getUploadStats(query).main;
    const { points } = series[0]!;
    return [start, end, points[0]!.key, points.at(-1)!.key, points.length, series.length, summary.uploaded];
  };
  assert.deepEqual(describe({}), ['2025-04-01', '2026-03-18', '2025-04', '2026-03', 12, 6, 5]);
  // Going back 89 days from 18 March leads to Friday, 19 December, whose week began on Monday the
  // 15th. The first key is thus earlier than the start, and the week of 16 March is the 14th.
  assert.deepEqual(describe({ period: '3m' }), ['2025-12-19', '2026-03-18', '2025-12-15', '2026-03-16', 14, 6, 4]);
  assert.deepEqual(describe({ period: '30d' }), ['2026-02-17', '2026-03-18', '2026-02-17', '2026-03-18', 30, 6, 4]);
  // Shutterstock got its only file in March 2026, yet the range begins with Adobe's first upload.
  // December 2024 to March 2026 makes 16 months.
  assert.deepEqual(describe({ period: 'all', agency: 'shutterstock' }),
    ['2024-12-30', '2026-03-18', '2024-12', '2026-03', 16, 1, 1]);
  const { points } = getUploadStats({ period: '3m', agency: 'adobe' }).main.series[0]!;
  // 8 March 2026 is a Sunday, so its two Adobe uploads belong to the week of Monday the 2nd.
  assert.deepEqual(points.filter(({ value }) => value > 0), [{ key: '2026-03-02', value: 2 }, { key: '2026-03-16', value: 1 }]);
});

test('the calendar counts by weekdays or months, of one year or all', () => {
  const list = (query: UploadStatsQuery) => getUploadStats(query).calendar.cells
    .filter(({ value }) => value > 0).map(({ label, key, value }) => `${label} ${key}: ${value}`);
  assert.deepEqual(list({}), ['Mar 3: 4']);
  assert.deepEqual(list({ calendarYear: '2024' }), ['Dec 12: 2']);
  assert.deepEqual(list({ calendarYear: '1999' }), ['Mar 3: 4'], 'a year without uploads');
  assert.deepEqual(list({ calendarMode: 'month-of-year', calendarAgency: 'adobe' }), ['Mar 3: 3', 'Jul 7: 1', 'Dec 12: 2']);
  // Weekdays are counted over all years, so the values add up to all seven uploads. Tuesday joins
  // 31 December 2024 and 1 July 2025.
  assert.deepEqual(list({ calendarMode: 'weekday' }), ['Monday 0: 1', 'Tuesday 1: 2', 'Wednesday 2: 1', 'Sunday 6: 3']);
});

test('a month tells what was uploaded, and a percentage only of ten uploads', async () => {
  const { content } = getUploadStats({ contentPeriod: 'all', contentMetric: 'downloads' });
  const types = content.periods.flatMap(({ key, byType }) => Object.entries(byType)
    .filter(([, { uploaded }]) => uploaded > 0).map(([type, { uploaded, metricValue }]) => [key, type, uploaded, metricValue]));
  // Only Adobe Stock is believed that a file was generated.
  assert.deepEqual(types, [['2024-12', 'Photo', 2, 1], ['2025-07', 'AI photo', 1, 0], ['2026-03', 'Photo', 4, 4]]);
  assert.equal(content.periods[1]!.metricValue, null);

  const getRange = (contentFrom: string, contentTo: string) => {
    const { start, end, periods } = getUploadStats({ contentPeriod: 'custom', contentFrom, contentTo }).content;
    return [start, end, periods.length];
  };
  // Ends in the wrong order are swapped, and the range may reach past today. Months without
  // uploads count as periods too.
  assert.deepEqual(getRange('2026-05-01', '2026-02-01'), ['2026-02-01', '2026-05-01', 4]);
  // Neither the year 2 nor a 31 February is accepted, so the range falls back to this year up to
  // today.
  assert.deepEqual(getRange('0002-05-01', '2026-02-31'), ['2026-01-01', '2026-03-18', 3]);

  // The default range begins in January, which puts March at index 2.
  const getMarch = () => getUploadStats().content.periods[2]!;
  assert.deepEqual([getMarch().metricValue, getMarch().summary.soldPercent], [null, 75]);
  // Six more uploads bring March from four to ten, enough for a percentage: 3 sold of 10 is 30.
  // The query stays the same, so the answer kept for it must give way once records are stored.
  await storeRecords('getty', {
    items: Array.from({ length: 6 }, (_, item) => ({ sourceId: item + 1, uploadDate: '2026-03-02' })),
  });
  assert.equal(getMarch().metricValue, 30);
});
