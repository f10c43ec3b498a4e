import { info, warn } from '../../../platform/logger.ts';
import type { RawAssetRecord, RawEarningsTransaction } from '../records.ts';
import { getDatabase } from './connection.ts';
import { isStructure, parseJson } from './helpers.ts';

interface StoredAsset {
  sourceId: string;
  asset: RawAssetRecord;
}

type Row = { raw_json: string; [column: string]: unknown };

const RAW_TABLE_NAMES = [
  'assets', 'agency_sync_state', 'earnings', 'earnings_sync_state', 'balance_snapshots', 'account_summary_snapshots',
  'portfolio_snapshots',
];

/** Every stored portfolio item of the agency as its reader gave it. */
export function getRawAssets(agencyId: string): StoredAsset[] {
  const rows = getDatabase().prepare<[string], { source_id: string; raw_json: string }>(`
    SELECT source_id, raw_json FROM assets WHERE agency_id = ?`);
  const stored: StoredAsset[] = [];
  for (const row of rows.iterate(agencyId)) {
    const asset = readRecord(row.raw_json, agencyId, 'asset');
    if (asset) stored.push({ sourceId: String(row.source_id), asset });
  }
  return stored;
}

/** Every stored transaction of the agency as its reader gave it, in the order of their first saves. */
export function getRawEarningsTransactions(agencyId: string): RawEarningsTransaction[] {
  const rows = getDatabase()
    .prepare<[string], string>("SELECT raw_json FROM earnings WHERE agency_id = ? AND raw_json <> '' ORDER BY id")
    .pluck();
  const transactions: RawEarningsTransaction[] = [];
  for (const rawJson of rows.iterate(agencyId)) {
    const transaction = readRecord(rawJson, agencyId, 'earnings');
    if (transaction) transactions.push(transaction);
  }
  return transactions;
}

export function logAsset(agencyId: string, sourceId: unknown): void {
  const row = getDatabase().prepare<[string, string], Row>(`
    SELECT id, agency_id, source_id, raw_json, first_seen_at, last_seen_at FROM assets
    WHERE agency_id = ? AND source_id = ?`).get(agencyId, String(sourceId).trim());
  if (row) logRows([row]);
  else info(`[database] No stored ${agencyId} asset ${sourceId}.`);
}

export function logFirstAsset(agencyId: string): void {
  logFirstRows('assets', agencyId);
}

export function logFirstEarning(agencyId: string): void {
  logFirstRows('earnings', agencyId);
}

export function inspectEarningsTable(): void {
  const db = getDatabase();
  info('[database] earnings rows:', countRows('earnings'));
  const perAgency = db.prepare(`
    SELECT agency_id, COUNT(*) AS row_count FROM earnings GROUP BY agency_id ORDER BY row_count DESC`);
  info('[database] earnings rows per agency:', perAgency.all());
  logRows(db.prepare<[], Row>('SELECT * FROM earnings ORDER BY id LIMIT 5').all());
}

export function inspectDatabaseTables(): void {
  const tables = getDatabase().prepare<[], string>(`
    SELECT name FROM sqlite_schema WHERE type = 'table' AND name NOT LIKE 'sqlite\\_%' ESCAPE '\\' ORDER BY name`);
  for (const table of tables.pluck().all()) logRowCount(table, 'cannot be counted');
}

export function inspectEarningsSchema(): void {
  info('[database] earnings columns:', getDatabase().pragma('table_info(earnings)'));
}

export function inspectDatabaseConnection(label = 'database'): void {
  info(`[database] ${label}:`, getDatabase().pragma('database_list'));
  for (const table of RAW_TABLE_NAMES) logRowCount(table, 'ERROR');
}

function readRecord(rawJson: string, agencyId: string, kind: string): Record<string, unknown> | null {
  let value: unknown;
  try {
    value = JSON.parse(rawJson);
  } catch {
    warn(`[database] Could not parse one ${agencyId} ${kind} raw_json record.`);
  }
  return isStructure(value) ? value : null;
}

function logFirstRows(table: 'assets' | 'earnings', agencyId: string): void {
  const rows = getDatabase()
    .prepare<[string], Row>(`SELECT * FROM ${table} WHERE agency_id = ? ORDER BY id LIMIT 5`)
    .all(agencyId);
  if (rows.length > 0) logRows(rows);
  else info(`[database] No stored ${agencyId} rows in ${table}.`);
}

function logRows(rows: Row[]): void {
  for (const row of rows) info('[database]', { ...row, raw_json: parseJson(row.raw_json) });
}

function logRowCount(table: string, failureMark: string): void {
  try {
    info(`[database] ${table}:`, countRows(table));
  } catch {
    info(`[database] ${table}: ${failureMark}`);
  }
}

function countRows(table: string): number {
  const name = `"${table.replaceAll('"', '""')}"`;
  return getDatabase().prepare<[], number>(`SELECT COUNT(*) FROM ${name}`).pluck().get()!;
}
