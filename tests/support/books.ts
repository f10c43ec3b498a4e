import { getDatabase } from '../../app/src/main/database/assetDatabase.ts';
import type { RawEarningsTransaction } from '../../app/src/main/database/records.ts';
import type { AgencyId } from '../../app/src/shared/agencies.ts';
import { createRecords } from '../sites/records.ts';
import { listItems, type SiteFacts } from '../sites/records/values.ts';

/** "file 410000037" is "online", and "sale 2026-02-16 410000037", a file's sales of a day, "2 for 66 cents". */
export type Books = Map<string, string>;

const SELECT_STORED = `
  SELECT
    'sale ' || substr(sale_date, 1, 10) || ' ' || COALESCE(asset_id, ''),
    COUNT(*) || ' for ' || CAST(ROUND(TOTAL(earnings_amount_original) * 100) AS INTEGER) || ' cents'
  FROM earnings WHERE agency_id = @agencyId AND normalization_version IS NOT NULL GROUP BY 1
  UNION ALL
  SELECT 'file ' || source_id, 'online' FROM assets
  WHERE agency_id = @agencyId AND gone_since IS NULL AND source_id NOT GLOB '__*'`;

const SELECT_DETAILS = `
  SELECT source_id, COALESCE(original_filename, '') <> '' AND COALESCE(keywords, '[]') <> '[]'
  FROM assets WHERE agency_id = @agencyId`;

const SELECT_UPLOADS = 'SELECT source_id, status FROM agency_submissions WHERE agency_id = @agencyId';

/** Tells where the stored files and sales differ from those that the agency's site shows, whatever it calls them. */
export function compareBooks(agencyId: AgencyId, site: SiteFacts, isHidden = (_entry: string) => false): string[] {
  const [stored, shown] = [readStored(agencyId), readShown(agencyId, site)];
  return [...new Set([...shown.keys(), ...stored.keys()])].sort()
    .filter(entry => shown.get(entry) !== stored.get(entry) && !isHidden(entry))
    .map(entry => `${entry}: ${stored.get(entry) ?? 'missing'}, not ${shown.get(entry) ?? 'there'}`);
}

/** The files online that are stored without their names or keywords, and the uploads that are not stored as they are. */
export function findIncompleteFiles(agencyId: AgencyId, site: SiteFacts): string[] {
  const details = select<number>(SELECT_DETAILS, agencyId);
  const uploads = select<string>(SELECT_UPLOADS, agencyId);
  return [
    ...listItems(site, agencyId, 'online')
      .filter(({ id, file }) => file.name !== '' && file.keywords.length > 0 && details.get(String(id)) === 0)
      .map(({ id }) => `file ${id} lacks its details`),
    ...createRecords(agencyId, site).submissions
      .filter(({ sourceId, status }) => uploads.get(sourceId) !== status)
      .map(({ sourceId, status }) => `upload ${sourceId}: ${uploads.get(sourceId) ?? 'missing'}, not ${status}`),
  ];
}

export function readStored(agencyId: AgencyId): Books {
  return select(SELECT_STORED, agencyId);
}

export function readShown(agencyId: AgencyId, site: SiteFacts): Books {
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

function select<Value>(sql: string, agencyId: AgencyId): Map<string, Value> {
  return new Map(getDatabase().prepare<[object], [string, Value]>(sql).raw().all({ agencyId }));
}

function readAmount(sale: RawEarningsTransaction): number {
  const { earnings, commissionAmount, netEarned, earned, your_payout: payout } = sale;
  return Number(earnings ?? commissionAmount ?? netEarned ?? earned ?? String(payout).replace(/[^-\d.]/g, ''));
}
