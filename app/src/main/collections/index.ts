import type { Database } from 'better-sqlite3';
import {
  type CollectionAssetPage, type CollectionAssetQuery, type CollectionDetail, type CollectionProject, EFFORT_FIELDS,
} from '../../shared/collections.ts';
import { t } from '../common/translations.ts';
import { inTransaction } from '../database/assetDb/transaction.ts';
import type { StoredCollection } from '../figures/collections/figures.ts';
import type { Reading } from '../figures/thread/models.ts';

interface ProjectRow {
  id: number;
  name: string;
  description: string | null;
  project_type: string;
  cover_asset_key: string | null;
  shoot_date: string | null;
  target_market: string | null;
  shooting_hours: number;
  editing_hours: number;
  metadata_hours: number;
  hourly_rate: number;
  field_costs: number;
  model_costs: number;
  other_costs: number;
  created_at: string;
  updated_at: string;
}

const CREATE_TABLES = `
  CREATE TABLE IF NOT EXISTS collection_projects (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    name TEXT NOT NULL,
    description TEXT,
    project_type TEXT NOT NULL DEFAULT 'custom',
    cover_asset_key TEXT,
    shoot_date TEXT,
    target_market TEXT,
    shooting_hours REAL NOT NULL DEFAULT 0,
    editing_hours REAL NOT NULL DEFAULT 0,
    metadata_hours REAL NOT NULL DEFAULT 0,
    hourly_rate REAL NOT NULL DEFAULT 0,
    field_costs REAL NOT NULL DEFAULT 0,
    model_costs REAL NOT NULL DEFAULT 0,
    other_costs REAL NOT NULL DEFAULT 0,
    created_at TEXT NOT NULL,
    updated_at TEXT NOT NULL
  );
  CREATE TABLE IF NOT EXISTS collection_project_assets (
    collection_id INTEGER NOT NULL REFERENCES collection_projects(id) ON DELETE CASCADE,
    asset_key TEXT NOT NULL,
    added_at TEXT NOT NULL,
    PRIMARY KEY (collection_id, asset_key)
  );
  CREATE INDEX IF NOT EXISTS idx_collection_project_assets_collection ON collection_project_assets (collection_id)`;

const SELECT_PROJECTS = 'SELECT * FROM collection_projects ORDER BY updated_at DESC, id DESC';
const SELECT_PROJECT = 'SELECT * FROM collection_projects WHERE id = ?';
const SELECT_KEYS = 'SELECT asset_key FROM collection_project_assets WHERE collection_id = ? ORDER BY rowid';
const INSERT_PROJECT = `
  INSERT INTO collection_projects (
    name, description, project_type, cover_asset_key, shoot_date, target_market, shooting_hours, editing_hours,
    metadata_hours, hourly_rate, field_costs, model_costs, other_costs, created_at, updated_at
  ) VALUES (
    @name, @description, @projectType, @cover, @shootDate, @targetMarket, @shootingHours, @editingHours,
    @metadataHours, @hourlyRate, @fieldCosts, @modelCosts, @otherCosts, @now, @now
  )`;
const UPDATE_PROJECT = `
  UPDATE collection_projects
  SET name = @name, description = @description, project_type = @projectType, cover_asset_key = @cover,
    shoot_date = @shootDate, target_market = @targetMarket, shooting_hours = @shootingHours,
    editing_hours = @editingHours, metadata_hours = @metadataHours, hourly_rate = @hourlyRate,
    field_costs = @fieldCosts, model_costs = @modelCosts, other_costs = @otherCosts, updated_at = @now
  WHERE id = @id`;
const INSERT_KEY = 'INSERT INTO collection_project_assets (collection_id, asset_key, added_at) VALUES (?, ?, ?)';
const DELETE_KEYS = 'DELETE FROM collection_project_assets WHERE collection_id = ?';
const SELECT_UNFINISHED_IMPORT = 'SELECT 1 FROM agency_sync_state WHERE initial_import_complete = 0';
const DELETE_PROJECT = 'DELETE FROM collection_projects WHERE id = ?';

/** The user's collections of files. What they have brought is worked out where items and sales are read. */
export function createCollectionProjectsRepository(db: Database, figures: Reading['collections'], now = Date.now) {
  db.exec(CREATE_TABLES);

  async function listCollections(): Promise<CollectionProject[]> {
    return figures.getCollections(db.prepare<[], ProjectRow>(SELECT_PROJECTS).all().map(toCollection));
  }

  async function getCollection(id: unknown): Promise<CollectionDetail | null> {
    const row = findProject(Number(id));
    return row ? figures.getCollection(toCollection(row)) : null;
  }

  async function searchAssets(query: CollectionAssetQuery = {}): Promise<CollectionAssetPage> {
    return figures.searchAssets(query);
  }

  async function createCollection(input: Record<string, unknown>): Promise<CollectionDetail> {
    const { keys, values } = await readInput(input);
    const id = inTransaction(db, () => {
      const created = Number(db.prepare(INSERT_PROJECT).run(values).lastInsertRowid);
      insertKeys(created, keys, values.now);
      return created;
    });
    return (await getCollection(id))!;
  }

  async function updateCollection(id: number, input: Record<string, unknown>): Promise<CollectionDetail> {
    const project = findProject(id);
    if (!project) throw new Error('Collection not found.');
    const { keys, values } = await readInput(input, project);
    inTransaction(db, () => {
      // The collection can have been deleted while its files were looked up.
      if (db.prepare(UPDATE_PROJECT).run({ ...values, id }).changes === 0) throw new Error('Collection not found.');
      db.prepare(DELETE_KEYS).run(id);
      insertKeys(id, keys, values.now);
    });
    return (await getCollection(id))!;
  }

  function deleteCollection(id: number): { deleted: boolean } {
    return inTransaction(db, () => {
      db.prepare(DELETE_KEYS).run(id);
      return { deleted: db.prepare(DELETE_PROJECT).run(id).changes > 0 };
    });
  }

  /** A page's input as it is stored. The cover is the chosen one, else the present one, else the first file. */
  async function readInput(input: Record<string, unknown>, project?: ProjectRow) {
    const name = readText(input.name);
    const wanted = readKeys(input.assetKeys);
    if (!name) throw new Error(t('collectionProjects.refusedName'));
    const expected = project ? await findExpected(project.id) : [];
    if (wanted.length + expected.length === 0) throw new Error('Select at least one asset.');
    const keys = [...new Set([...await figures.keepListed(wanted), ...expected])];
    if (keys.length === 0) throw new Error(t('collectionProjects.refusedAssets'));
    const presentCover = project?.cover_asset_key ?? null;
    // A page that doesn't show the present cover, because an import may still bring it, can't have replaced it on purpose.
    const covers = [expected.find(key => key === presentCover), readText(input.coverAssetKey), presentCover];
    const cover = covers.find(key => key && keys.includes(key));
    return {
      keys,
      values: {
        name,
        description: readText(input.description),
        projectType: readText(input.projectType) ?? 'custom',
        cover: cover ?? keys[0]!,
        shootDate: readText(input.shootDate),
        targetMarket: readText(input.targetMarket),
        ...Object.fromEntries(EFFORT_FIELDS.map(field => [field, readAmount(input[field])])),
        now: new Date(now()).toISOString(),
      },
    };
  }

  /**
   * Files of the collection that no agency lists, while an unfinished import may still bring them. Pages don't show them:
   * when one sends the collection without them, the user has not taken them out.
   */
  async function findExpected(id: number): Promise<string[]> {
    return db.prepare(SELECT_UNFINISHED_IMPORT).get() ? figures.findMissing(readStoredKeys(id)) : [];
  }

  function findProject(id: number): ProjectRow | undefined {
    return db.prepare<[number], ProjectRow>(SELECT_PROJECT).get(id);
  }

  function insertKeys(id: number, keys: readonly string[], addedAt: string): void {
    const insert = db.prepare(INSERT_KEY);
    for (const key of keys) insert.run(id, key, addedAt);
  }

  function readStoredKeys(id: number): string[] {
    return db.prepare<[number], string>(SELECT_KEYS).pluck().all(id);
  }

  function toCollection(row: ProjectRow): StoredCollection {
    return {
      id: row.id,
      name: row.name,
      description: row.description ?? '',
      projectType: row.project_type,
      coverAssetKey: row.cover_asset_key,
      shootDate: row.shoot_date || null,
      targetMarket: row.target_market ?? '',
      effort: {
        shootingHours: row.shooting_hours,
        editingHours: row.editing_hours,
        metadataHours: row.metadata_hours,
        hourlyRate: row.hourly_rate,
        fieldCosts: row.field_costs,
        modelCosts: row.model_costs,
        otherCosts: row.other_costs,
      },
      createdAt: row.created_at,
      updatedAt: row.updated_at,
      assetKeys: readStoredKeys(row.id),
    };
  }

  return { listCollections, getCollection, searchAssets, createCollection, updateCollection, deleteCollection };
}

function readText(value: unknown): string | null {
  return String(value ?? '').trim() || null;
}

function readAmount(value: unknown): number {
  const amount = Number(value);
  return Number.isFinite(amount) ? Math.max(amount, 0) : 0;
}

function readKeys(value: unknown = []): string[] {
  if (!Array.isArray(value)) throw new Error('The selected assets must be a list.');
  return [...new Set(value.map(readText))].filter(key => key !== null);
}
