import type { Database } from 'better-sqlite3';
import { parseRecord } from './assetDb/helpers.ts';
import { toNumber } from './normalization/assets/normalizer/generalHelpers.ts';

type SnapshotTable = 'balance_snapshots' | 'account_summary_snapshots' | 'portfolio_snapshots';

export interface PortfolioRow {
  agency_id: string;
  total: number | null;
  raw_json: string;
}

/** So many snapshots in a row have to be blank to count: a site can leave a figure out for a moment. */
const BLANKS_THAT_COUNT = 3;

/**
 * The snapshot that each agency got last, by agency, without those that are `unread`; of the latest ones, one that is not `blank` comes first.
 * Their times do not tell: after one refresh with a wrong clock a year's snapshots would seem older.
 */
export function getNewestSnapshots<Row extends { agency_id: string }>(
  db: Database, table: SnapshotTable, { blank = 'FALSE', unread = 'FALSE' } = {},
): Row[] {
  return db.prepare<[], Row>(`
    SELECT * FROM ${table} WHERE id IN (
      SELECT (
        SELECT id FROM ${table} WHERE id IN (
          SELECT id FROM ${table} WHERE agency_id = agencies.agency_id AND NOT (${unread}) ORDER BY id DESC LIMIT ${BLANKS_THAT_COUNT}
        ) ORDER BY ${blank}, id DESC LIMIT 1
      ) FROM (SELECT DISTINCT agency_id FROM ${table}) AS agencies
    ) ORDER BY agency_id`).all();
}

/** How many items the agency counted last; null when it never has. */
export function getPortfolioTotal(db: Database, agencyId: string): number | null {
  const snapshot = getNewestSnapshots<PortfolioRow>(db, 'portfolio_snapshots').find(each => each.agency_id === agencyId);
  return snapshot ? readPortfolioTotal(snapshot) : null;
}

/** How many items the agency counts; Getty Images tells it under a name of its own. Null when it cannot be read. */
export function readPortfolioTotal({ total, raw_json }: PortfolioRow): number | null {
  const raw = parseRecord(raw_json);
  return toNumber(total ?? raw.total ?? raw.portfolioSize);
}
