/*
 * Reports payments that belong to no item, both as sums by category and one by one. Categories,
 * sums and details are parallel lists in the order of the given payouts, and they are joined by
 * index alone. Each detail also carries the totals of its category.
 */
import type { Database } from 'better-sqlite3';
import { AGENCY_NAMES, type AgencyId } from '../../../shared/agencies.ts';
import type { SalesStats, UnattributedPayoutDetail } from '../../../shared/salesStats.ts';
import { round } from '../../common/numbers.ts';
import type { SaleKind } from '../../database/saleKinds.ts';
import type { SalesData } from '../../database/salesData/index.ts';
import { readSoldSales } from '../soldFiles/sales.ts';
import { breakdown, type Sum } from './breakdowns.ts';

/** What the store holds of one payment, by the names of the answer. */
type Payout = Omit<
  UnattributedPayoutDetail,
  'category' | 'agencyName' | 'earnings' | 'categoryPayoutCount' | 'categoryEarnings' | 'categoryEarningsSharePercent'
>;

/**
 * The ids arrive as one JSON array, so a single parameter serves any number of them. The rows come
 * back in no promised order.
 */
const SELECT_PAYOUTS = `
  SELECT
    id AS transactionId, agency_id AS agencyId, asset_id AS assetId, original_filename AS originalFilename,
    sale_date AS date, transaction_type AS transactionType, product_type AS productType,
    license_type AS licenseType, country_code AS countryCode, sales_territory AS salesTerritory,
    asset_type AS assetType, raw_json AS rawDetails
  FROM earnings
  WHERE id IN (SELECT value FROM json_each(?))`;

/** Any other payment goes by its title. */
const CATEGORIES: Partial<Record<SaleKind, string>> = {
  aiTraining: 'AI training', freeCollection: 'Free collection', unlimited: 'Unlimited descriptions',
};

/** What the payments of the account are for, and each of them. Their shares are those in `allEarnings`. */
export function describePayouts(
  db: Database, data: SalesData, payouts: Int32Array, allEarnings: number,
): Pick<SalesStats, 'unattributed' | 'unattributedDetails'> {
  const categories = readCategories(db, data, payouts);
  const sums = Array.from(payouts, (sale, index): Sum<string> =>
    ({ group: categories[index]!, sales: 1, earnings: data.sales.amount[sale]! }));
  // Each category must be found here under its label, because the details look it up without a
  // check.
  const totals = new Map(breakdown(sums, category => category, Infinity).map(item => [item.label, item]));
  const unattributedDetails = readPayouts(db, data, payouts).map((payout, index): UnattributedPayoutDetail => {
    const { group: category, earnings } = sums[index]!;
    const total = totals.get(category)!;
    // The share is that of the whole category, not of this payment: two payments of 25 in earnings
    // of 200 both show 25 percent. Earnings of 0 are divided as 1 to avoid NaN or Infinity.
    return {
      category,
      ...payout,
      agencyName: AGENCY_NAMES[payout.agencyId as AgencyId] ?? payout.agencyId,
      earnings: round(earnings),
      categoryPayoutCount: total.sales,
      categoryEarnings: total.earnings,
      categoryEarningsSharePercent: round((total.earnings / (allEarnings || 1)) * 100, 1),
    };
  });
  return { unattributed: breakdown(sums, category => category), unattributedDetails };
}

function readCategories(db: Database, data: SalesData, payouts: Int32Array): string[] {
  const { kind, kinds } = data.sales;
  const known = Array.from(payouts, sale => CATEGORIES[kinds[kind[sale]!]!]);
  // Titles are read only for payments without a fixed category.
  const others = readSoldSales(db, data, payouts.filter((_, index) => known[index] === undefined));
  // Each gap takes the next title, so the titles must come in the order of the gaps. For a known
  // category followed by two gaps, the second payment gets the first title and the third payment
  // the second.
  return known.map(category => category ?? others.shift()!.title);
}

function readPayouts(db: Database, { sales }: SalesData, payouts: Int32Array): Payout[] {
  const ids = Array.from(payouts, sale => sales.id[sale]!);
  const rows = db.prepare<[string], Payout>(SELECT_PAYOUTS).all(JSON.stringify(ids));
  const byId = new Map(rows.map(row => [row.transactionId, row]));
  // Restores the order of the payouts, on which the joining by index depends.
  return ids.map(id => byId.get(id)!);
}
