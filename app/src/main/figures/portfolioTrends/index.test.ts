import assert from 'node:assert/strict';
import { test } from 'node:test';

import { sellAtAdobe } from '../../../../../tests/sites/records/adobe.ts';
import { sellAtGetty } from '../../../../../tests/sites/records/getty.ts';
import type { PortfolioTrendsQuery } from '../../../shared/portfolioTrends.ts';
import { openTestDatabase } from '../../database/assetDb/testDatabase.ts';
import { storeRecords } from '../../database/testStore.ts';
import { createPortfolioHealthRepository } from './index.ts';

const db = openTestDatabase();
const { getPortfolioHealth } = createPortfolioHealthRepository(db, () => Date.UTC(2026, 2, 18, 9));

test('without a sale the latest completed half-year stands alone, with nothing to rate', () => {
  const { current, history, vintage, decay } = getPortfolioHealth({ salesPeriod: 'all' });
  assert.deepEqual([history.length, current.key, current.totalEarnings, current.score], [1, '2025 H2', 0, 0]);
  assert.deepEqual(current.scores, { asset: 0, agency: 0, cohort: 0, renewal: 0 });
  assert.deepEqual(current.momentum, { score: null, yearOverYearChange: null, previousHalfChange: null });
  assert.deepEqual([vintage.labels, vintage.months], [[], [{ key: '2026-03', total: 0, segments: {} }]]);
  assert.deepEqual(decay.groups.map(({ reasons }) => reasons.length), [3, 3, 3, 3]);
  assert.throws(() => createPortfolioHealthRepository({} as typeof db), {
    message: 'Portfolio health repository requires an open database.',
  });
});

test('the scores follow from the sales of three half-years', async () => {
  await storeRecords('adobe', {
    items: [
      { id: 1, originalName: 'shoots/Beach.jpg', creationDate: '2023-03-01' },
      { id: 2, originalName: 'rain.mov', creationDate: '2025-08-10', isGenTech: true },
      { id: 3, originalName: 'unsold.jpg', creationDate: '2024-12-31' },
    ],
    sales: [
      sellAtAdobe(1, '2024-07-01T00:30:00+02:00', 100),
      sellAtAdobe(1, '2025-06-30T10:00:00Z', 60),
      // The agency lists the file under another id by now.
      sellAtAdobe(99, '2025-07-01T10:00:00Z', 120, { originalName: 'beach.JPG' }),
      sellAtAdobe(2, '2025-12-31T10:00:00Z', 30),
      sellAtAdobe(2, '2025-12-31T10:00:00Z', -30),
      sellAtAdobe('__adobe_other_payment__', '2025-09-01T10:00:00Z', 20, { originalName: 'rain.mov' }),
      sellAtAdobe(2, '2026-01-01T10:00:00Z', 500),
    ],
  });
  await storeRecords('getty', {
    items: [{ sourceId: 7, originalFilename: 'beach.jpg', uploadDate: '2024-02-01' }],
    sales: [sellAtGetty(7, '2024-08-01', 100), sellAtGetty(7, '2025-08-01', 30)],
  });

  const { current, history } = getPortfolioHealth();
  assert.deepEqual(history.map(({ key, totalEarnings }) => [key, totalEarnings]), [
    ['2024 H2', 200], ['2025 H1', 60], ['2025 H2', 200],
  ]);
  assert.equal(current, history.at(-1));

  // 150 dollars from the beach and 30 from the rain; 20 belong to no file.
  const { asset, agency, cohort, renewal } = current;
  assert.deepEqual([current.attributedEarnings, current.assetCoverage, current.limitedConfidence], [180, 90, false]);
  assert.deepEqual([asset.count, asset.top], [2, [83.3, 100, 100]]);
  assert.deepEqual(agency.agencies.map(({ agencyName, share }) => `${agencyName} ${share}`), ['Adobe Stock 85', 'Getty / iStock 15']);
  assert.deepEqual([cohort.topCohort, cohort.topCohortShare], ['2023 H1', 66.7]);
  // A file uploaded 365 days before the half-year's last one is no recent one.
  assert.deepEqual([renewal.recentAssets, renewal.recentAssetsEarning, renewal.evergreenEarningsShare], [1, 1, 83.3]);
  assert.deepEqual(current.baseScores, { asset: 0, agency: 24, cohort: 21, renewal: 100 });
  assert.equal(current.rawStructuralScore, 30);

  // As much as a year before, rated 54, and more than three times the half-year before, rated 100.
  assert.deepEqual(current.momentum, { score: 68, yearOverYearChange: 0, previousHalfChange: 233.3 });
  assert.deepEqual(
    [asset.outlook.retentionPercent, asset.outlook.newEarningPercent, agency.outlook.momentumScore, cohort.outlook.momentumScore],
    [100, 50, 85, 78],
  );
  assert.deepEqual(current.scores, { asset: 41, agency: 51, cohort: 48, renewal: 100 });
  assert.deepEqual(current.outlook, {
    diversificationScore: 46, dampedMomentumScore: 67, decayBufferScore: null, vulnerableEarningsShare: 0,
  });
  assert.deepEqual([current.structuralScore, current.score], [57, 70]);
});

test('each month is divided by when the files were uploaded', () => {
  const describe = (query: PortfolioTrendsQuery, ask = getPortfolioHealth) => {
    const { vintage: { labels, months } } = ask(query);
    return [months.length, months[0]!.key, labels.join(', ')];
  };
  assert.deepEqual(describe({ salesPeriod: '6m' }), [6, '2025-10', '2025']);
  assert.deepEqual(describe({}), [12, '2025-04', '2025, 2024, 2023, Unattributed earnings']);
  assert.deepEqual(describe({ salesPeriod: 'all', agency: 'getty', cohortGrouping: 'quarter' }), [20, '2024-08', '2024 Q1']);
  assert.deepEqual(describe({ salesPeriod: '1m', agency: 'toString', cohortGrouping: 5 } as object), describe({}));

  const { months } = getPortfolioHealth({ salesPeriod: 'all' }).vintage;
  assert.deepEqual(months.find(({ key }) => key === '2025-08'), { key: '2025-08', total: 30, segments: { 2024: 30 } });

  // Two years on, the oldest of them share a label.
  const later = createPortfolioHealthRepository(db, () => Date.UTC(2028, 0, 1)).getPortfolioHealth;
  assert.equal(describe({ salesPeriod: 'all' }, later)[2], '2025, 2024, 2023 & older, Unattributed earnings');
  assert.equal(
    describe({ salesPeriod: 'all', cohortGrouping: 'quarter' }, later)[2], '2025 Q3, 2024 & older, Unattributed earnings',
  );
});

test('an answer is kept until another sale is stored', async () => {
  const report = getPortfolioHealth({});
  assert.equal(getPortfolioHealth({}), report);
  // The agency has got the file anew since: it counts neither among the half-year's new files nor among its old ones.
  await storeRecords('getty', {
    items: [{ sourceId: 8, originalFilename: 'dunes.jpg', uploadDate: '2026-02-01' }],
    sales: [sellAtGetty(8, '2025-08-02', 1000)],
  });
  const { totalEarnings, renewal } = getPortfolioHealth({}).current;
  assert.deepEqual([totalEarnings, renewal.recentAssets, renewal.recentAssetsEarning], [1200, 1, 1]);
});
