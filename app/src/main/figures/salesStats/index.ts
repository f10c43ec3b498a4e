/*
 * Answers one statistics query from the database and keeps the answer under the serialised query.
 * On a miss, the query becomes a selection, the selection picks the rows of downloads and payouts,
 * and the downloads are added up by groups of alike sales. The breakdowns are made from those
 * group sums, while the median, the payouts and the trends go back to the single rows.
 */
import type { Database } from 'better-sqlite3';
import { NAMED_AGENCIES } from '../../../shared/agencies.ts';
import type { SalesBreakdownItem, SalesStats, SalesStatsQuery } from '../../../shared/salesStats.ts';
import { median, round } from '../../common/numbers.ts';
import { createAnswerCache } from '../../database/answerCache.ts';
import { getSalesData, pickAmounts } from '../../database/salesData/index.ts';
import { DURATION_ORDER, RESOLUTION_ORDER, SALE_VALUE_ORDER } from './bands.ts';
import { breakdown, createCoverage, orderedBreakdown, sum, type Sum } from './breakdowns.ts';
import { describePayouts } from './payouts.ts';
import { readQuery } from './query.ts';
import { getSaleGroups, type SaleGroup } from './saleGroups.ts';
import { addUpGroups, findNewestSale, selectSales } from './selection.ts';
import { buildTrends } from './trends.ts';

type Sums = Sum<SaleGroup>[];

/** Answers what sells, to whom and for how much, and how revenue develops for each download and each item. */
export function createSalesStatsRepository(db: Database, now = Date.now) {
  // Fails when the repository is created rather than at the first question.
  if (typeof db?.prepare !== 'function') throw new Error('Sales stats repository requires an open database.');
  const answers = createAnswerCache(db, { now });

  function getSalesStats(query: SalesStatsQuery = {}): SalesStats {
    // The key is the JSON text, so the same filters in another property order are a separate
    // entry.
    return answers.get(JSON.stringify(query), () => compute(query));
  }

  function compute(query: SalesStatsQuery): SalesStats {
    // The same instant is reported as the time of the answer and used for reading chosen days.
    const today = new Date(now());
    const data = getSalesData(db);
    // Periods count back from the newest sale; a store without one falls back to the present, so
    // that the range still has an end.
    const selection = readQuery(query, findNewestSale(db, data) ?? now(), today);
    const selected = selectSales(db, data, selection);
    const { downloads, payouts, countedPayouts } = selected;
    const sums = addUpGroups(data, getSaleGroups(db, data), downloads);
    const earned = sum(sums, 'earnings');
    const paid = pickAmounts(data.sales.amount, payouts).reduce((total, amount) => total + amount, 0);
    // Payouts are left out, as they are no downloads: 30 earned by 3 downloads gives 10. Dividing
    // by 1 when there are none yields 0 instead of NaN.
    const perSale = round(earned / (downloads.length || 1));
    // The earnings shown include the payouts only when they are counted, while the payout shares
    // are always measured against both. With 80 from downloads and 20 from payouts, an answer
    // about all media shows 100 and one about a single medium 80, but the payouts make up 20
    // percent either way.
    return {
      generatedAt: today.toISOString(),
      agencies: NAMED_AGENCIES,
      filters: { period: query.period ?? '12m', agency: selection.agency, assetType: selection.assetType },
      kpis: {
        sales: downloads.length,
        earnings: round(earned + (countedPayouts.length > 0 ? paid : 0)),
        averageSale: perSale,
        medianSale: round(median(pickAmounts(data.sales.amount, downloads))),
        rpd: perSale,
      },
      ...breakDown(sums),
      ...describePayouts(db, data, payouts, earned + paid),
      ...buildTrends(db, data, selection, selected),
    };
  }

  return { getSalesStats, invalidate: answers.invalidate };
}

function breakDown(sums: Sums) {
  // The suffix also catches the generated kinds, so 'ai-image' lands among the images and each
  // group is in exactly one of the two lists.
  const ofImages = sums.filter(({ group }) => group.kind.endsWith('image'));
  const ofVideos = sums.filter(({ group }) => group.kind.endsWith('video'));
  const byMedia = (createList: (sums: Sums) => SalesBreakdownItem[]) =>
    ({ image: createList(ofImages), video: createList(ofVideos) });
  // Runs for every named agency, so one that sold nothing still has its entry, made from empty
  // lists.
  const byLicense = (agency: string) => byMedia(list =>
    breakdown(list.filter(({ group }) => group.agency === agency), group => group.licenseType));
  return {
    productTypes: breakdown(sums, group => group.productType),
    licensesByAgencyAndMedia: Object.fromEntries(NAMED_AGENCIES.map(({ id }) => [id, byLicense(id)])) as
      SalesStats['licensesByAgencyAndMedia'],
    countries: breakdown(sums, group => group.country, Infinity),
    media: breakdown(sums, group => group.kind),
    dimensionsByMedia: byMedia(list => orderedBreakdown(list, group => group.resolution, RESOLUTION_ORDER)),
    fps: breakdown(sums, group => group.fps),
    duration: orderedBreakdown(sums, group => group.duration, DURATION_ORDER),
    fileSizes: breakdown(sums, group => group.fileSize),
    saleValues: orderedBreakdown(sums, group => group.saleValue, SALE_VALUE_ORDER),
    coverages: {
      geography: createCoverage(sums, group => group.country),
      dimensions: createCoverage(sums, group => group.resolution),
      fps: createCoverage(sums, group => group.fps),
      duration: createCoverage(sums, group => group.duration),
      fileSize: createCoverage(sums, group => group.fileSize),
    },
  };
}
