import type { Database } from 'better-sqlite3';
import { info } from '../../logger.ts';
import type { AssetSyncState, RawAssetRecord } from '../../scraper/records.ts';
import { getDatabase } from './connection.ts';
import { getRawAssetSourceDate, parseJson, readFirst, toText, valueToTimestamp } from './helpers.ts';
import { inTransaction } from './transaction.ts';

// A changed record is pending again for the normaliser. SQLite takes every right-hand side from the row as it was.
// Bound by name instead of in order, the values of a first import would take a fifth longer to save.
const SAVE_ASSET = `
  INSERT INTO assets (agency_id, source_id, raw_json, first_seen_at, last_seen_at)
  VALUES (?, ?, ?, ?, ?)
  ON CONFLICT (agency_id, source_id) DO UPDATE SET
    normalization_version = CASE WHEN raw_json = excluded.raw_json THEN normalization_version END,
    raw_json = excluded.raw_json,
    last_seen_at = excluded.last_seen_at`;

export function getAssetSyncState(agencyId: string): AssetSyncState {
  const db = getDatabase();
  db.prepare(`
    INSERT INTO agency_sync_state (agency_id, initial_import_complete) VALUES (?, 0)
    ON CONFLICT DO NOTHING`).run(agencyId);
  const sourceIds = db.prepare<[string], string>('SELECT source_id FROM assets WHERE agency_id = ?').pluck();
  const knownAssetIds = new Set<string>();
  for (const sourceId of sourceIds.iterate(agencyId)) knownAssetIds.add(sourceId.trim());
  const state = db.prepare<[string], { initial_import_complete: number; last_asset_sync: string | null }>(`
    SELECT initial_import_complete, last_asset_sync FROM agency_sync_state WHERE agency_id = ?`).get(agencyId)!;
  return {
    knownAssetIds,
    initialImportComplete: state.initial_import_complete === 1,
    lastAssetSync: state.last_asset_sync,
  };
}

export function saveAssets(agencyId: string, assets: readonly RawAssetRecord[]): void {
  if (!Array.isArray(assets) || assets.length === 0) return;
  const db = getDatabase();
  const save = db.prepare(SAVE_ASSET);
  const now = new Date().toISOString();
  inTransaction(db, () => {
    for (const asset of assets) {
      save.run(agencyId, requireSourceId(agencyId, asset), JSON.stringify(asset), now, now);
    }
  });
  info(`[database] Saved ${assets.length} raw ${agencyId} assets.`);
}

export function markInitialImportComplete(agencyId: string): void {
  getDatabase().prepare('UPDATE agency_sync_state SET initial_import_complete = 1 WHERE agency_id = ?').run(agencyId);
  info(`[database] ${agencyId} initial asset import complete.`);
}

export function markAssetSyncComplete(agencyId: string): void {
  getDatabase()
    .prepare('UPDATE agency_sync_state SET last_asset_sync = ? WHERE agency_id = ?')
    .run(new Date().toISOString(), agencyId);
}

/** The earliest upload date among the agency's stored items, as the item's record holds it. */
export function getEarliestRawAssetCreationDate(db: Database, agencyId: string): string | number | null {
  const records = db.prepare<[string], string>('SELECT raw_json FROM assets WHERE agency_id = ?').pluck();
  let earliest: string | number | null = null;
  let earliestTime = Infinity;
  for (const rawJson of records.iterate(agencyId)) {
    const value = getRawAssetSourceDate(parseJson(rawJson));
    const time = valueToTimestamp(value);
    if (time !== null && time < earliestTime) {
      earliest = value as string | number;
      earliestTime = time;
    }
  }
  return earliest;
}

function requireSourceId(agencyId: string, asset: RawAssetRecord): string {
  const sourceId = toText(readFirst(asset, ['sourceId', 'source_id', 'id']));
  if (!sourceId) throw new Error(`${agencyId} asset is missing a source ID.`);
  return sourceId;
}
