import type { Database } from 'better-sqlite3';
import { type KeywordThemeState, THEME_ALGORITHM_VERSION, type ThemeDiversificationResult, type ThemeExample } from '../../../shared/keywordThemes.ts';
import { parseJson } from '../../database/assetDb/helpers.ts';
import { getSalesData } from '../../database/salesData/index.ts';
import { themeAssets } from './assets.ts';
import { shuffle } from '../../common/shuffle.ts';

interface StoredResult {
  fingerprint: string;
  calculated_at: string;
  result_json: string;
}

const SHOWN_EXAMPLES = 18;

const SELECT_TABLE = "SELECT 1 FROM sqlite_master WHERE type = 'table' AND name = 'keyword_theme_cache'";
const SELECT_RESULT = 'SELECT fingerprint, calculated_at, result_json FROM keyword_theme_cache WHERE id = 1';
const SELECT_FINGERPRINT = `
  SELECT COUNT(*), COALESCE(MAX(id), 0), COALESCE(SUM(LENGTH(keywords)), 0), COALESCE(SUM(LENGTH(title)), 0)
  FROM assets
  WHERE keywords <> '' AND gone_since IS NULL`;

/** Reads the themes that were calculated last, and what the next calculation needs. Nothing here calculates them. */
export function createKeywordThemesRepository(db: Database) {
  function getKeywordThemes(): KeywordThemeState {
    const stored = readResult();
    if (!stored) return { status: 'empty', stale: false, result: null };
    const { fingerprint, calculatedAt, result } = stored;
    return { status: 'ready', stale: fingerprint !== themeFingerprint(), calculatedAt, result };
  }

  function readResult() {
    // The first calculation makes the table.
    if (!db.prepare(SELECT_TABLE).get()) return null;
    const row = db.prepare<[], StoredResult>(SELECT_RESULT).get();
    const result = parseJson(row?.result_json) as ThemeDiversificationResult | null;
    return row && result ? { fingerprint: row.fingerprint, calculatedAt: row.calculated_at, result } : null;
  }

  /** Another choice of the theme's examples with every call. */
  function getKeywordThemeExamples(themeId: unknown): ThemeExample[] {
    const theme = readResult()?.result.themes.find(({ id }) => id === Number(themeId));
    return shuffle(theme?.examples ?? []).slice(0, SHOWN_EXAMPLES);
  }

  /** Changes when items with keywords have come, gone or changed. */
  function themeFingerprint(): string {
    return getSalesData(db).keep(themeFingerprint, () => (
      [THEME_ALGORITHM_VERSION, ...db.prepare<[], number[]>(SELECT_FINGERPRINT).raw().get()!].join(':')));
  }

  return {
    getKeywordThemes,
    getKeywordThemeExamples,
    themeFingerprint,
    /** As JSON, for the thread that calculates: bytes go from thread to thread without being copied. */
    getThemeAssets: () => new TextEncoder().encode(JSON.stringify(themeAssets(db, getSalesData(db)))),
  };
}
