import { getDatabase } from '../../app/src/main/database/assetDatabase.ts';
import type { RawEarningsTransaction } from '../../app/src/main/database/records.ts';
import type { AgencyId } from '../../app/src/shared/agencies.ts';
import { createRecords } from '../sites/records.ts';
import type { SiteFacts } from '../sites/records/values.ts';

/** "file 410000037" is "online", and "sale 2026-02-16 410000037", a file's sales of a day, "2 for 66 cents". */
type Books = Map<string, string>;

const SELECT_STORED = `
  SELECT
    'sale ' || substr(sale_date, 1, 10) || ' ' || COALESCE(asset_id, ''),
    COUNT(*) || ' for ' || CAST(ROUND(TOTAL(earnings_amount_original) * 100) AS INTEGER) || ' cents'
  FROM earnings WHERE agency_id = @agencyId AND normalization_version IS NOT NULL GROUP BY 1
  UNION ALL
  SELECT 'file ' || source_id, 'online' FROM assets
  WHERE agency_id = @agencyId AND gone_since IS NULL AND source_id NOT GLOB '__*'`;

/** Tells where the stored files and sales differ from those that the agency's site shows, whatever it calls them. */
export function compareBooks(agencyId: AgencyId, site: SiteFacts, isHidden = (_entry: string) => false): string[] {
  const stored: Books = new Map(getDatabase().prepare<[object], [string, string]>(SELECT_STORED).raw().all({ agencyId }));
  const shown = readShown(agencyId, site);
  return [...new Set([...shown.keys(), ...stored.keys()])].sort()
    .filter(entry => shown.get(entry) !== stored.get(entry) && !isHidden(entry))
    .map(entry => `${entry}: ${stored.get(entry) ?? 'missing'}, not ${shown.get(entry) ?? 'there'}`);
}

function readShown(agencyId: AgencyId, site: SiteFacts): Books {
  const { assets, transactions } = createRecords(agencyId, site);
  const sales = new Map<string, { count: number; cents: number }>();
  for (const sale of transactions) {
    const entry = `sale ${String(sale.saleDate).slice(0, 10)} ${sale.sourceAssetId ?? sale.id ?? ''}`;
    const { count, cents } = sales.get(entry) ?? { count: 0, cents: 0 };
    sales.set(entry, { count: count + 1, cents: cents + readAmount(sale) * 100 });
  }
  return new Map([
    ...assets.map((asset): [string, string] => [`file ${asset.sourceId ?? asset.id}`, 'online']),
    ...[...sales].map(([entry, { count, cents }]): [string, string] => [entry, `${count} for ${Math.round(cents)} cents`]),
  ]);
}

function readAmount(sale: RawEarningsTransaction): number {
  const { earnings, commissionAmount, netEarned, earned, your_payout: payout } = sale;
  return Number(earnings ?? commissionAmount ?? netEarned ?? earned ?? String(payout).replace(/[^-\d.]/g, ''));
}
