/*
 * Checks, across the read models, that a file marked as gone drops out of every count of what is
 * for sale, but out of no figure about the past. The same figures are read three times from one
 * database: with all files, after one has gone, and after it has been stored again.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';

import { sellAtAdobe } from '../../../../tests/sites/records/adobe.ts';
import { markAssetsGone } from '../database/assetDatabase.ts';
import { openTestDatabase } from '../database/assetDb/testDatabase.ts';
import { storeRecords } from '../database/testStore.ts';
import { createReadModels } from './thread/models.ts';

const db = openTestDatabase();
const models = createReadModels(db);
/** As many as the goals need for their estimates. */
const files = Array.from({ length: 21 }, (_, index) => (
  { id: index + 1, originalName: `lake ${index + 1}.jpg`, title: 'Lake', creationDate: '2025-01-02', keywords: ['water'] }));
/**
 * The second key belongs to the file that goes later, so the collection shows whether its earnings
 * of 2 * 10 outlast that.
 */
const collection = {
  assetKeys: ['lake 1.jpg', 'lake 2.jpg'], coverAssetKey: null, effort: {},
} as unknown as Parameters<typeof models.collections.getCollection>[0];

/** What is for sale now, and what has happened. */
function countFiles() {
  // The goals divide by all known files, gone ones included, so the yield can stay the same. It
  // would be null with fewer than 20 files, which is why 21 are stored: one may go.
  const { summary } = models.goals.getOverview([]);
  const { assets, earnings } = models.collections.getCollection(collection);
  return {
    now: {
      portfolio: models.portfolio.getOverview().overlap.matchableUniqueAssets,
      found: models.portfolio.searchAssets({ query: 'water' }).total,
      exported: models.portfolio.getAllUniquePortfolio(['adobe']).assets.length,
      choice: models.collections.searchAssets({}).total,
      themes: JSON.parse(new TextDecoder().decode(models.keywordThemes.getThemeAssets())).length,
      goals: summary.uniqueFiles,
      notifications: models.notifications.getFigures().totals.files,
    },
    past: {
      sales: models.sales.getSalesAnalytics({ period: 'all' }).kpis.sellingAssets,
      uploads: models.uploadStats.getUploadStats({ performanceAgency: 'adobe' }).performance.rows[0]!.uploaded,
      keywords: models.keywords.getKeywordAnalysis({ agency: 'adobe', minimumAssets: 1, salesPeriod: 'all' }).rows[0]!.soldAssets,
      trends: models.portfolioTrends.getPortfolioHealth({}).history[0]!.asset.count,
      yield: summary.yieldPerFile?.earnings,
      collection: assets.length,
      kept: models.collections.keepListed(collection.assetKeys).length,
      collectionEarnings: earnings,
    },
  };
}

test('a file that has left its agency is for sale no longer, and keeps what it has earned', async () => {
  await storeRecords('adobe', {
    items: files,
    sales: files.map(({ id, originalName }) => sellAtAdobe(id, '2025-03-05', 10, { originalName })),
  });
  const before = countFiles();
  // A set of one value says that all the models agree on 21. A model that counted differently
  // would add a second value.
  assert.deepEqual([new Set(Object.values(before.now)), before.past.collectionEarnings], [new Set([21]), 20]);
  markAssetsGone('adobe', ['2']);
  const after = countFiles();
  assert.deepEqual([new Set(Object.values(after.now)), after.past], [new Set([20]), before.past]);
  // The items come without sales this time: being listed again is enough to bring the file back,
  // and the sales stored before still count once.
  await storeRecords('adobe', { items: files });
  assert.deepEqual(countFiles(), before);
});
