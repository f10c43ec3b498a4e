/*
 * Tests the repository behind the two views of sales: the first sale of each file, and the best
 * files of each month. The tests share one database and build on each other, so their order
 * matters: the first needs it empty, and later ones add sales in later months, which move the
 * period that is shown. Stored sales are compared with whole answers or with a few picked fields.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';

import { sellAtAdobe } from '../../../../../tests/sites/records/adobe.ts';
import { sellAtGetty } from '../../../../../tests/sites/records/getty.ts';
import {
  FILES_AT_ONCE, type FirstSaleItem, type HotSalesOverview, type HotSalesQuery, type TopPerformerItem,
} from '../../../shared/hotSales.ts';
import { openTestDatabase } from '../../database/assetDb/testDatabase.ts';
import { storeRecords } from '../../database/testStore.ts';
import { createHotSalesRepository } from './index.ts';

const db = openTestDatabase();
const { getOverview, getFiles } = createHotSalesRepository(db);

/** The months that have items, with what is picked of each. */
function pick(query: HotSalesQuery, ...keys: (keyof FirstSaleItem | keyof TopPerformerItem)[]): [string, unknown[][]][] {
  return getOverview(query).months
    .filter(({ items }) => items.length > 0)
    .map(({ key, items }) => [key, items.map(item => keys.map(name => (item as Record<string, any>)[name]))]);
}

test('nothing sold gives no months, and odd questions get the usual answer', () => {
  // Each value is close to a valid one but not equal to it, so all fall back to the defaults. With
  // no waiting days the quantiles are 0, while `barMax` stays at 1 or more.
  assert.deepEqual(getOverview({ view: 'HOT', period: '7m', agency: 'getty ', media: 5, limit: 'all' } as object), {
    view: 'first', agency: 'all', media: 'all', period: '12m', metric: 'earnings', limit: 10, months: [],
    waiting: { fast: 0, slow: 0, barMax: 1 },
  });
  // A number written as text is accepted, unlike `all` above.
  assert.equal(getOverview({ limit: '20' } as object).limit, 20);
  assert.throws(() => createHotSalesRepository({} as typeof db), { message: 'First Sales / Hot Sales requires an open database.' });
});

test('a file is listed in the month of its first sale, with the days that it waited', async () => {
  // Only items 1, 2 and 4 are to appear in February. Item 5 has no file name, item 6 sold too long
  // ago, item 3 went only through the free collection, and the sale of the unknown item 9 has a
  // name that two items share.
  await storeRecords('adobe', {
    items: [
      { id: 1, originalName: 'shoots/Beach.jpg', creationDate: '2025-11-30T23:00:00Z' },
      { id: 2, originalName: '1.jpg', creationDate: '2026-01-10', thumbnailUrl: 'https://a.example/2' },
      { id: 3, originalName: '1.jpg', creationDate: '2026-01-10' },
      { id: 4, originalName: 'Rain.MOV', creationDate: '2026-03-01', isGenTech: true },
      { id: 5, title: 'Nameless', creationDate: '2026-01-01' },
      { id: 6, originalName: 'Old.jpg', creationDate: '2024-01-01' },
    ],
    sales: [
      sellAtAdobe(1, '2026-02-01T01:30:00Z', 3),
      sellAtAdobe(1, '2026-02-01T01:30:00Z', 7),
      sellAtAdobe(2, '2026-02-01T01:30:00Z'),
      sellAtAdobe(4, '2026-02-03T10:00:00Z', 20),
      sellAtAdobe(5, '2026-02-04T10:00:00Z'),
      sellAtAdobe(6, '2024-02-01T00:00:00Z'),
      sellAtAdobe(9, '2026-02-05T00:00:00Z', 1, { originalName: '1.jpg' }),
      sellAtAdobe('__adobe_other_payment__', '2026-02-06T00:00:00Z'),
      sellAtAdobe(3, '2026-02-07T00:00:00Z', 5, { license: 'free_collection' }),
    ],
  });
  // Item 7 is the same file as Adobe's first one, despite the folder and the capitals. Its sale in
  // May comes after the one in February, so it isn't a first sale, and the refund of item 8 isn't
  // one either.
  await storeRecords('getty', {
    items: [
      { sourceId: 7, originalFilename: 'BEACH.jpg', uploadDate: '2025-12-24', thumbUrl: 'https://g.example/7' },
      { sourceId: 8, originalFilename: 'old.jpg' },
    ],
    sales: [
      sellAtGetty(7, '2026-05-02', 6), sellAtGetty(8, '2026-01-05', -1, { transactionType: 'Refund' }),
      // Getty Images has no such item, whatever Adobe Stock has.
      sellAtGetty(99, '2026-06-01', 1, { alternateAssetNumber: 'rain.mov' }),
    ],
  });

  const overview = getOverview() as Extract<HotSalesOverview, { view: 'first' }>;
  // The waiting days are 0, 22 and 63. The places are rounded down: 2 * 0.33 gives the first, 2 *
  // 0.67 and 2 * 0.9 both give the second.
  assert.deepEqual(overview.waiting, { fast: 0, slow: 22, barMax: 22 });
  // The months reach up to May, because a file first sold at Getty then, though it had sold at
  // Adobe before. The sale in June has no file and adds no month.
  assert.deepEqual(overview.months.map(({ key, count }) => [key, count]), [
    ['2026-05', 0], ['2026-04', 0], ['2026-03', 0], ['2026-02', 3], ['2026-01', 0], ['2025-12', 0], ['2025-11', 0],
    ['2025-10', 0], ['2025-09', 0], ['2025-08', 0], ['2025-07', 0], ['2025-06', 0],
  ]);
  // The newest comes first. The other two sold at the same moment and stand in the order of their
  // items. Of the beach's two simultaneous sales, the one stored first gives the value 3. Rain was
  // uploaded again after its sale, so its wait is 0 and not negative.
  assert.deepEqual(overview.months[3]!.items, [
    {
      key: 'rain.mov', originalFilename: 'Rain.MOV', thumbnailUrl: null, mediaType: 'ai-videos', uploadDate: '2026-03-01',
      firstSaleDate: '2026-02-03T10:00:00.000Z', firstSaleValue: 20, firstSaleAgency: 'adobe', waitingDays: 0,
    },
    {
      key: 'beach.jpg', originalFilename: 'shoots/Beach.jpg', thumbnailUrl: 'https://g.example/7', mediaType: 'images',
      uploadDate: '2025-11-30', firstSaleDate: '2026-02-01T01:30:00.000Z', firstSaleValue: 3, firstSaleAgency: 'adobe',
      waitingDays: 63,
    },
    {
      key: 'item:adobe:2', originalFilename: '1.jpg', thumbnailUrl: 'https://a.example/2', mediaType: 'images',
      uploadDate: '2026-01-10', firstSaleDate: '2026-02-01T01:30:00.000Z', firstSaleValue: 1, firstSaleAgency: 'adobe',
      waitingDays: 22,
    },
  ]);

  // The agency is filtered before the first sales are picked, so the beach now has its first sale
  // at Getty.
  assert.deepEqual(pick({ agency: 'getty' }, 'key', 'firstSaleAgency', 'firstSaleValue'), [['2026-05', [['beach.jpg', 'getty', 6]]]]);
  assert.deepEqual(pick({ media: 'videos' }, 'key'), [['2026-02', [['rain.mov']]]]);
  assert.deepEqual(pick({ media: 'ai-images' }, 'key'), []);
  assert.deepEqual(pick({ period: 'all' }, 'key').at(-1), ['2024-02', [['old.jpg']]]);
  // From 2024-02 to 2026-05: 11 + 12 + 5 months, empty ones included.
  assert.equal(getOverview({ period: 'all' }).months.length, 28);
  assert.equal(getOverview({ period: '12m', media: 'videos' }).months.length, 12, 'also those before the first video');
});

test('the best files of a month stand in order, and a question is answered once', async () => {
  // The amounts run from 22 down to 12 twice, so each is shared by two files, such as `top-0` and
  // `top-11`.
  await storeRecords('getty', {
    items: Array.from({ length: 22 }, (_, index) => ({ sourceId: 100 + index, originalFilename: `top-${index}.jpg` })),
    sales: Array.from({ length: 22 }, (_, index) => sellAtGetty(100 + index, '2026-07-02', 22 - (index % 11))),
  });
  await storeRecords('getty', {
    sales: [
      sellAtGetty(121, '2026-07-31', 0.5), sellAtGetty(121, '2026-08-01', 50),
      // Only taken back: it is no download, and what sold nothing else is not among the best.
      sellAtGetty(100, '2026-08-02', -1),
      // In binary fractions, 0.1 and 0.7 are less than 0.8.
      sellAtGetty(101, '2026-06-01', 0.8), sellAtGetty(102, '2026-06-01', 0.1), sellAtGetty(102, '2026-06-02', 0.7),
    ],
  });

  const byEarnings = pick({ view: 'hot', period: '6m' }, 'key', 'earnings', 'downloads');
  // August has only `top-21`, as `top-0` was merely refunded there. July is cut to the usual limit
  // of 10, and May still has the beach from the test before.
  assert.deepEqual(byEarnings.map(([month, items]) => [month, items.length]), [
    ['2026-08', 1], ['2026-07', 10], ['2026-06', 2], ['2026-05', 1],
  ]);
  assert.deepEqual(byEarnings[2]![1].map(([key]) => key), ['top-2.jpg', 'top-1.jpg'], 'of equals the one with more downloads');
  assert.deepEqual(byEarnings[1]![1].slice(0, 3), [['top-0.jpg', 22, 1], ['top-11.jpg', 22, 1], ['top-1.jpg', 21, 1]]);
  const [, july] = pick({ view: 'hot', metric: 'downloads', limit: 20 }, 'key', 'earnings', 'downloads', 'rpd');
  const byDownloads = july![1];
  assert.equal(byDownloads.length, 20);
  // `top-21` leads with two downloads, 12 + 0.5 = 12.5 in all. The others have one each, so their
  // earnings decide.
  assert.deepEqual(byDownloads.slice(0, 2), [['top-21.jpg', 12.5, 2, 6.25], ['top-0.jpg', 22, 1, 22]]);

  const sameQuestion = createHotSalesRepository(db);
  const answer = sameQuestion.getOverview();
  // The default period, spelled out, is the same question, so the very same object comes back
  // until `invalidate` is called.
  assert.equal(sameQuestion.getOverview({ period: '12m' }), answer);
  sameQuestion.invalidate();
  assert.notEqual(sameQuestion.getOverview(), answer);
});

test('the next files of a month fit the first ones, also when others have sold meanwhile', async () => {
  // The sales lie a millisecond apart, so the order is certain: the file with the highest number
  // is the newest.
  const sell = (month: string, count: number) => storeRecords('adobe', {
    items: Array.from({ length: count }, (_, file) => (
      { id: `${month}-${file}`, originalName: `${month}-${file}.jpg`, creationDate: '2029-12-31' })),
    sales: Array.from({ length: count }, (_, file) => sellAtAdobe(`${month}-${file}`, new Date(Date.parse(month) + file).toISOString())),
  });
  const months = Array.from({ length: 14 }, (_, month) => new Date(Date.UTC(2030, month)).toISOString().slice(0, 7));
  for (const month of months) await sell(month, month === '2030-01' ? 200 : FILES_AT_ONCE);
  const question = { period: '24m', agency: 'adobe' } as const;
  const readFiles = (start: number) => getFiles({ ...question, month: '2030-01', start });
  const countFiles = () => getOverview(question).months.slice(0, 14).map(({ count, items }) => [count, items.length]);

  // Months far down come without files.
  assert.deepEqual(countFiles(), [...Array(13).fill([FILES_AT_ONCE, FILES_AT_ONCE]), [200, 0]]);
  const files = [...readFiles(0), ...readFiles(80)];
  // Stored between two reads, this sale would be the newest of January and push the others down by
  // one. Place 160 would then repeat file 40, which the second part ended with.
  await sell('2030-01-31', 1);
  files.push(...readFiles(160));
  assert.deepEqual(files.map(({ key }) => key), Array.from({ length: 200 }, (_, file) => `2030-01-${199 - file}.jpg`));
  // Once the overview has been asked for again, the new sale is counted and leads the list.
  assert.deepEqual(countFiles().at(-1), [201, 0]);
  assert.equal(readFiles(0)[0]!.key, '2030-01-31-0.jpg');
  // A negative start and one that is no number both count as 0.
  assert.deepEqual(readFiles(-7), readFiles('all' as never));
  // A start beyond the 201 files and a month that isn't listed give an empty list, not an error.
  assert.deepEqual([readFiles(240), getFiles({ ...question, month: '2040-01', start: 0 })], [[], []]);
});
