/*
 * Checks that the read models agree on which items are the same file, and that sales under an id
 * that isn't stored reach the right item. Both tests use the database opened at the top, and each
 * creates its models only after its records are stored.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';

import { sellAtAdobe } from '../../../../tests/sites/records/adobe.ts';
import { sellAtGetty } from '../../../../tests/sites/records/getty.ts';
import { openTestDatabase } from '../database/assetDb/testDatabase.ts';
import { storeRecords } from '../database/testStore.ts';
import { createReadModels } from './thread/models.ts';

const db = openTestDatabase();
/**
 * Both look the same, but one has é as a single character and the other as e with a combining
 * accent, so a plain comparison finds them different.
 */
const [composed, decomposed] = (['NFC', 'NFD'] as const).map(form => 'Café.jpg'.normalize(form));
const saleDate = '2025-03-05';

test('all pages count a file once, however its agencies spell the name and whatever folder they put before it', async () => {
  const keywords = ['water'];
  await storeRecords('adobe', {
    items: [
      { id: 1, originalName: composed, creationDate: '2025-01-02', keywords },
      { id: 2, originalName: 'lake.jpg', creationDate: '2025-01-02', keywords },
    ],
    // Adobe lists the first one under another id by now.
    sales: [
      sellAtAdobe(9, saleDate, 10, { originalName: decomposed }),
      sellAtAdobe(2, saleDate, 10, { originalName: 'lake.jpg' }),
    ],
  });
  // The same two files again: one name differs in its accent, the other in what stands before
  // lake.jpg.
  await storeRecords('getty', {
    items: [
      { sourceId: 11, originalFilename: decomposed, keywords }, { sourceId: 12, originalFilename: 'shoots/7Z_lake.jpg', keywords },
    ],
    sales: [11, 12].map(id => sellAtGetty(id, saleDate, 10)),
  });

  const models = createReadModels(db);
  const { kpis } = models.sales.getSalesAnalytics({ period: 'all' });
  // All sales are of one day, so the period has a single month.
  const [month] = models.salesStats.getSalesStats({ period: 'all' }).trends;
  // Four sales of 10 make 40, and over 2 files that is 20. Counting the four items separately
  // would give 10.
  assert.deepEqual([kpis.rpi, month!.rpi], [20, 20]);
  assert.deepEqual({
    sales: kpis.sellingAssets,
    soldFiles: models.soldFiles.getSalesAssets({ tab: 'best', period: 'all' }).total,
    salesStats: month!.portfolioAssets,
    goals: models.goals.getOverview([]).summary.uniqueFiles,
    portfolio: models.portfolio.getOverview().overlap.matchableUniqueAssets,
    collections: models.collections.searchAssets({}).total,
    portfolioTrends: models.portfolioTrends.getPortfolioHealth({}).history[0]!.asset.count,
    notifications: models.notifications.getFigures().totals.files,
  }, {
    sales: 2, soldFiles: 2, salesStats: 2, goals: 2, portfolio: 2, collections: 2, portfolioTrends: 2, notifications: 2,
  });
  // These two count the items of each agency: each of Adobe's has sold.
  const [keyword] = models.keywords.getKeywordAnalysis({ agency: 'adobe', minimumAssets: 1, salesPeriod: 'all' }).rows;
  const [uploads] = models.uploadStats.getUploadStats({ performanceAgency: 'adobe' }).performance.rows;
  // The sale under id 9 has to count for item 1, which has its name. Otherwise only one item would
  // have sold, for 10.
  assert.deepEqual([keyword!.soldAssets, keyword!.earnings, uploads!.sold, uploads!.earnings], [2, 20, 2, 20]);
});

test('what an agency sold under an old id is its one item of that name, though another agency has the name twice', async () => {
  // Both receipts name item 30, while the stored item is 31, so only the file name can connect
  // them.
  const sell = (receipt_id: string, type: string, your_payout: string) => (
    { receipt_id, item_id: 30, file_name: 'shoots/boat.jpg', saleDate, receipt_type: type, transactionType: type, your_payout });
  // The name is ambiguous at this agency, which must not keep the other agency's sales from their
  // item.
  await storeRecords('adobe', { items: [3, 4].map(id => ({ id, originalName: 'boat.jpg' })) });
  await storeRecords('pond5', {
    items: [{ sourceId: 31, originalName: 'Boat.jpg', keywords: ['harbour'] }],
    sales: [sell('c', 'Sale', '$500'), sell('d', 'adjustment', '-$20')],
  });
  const models = createReadModels(db);
  const [keyword] = models.keywords.getKeywordAnalysis({ minimumAssets: 1, salesPeriod: 'all', search: 'harbour' }).rows;
  // The adjustment of -20 is left out of these earnings.
  assert.deepEqual([keyword!.earnings, keyword!.soldAssets], [500, 1]);
  const { items } = models.collections.searchAssets({ search: 'boat' });
  // Here the adjustment is taken off: 500 - 20 = 480. Nothing may go to the two items of the other
  // agency. Sorting makes the check independent of the order of the results.
  assert.deepEqual(items.map(({ key, earnings }) => [key, earnings]).sort(), [
    ['item:adobe:3', 0], ['item:adobe:4', 0], ['item:pond5:31', 480],
  ]);
});
