import { Worker } from 'node:worker_threads';

import type { Database } from 'better-sqlite3';
import type { KeywordThemeState, ThemeDiversificationResult } from '../../shared/keywordThemes.ts';
import { keywordThemeWorkerFile } from '../common/paths.ts';
import { createMarks, endWork } from '../common/undisturbed.ts';
import type { Reading } from '../figures/thread/models.ts';
import type { ThemeWorkerData, ThemeWorkerReply, ThemeWorkerRequest } from './worker.ts';

/** How long a process that ends waits for the thread's piece of work, which takes a fraction of that. */
const LONGEST_WORK_MS = 5000;

const CREATE_TABLE = `
  CREATE TABLE IF NOT EXISTS keyword_theme_cache (
    id INTEGER PRIMARY KEY CHECK (id = 1),
    fingerprint TEXT NOT NULL,
    calculated_at TEXT NOT NULL,
    result_json TEXT NOT NULL
  )`;
const STORE_RESULT = `
  INSERT INTO keyword_theme_cache (id, fingerprint, calculated_at, result_json) VALUES (1, ?, ?, ?)
  ON CONFLICT (id) DO UPDATE SET
    fingerprint = excluded.fingerprint, calculated_at = excluded.calculated_at, result_json = excluded.result_json`;

/** Calculates the portfolio's themes in a thread of their own, and keeps the last result. */
export function createKeywordThemesService(
  db: Database, reading: Reading['keywordThemes'], script: string | URL = keywordThemeWorkerFile,
) {
  let calculation: Promise<KeywordThemeState> | null = null;

  async function calculate(): Promise<KeywordThemeState> {
    // Taken before the assets are read: what is stored from here on makes the result stale.
    const fingerprint = await reading.themeFingerprint();
    const result = await runThemeWorker(await reading.getThemeAssets(), script);
    const calculatedAt = new Date().toISOString();
    db.exec(CREATE_TABLE);
    db.prepare(STORE_RESULT).run(fingerprint, calculatedAt, JSON.stringify(result));
    return { status: 'ready', stale: false, calculatedAt, result };
  }

  return {
    /** Whoever asks during a calculation gets its result. */
    calculateKeywordThemes(): Promise<KeywordThemeState> {
      calculation ??= calculate().finally(() => { calculation = null; });
      return calculation;
    },
  };
}

export async function runThemeWorker(
  assets: Uint8Array<ArrayBuffer>, script: string | URL, marks = createMarks(),
): Promise<ThemeDiversificationResult> {
  const worker = new Worker(script, { workerData: { marks } satisfies ThemeWorkerData });
  const leave = (): void => endWork(marks, LONGEST_WORK_MS);
  process.on('exit', leave);
  try {
    return await new Promise((resolve, reject) => {
      worker.once('message', (reply: ThemeWorkerReply) => {
        if (reply.ok) resolve(reply.result);
        else reject(new Error(reply.error || 'Theme analysis failed.'));
      });
      worker.once('error', reject);
      worker.once('exit', code => reject(new Error(`Theme analysis worker stopped with code ${code}.`)));
      worker.postMessage({ assets } satisfies ThemeWorkerRequest, [assets.buffer]);
    });
  } finally {
    process.off('exit', leave);
    await worker.terminate();
  }
}
