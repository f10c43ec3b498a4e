import { setImmediate as nextTurn } from 'node:timers/promises';
import type { Database } from 'better-sqlite3';
import { info } from '../../../platform/logger.ts';
import { raiseFiguresVersion } from '../figuresVersion.ts';
import type { AssetSyncState, RawAssetRecord } from '../records.ts';
import { getDatabase } from './connection.ts';
import { getRawAssetSourceDate, parseJson, parseRecord, readFirst, toText, valueToTimestamp } from './helpers.ts';
import { inTransaction } from './transaction.ts';

// A changed record is pending again for the normaliser, and so is an item that was gone and is met again. SQLite takes
// every right-hand side from the row as it was. Bound by name instead of in order, the values of a first import would take
// a fifth longer to save.
const SAVE_ASSET = `
  INSERT INTO assets (agency_id, source_id, raw_json, first_seen_at, last_seen_at)
  VALUES (?, ?, ?, ?, ?)
  ON CONFLICT (agency_id, source_id) DO UPDATE SET
    normalization_version = CASE
      WHEN raw_json = excluded.raw_json AND gone_since IS NULL THEN normalization_version
    END,
    gone_since = CASE WHEN ? THEN NULL ELSE gone_since END,
    raw_json = excluded.raw_json,
    last_seen_at = excluded.last_seen_at`;

interface ListedTimes {
  source_id: string;
  first_seen_at: string;
  last_seen_at: string;
}

const MARK_GONE = `
  UPDATE assets SET gone_since = @now
  WHERE agency_id = @agencyId AND source_id IN (SELECT value FROM json_each(@sourceIds)) AND gone_since IS NULL`;

const SELECT_LISTED_IDS = 'SELECT source_id FROM assets WHERE agency_id = ? AND gone_since IS NULL';

const SELECT_LISTED = `
  SELECT source_id, raw_json FROM assets
  WHERE agency_id = ? AND source_id IN (SELECT value FROM json_each(?)) AND gone_since IS NULL`;

// Made-up items, on which payments of the account are booked, are on no list.
const LISTED = `FROM assets WHERE agency_id = ? AND gone_since IS NULL AND source_id NOT GLOB '__*'`;
const COUNT_LISTED = `SELECT COUNT(*) ${LISTED}`;
const SELECT_LISTED_TIMES = `SELECT source_id, first_seen_at, last_seen_at ${LISTED}`;

/** How many records are read and parsed in one turn. */
const READ_ROWS = 1000;

export function getAssetSyncState(agencyId: string): AssetSyncState {
  const db = getDatabase();
  db.prepare(`
    INSERT INTO agency_sync_state (agency_id, initial_import_complete) VALUES (?, 0)
    ON CONFLICT DO NOTHING`).run(agencyId);
  // Row by row, a hundred thousand ids would take twice as long.
  const sourceIds = db.prepare<[string], string>(SELECT_LISTED_IDS).pluck().all(agencyId);
  const state = db.prepare<[string], { initial_import_complete: number; last_asset_sync: string | null }>(`
    SELECT initial_import_complete, last_asset_sync FROM agency_sync_state WHERE agency_id = ?`).get(agencyId)!;
  return {
    knownAssetIds: new Set(sourceIds.map(sourceId => sourceId.trim())),
    initialImportComplete: state.initial_import_complete === 1,
    lastAssetSync: state.last_asset_sync,
  };
}

/** Whether the agency's items have once been read to their end. For who needs no more of the sync state: that has the ids of all items. */
export function isInitialImportComplete(agencyId: string): boolean {
  const select = getDatabase().prepare<[string], number>('SELECT initial_import_complete FROM agency_sync_state WHERE agency_id = ?');
  return select.pluck().get(agencyId) === 1;
}

/** How many of the items that the agency lists are stored. */
export function countAssets(agencyId: string): number {
  return getDatabase().prepare<[string], number>(COUNT_LISTED).pluck().get(agencyId)!;
}

/** The agency's id of an item, or an empty text. */
export function getSourceId(asset: RawAssetRecord): string {
  return toText(readFirst(asset, ['sourceId', 'source_id', 'id']));
}

/** Every stored item, also those that are gone. */
export function getStoredIds(agencyId: string): Set<string> {
  const sourceIds = getDatabase().prepare<[string], string>('SELECT source_id FROM assets WHERE agency_id = ?').pluck();
  return new Set(sourceIds.all(agencyId));
}

/** The stored records of those items that the agency still lists, by their ids. */
export function getListedAssets(agencyId: string, sourceIds: readonly string[]): Map<string, RawAssetRecord> {
  const rows = getDatabase().prepare<[string, string], [string, string]>(SELECT_LISTED).raw();
  return new Map(rows.all(agencyId, JSON.stringify(sourceIds)).map(([id, rawJson]) => [id, parseRecord(rawJson)]));
}

/** When each item that the agency still lists was saved first and last. */
export function getListedTimes(agencyId: string): ListedTimes[] {
  return getDatabase().prepare<[string], ListedTimes>(SELECT_LISTED_TIMES).all(agencyId);
}

/** `areListed`: false for items that the agency's statements name, and not its lists: they can be gone. */
export function saveAssets(agencyId: string, assets: readonly RawAssetRecord[], { areListed = true } = {}): void {
  if (!Array.isArray(assets) || assets.length === 0) return;
  const db = getDatabase();
  const save = db.prepare(SAVE_ASSET);
  const now = new Date().toISOString();
  inTransaction(db, () => {
    for (const asset of assets) {
      save.run(agencyId, requireSourceId(agencyId, asset), JSON.stringify(asset), now, now, Number(areListed));
    }
  });
  info(`[database] Saved ${assets.length} raw ${agencyId} assets.`);
}

/**
 * For items that the agency no longer lists. They keep their records, for what they have earned; saving an item again takes
 * the mark away.
 */
export function markAssetsGone(agencyId: string, sourceIds: readonly string[]): void {
  const db = getDatabase();
  inTransaction(db, () => {
    db.prepare(MARK_GONE).run({ agencyId, sourceIds: JSON.stringify(sourceIds), now: new Date().toISOString() });
    raiseFiguresVersion(db, 'items');
  });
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

/**
 * The earliest upload date among the agency's stored items, as the item's record holds it. Other work has its turn between
 * two slices of them.
 */
export async function getEarliestRawAssetCreationDate(db: Database, agencyId: string): Promise<string | number | null> {
  const slice = db.prepare<[string, number, number], { id: number; raw_json: string }>(`
    SELECT id, raw_json FROM assets WHERE agency_id = ? AND id > ? ORDER BY id LIMIT ?`);
  let earliest: string | number | null = null;
  let earliestTime = Infinity;
  for (let rows = slice.all(agencyId, 0, READ_ROWS); rows.length > 0; rows = slice.all(agencyId, rows.at(-1)!.id, READ_ROWS)) {
    for (const { raw_json } of rows) {
      const value = getRawAssetSourceDate(parseJson(raw_json));
      const time = valueToTimestamp(value);
      if (time !== null && time < earliestTime) {
        earliest = value as string | number;
        earliestTime = time;
      }
    }
    await nextTurn();
  }
  return earliest;
}

function requireSourceId(agencyId: string, asset: RawAssetRecord): string {
  const sourceId = getSourceId(asset);
  if (!sourceId) throw new Error(`${agencyId} asset is missing a source ID.`);
  return sourceId;
}
