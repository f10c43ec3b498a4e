import BetterSqlite, { type Database } from 'better-sqlite3';
import { parseRecord, type RawRecord } from '../assetDb/helpers.ts';
import { JOURNAL_BYTES } from '../assetDb/slices.ts';
import { KEYWORD_COUNT } from '../keywords.ts';
import { getSaleKind } from '../saleKinds.ts';
import { getFileKey } from './assets/originalFilename.ts';
import { getItemMediaWords, getSaleMediaWords } from './mediaWords.ts';
import { hasRewritten, noteRewrite } from './rewriteOnce.ts';

/** How long a write waits for the application's own writes, or for another program, to let go of the file. */
const BUSY_TIMEOUT_MS = 5000;
const ROWS_AT_ONCE = 1000;
const FILL = 'fill_sale_kinds_v1';
const FILL_KEYS = 'fill_file_keys_v1';

const SELECT_ANY = 'SELECT 1 FROM earnings UNION ALL SELECT 1 FROM assets LIMIT 1';

const FILL_SALES = `
  UPDATE earnings SET
    sale_kind = sale_kind_of(
      agency_id, asset_id, original_filename, transaction_type, product_type, license_type, raw_json
    ),
    media_words = sale_media_words(agency_id, raw_json, asset_type),
    asset_row_id = (
      SELECT id FROM assets WHERE agency_id = earnings.agency_id AND source_id = earnings.asset_id
    )
  WHERE id > ? AND id <= ? AND sale_kind IS NULL AND source_transaction_id IS NOT NULL`;

const FILL_ITEMS = `
  UPDATE assets SET media_words = item_media_words(agency_id, raw_json, asset_type, duration_seconds)
  WHERE id > ? AND id <= ? AND media_words IS NULL AND asset_id IS NOT NULL`;

const FILL_FILE_KEYS = `
  UPDATE assets SET file_key = file_key_of(original_filename)
  WHERE id > ? AND id <= ? AND file_key_of(original_filename) IS NOT NULL`;

// The indexes hold what figures are made from, so that neither a year's sums nor reading all sales and items touches their
// records. Created after the columns are filled, they cost a tenth of what keeping them up to date meanwhile would.
const CREATE_INDEXES = `
  DROP INDEX IF EXISTS idx_earnings_day_figures;
  CREATE INDEX IF NOT EXISTS idx_earnings_figures
    ON earnings (sale_date, agency_id, sale_kind, media_words, asset_row_id, earnings_usd);
  CREATE INDEX IF NOT EXISTS idx_earnings_terms
    ON earnings (product_type, license_type, country_code, sales_territory);
  CREATE INDEX IF NOT EXISTS idx_assets_upload_day ON assets (COALESCE(upload_date, SUBSTR(upload_timestamp, 1, 10)));
  CREATE INDEX IF NOT EXISTS idx_assets_kind ON assets (agency_id, media_words, asset_type, status, is_gen_tech);
  CREATE INDEX IF NOT EXISTS idx_assets_format ON assets (width_px, height_px, duration_seconds, fps, file_size_bytes);
  CREATE INDEX IF NOT EXISTS idx_assets_rights ON assets (
    is_exclusive, is_editorial, has_model_release, has_property_release, ${KEYWORD_COUNT}
  );`;

/**
 * Adds what figures are made from to rows that were normalised without it: `sale_kind`, `media_words` and `asset_row_id` of
 * sales, `media_words` and `file_key` of items, and the indexes of these. (Normalising all sales again would need the
 * exchange rates of all their days.)
 *
 * A million sales take a quarter of a minute at best. So the thread that answers the pages does it, before its first
 * answer: the windows show meanwhile, and no figure comes from half of the rows. What is done stays done when the
 * application ends before.
 */
export function completeFigures(file: string): void {
  const db = new BetterSqlite(file, { timeout: BUSY_TIMEOUT_MS });
  try {
    // A power cut may cost the last slices, which are then made again: so few syncs are enough.
    db.exec(`
      PRAGMA synchronous = NORMAL;
      PRAGMA checkpoint_fullfsync = ON;
      PRAGMA wal_autocheckpoint = 10000;
      PRAGMA journal_size_limit = ${JOURNAL_BYTES};`);
    addFigures(db);
  } finally {
    db.close();
  }
}

/** Whether the first answer still waits for `completeFigures`. */
export function hasFiguresToAdd(db: Database): boolean {
  return ![FILL, FILL_KEYS].every(id => hasRewritten(db, id));
}

/** A database without rows gets its indexes at once, and has nothing to fill. */
export function migrateFigures(db: Database): void {
  if (!hasRewritten(db, FILL) && !db.prepare(SELECT_ANY).get()) addFigures(db);
}

function addFigures(db: Database): void {
  if (!hasRewritten(db, FILL)) {
    defineFunctions(db);
    runInSlices(db, 'earnings', FILL_SALES);
    runInSlices(db, 'assets', FILL_ITEMS);
    noteRewrite(db, FILL);
  }
  if (!hasRewritten(db, FILL_KEYS)) {
    db.function('file_key_of', name => getFileKey(name as string | null));
    runInSlices(db, 'assets', FILL_FILE_KEYS);
    noteRewrite(db, FILL_KEYS);
  }
  db.exec(CREATE_INDEXES);
}

function runInSlices(db: Database, table: 'earnings' | 'assets', update: string): void {
  const lastId = db.prepare<[], number>(`SELECT COALESCE(MAX(id), 0) FROM ${table}`).pluck().get()!;
  const run = db.prepare<[number, number]>(update);
  for (let id = 0; id < lastId; id += ROWS_AT_ONCE) {
    const startedAt = performance.now();
    run.run(id, id + ROWS_AT_ONCE);
    rest((performance.now() - startedAt) / 4);
  }
}

/** Stops this thread, so that the application, which must not wait long, can write in between. */
function rest(ms: number): void {
  Atomics.wait(new Int32Array(new SharedArrayBuffer(Int32Array.BYTES_PER_ELEMENT)), 0, 0, ms);
}

function defineFunctions(db: Database): void {
  let last = { text: undefined as unknown, record: {} };
  /** Two of the functions below read the same record of a sale: it is parsed once. */
  function parse(text: unknown): RawRecord {
    if (text !== last.text) last = { text, record: parseRecord(text) };
    return last.record;
  }
  db.function('sale_kind_of', (agency_id, asset_id, original_filename, transaction_type, product_type, license_type, raw) => (
    getSaleKind({
      agency_id, asset_id, original_filename, transaction_type, product_type, license_type, raw_json: parse(raw),
    })));
  db.function('sale_media_words', (agencyId, raw, type) => getSaleMediaWords(agencyId, parse(raw), type));
  db.function('item_media_words', (agencyId, raw, type, seconds) =>
    getItemMediaWords(agencyId, parse(raw), type, seconds));
}
