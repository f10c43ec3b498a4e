import { fork } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { parseArgs } from 'node:util';
import BetterSqlite, { type Database } from 'better-sqlite3';
import { applySchema, getDatabase } from '../app/src/main/database/assetDatabase.ts';
import { getColumnNames } from '../app/src/main/database/assetDb/rawSchema.ts';
import { inTransaction } from '../app/src/main/database/assetDb/transaction.ts';
import { normalizePendingAssetsInSlices } from '../app/src/main/database/normalization/assets/index.ts';
import { normalizePendingEarnings } from '../app/src/main/database/normalization/earnings/index.ts';
import { setUserDataFolder } from '../app/src/platform/userData.ts';
import { createPortfolio, saveBatch, type Batch } from './portfolio.ts';

type Table = 'assets' | 'earnings';

/** Milliseconds of the store and of plain SQLite on the same rows. */
interface Work {
  rows: number;
  storeMs: number;
  plainMs: number;
  /** The longest time for which the process answered nothing. */
  longestMs: number;
}

interface Filling {
  saving: Record<Table, Work>;
  normalizing: Record<Table, Work>;
}

const TARGETS = { saving: 2, silenceMs: 100, openingMs: 100 };
const OPENINGS = 7;
const IDENTITY: Record<Table, string> = { assets: 'source_id', earnings: 'transaction_key, sale_date' };

const { values: options } = parseArgs({
  options: { scale: { type: 'string', default: '1' }, step: { type: 'string' }, folder: { type: 'string' } },
});
const scale = Number(options.scale);

if (options.step) process.once('disconnect', () => process.exit(1));
if (options.step === 'fill') await answer(fill(options.folder!));
else if (options.step === 'open') await answer(open(options.folder!));
else await compare();

async function compare(): Promise<void> {
  const folder = mkdtempSync(join(tmpdir(), 'brindlemark-store-'));
  try {
    printFilling(await runStep<Filling>('fill', join(folder, 'full')));
    const openings: Record<string, number[]> = { full: [], empty: [] };
    for (let run = 0; run < OPENINGS; run += 1) {
      for (const name in openings) openings[name]!.push(await runStep<number>('open', join(folder, name)));
    }
    const [full, empty] = Object.values(openings).map(median);
    console.log(`\nopen: ${full!.toFixed(0)} ms, empty ${empty!.toFixed(0)} ms (target +${TARGETS.openingMs} ms)`);
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}

/** Like the application, a step ends without closing its database: the next opening finds its journal. */
function runStep<Result>(step: string, folder: string): Promise<Result> {
  const child = fork(fileURLToPath(import.meta.url), [`--step=${step}`, `--folder=${folder}`, `--scale=${scale}`], {
    stdio: ['ignore', 'ignore', 'inherit', 'ipc'],
  });
  return new Promise((resolve, reject) => {
    child.once('message', result => resolve(result as Result));
    child.once('exit', code => reject(new Error(`Step ${step} ended with ${code} before it answered.`)));
  });
}

async function answer(result: unknown): Promise<void> {
  process.send!(await result, () => process.exit(0));
}

function open(folder: string): number {
  setUserDataFolder(folder);
  return time(getDatabase);
}

async function fill(folder: string): Promise<Filling> {
  setUserDataFolder(folder);
  const db = getDatabase();
  const plain = openPlainDatabase(join(folder, 'plain.sqlite'), db);
  const saving = { assets: noWork(), earnings: noWork() };

  for (const batch of createPortfolio(scale)) {
    const work = saving[batch.table];
    const storeMs = time(() => saveBatch(batch));
    work.rows += batch.records.length;
    work.storeMs += storeMs;
    work.longestMs = Math.max(work.longestMs, storeMs);
    work.plainMs += insertPlainly(db, plain, batch);
  }
  const normalizing = {
    assets: await compareNormalizing('assets', () => normalizePendingAssetsInSlices(db)),
    earnings: await compareNormalizing('earnings', () =>
      normalizePendingEarnings(db, {
        fxProvider: async ({ date }) => ({ rateDate: date, rateToUsd: 1.1, source: 'bench' }),
      }),
    ),
  };
  return { saving, normalizing };

  async function compareNormalizing(table: Table, normalize: () => Promise<{ normalized: number }>): Promise<Work> {
    const silence = watchSilence();
    const startedAt = performance.now();
    const { normalized: rows } = await normalize();
    const storeMs = performance.now() - startedAt;
    return { rows, storeMs, longestMs: silence.end(), plainMs: updatePlainly(db, plain, table) };
  }
}

/** A second database with the same tables, indexes and settings. */
function openPlainDatabase(path: string, like: Database): Database {
  const db = new BetterSqlite(path);
  for (const setting of ['journal_mode', 'synchronous', 'cache_size', 'foreign_keys']) {
    db.pragma(`${setting} = ${like.pragma(setting, { simple: true })}`);
  }
  applySchema(db);
  return db;
}

function insertPlainly(from: Database, to: Database, { table, agencyId }: Batch): number {
  const columns = `id, agency_id, ${IDENTITY[table]}, raw_json, first_seen_at, last_seen_at`;
  const rows = from.prepare(`SELECT ${columns} FROM ${table} WHERE agency_id = ?`).raw().all(agencyId);
  const insert = to.prepare(`INSERT INTO ${table} (${columns}) VALUES (${columns.replace(/\w+/g, '?')})`);
  return time(() => inTransaction(to, () => rows.forEach(row => insert.run(row))));
}

/** Writes the normalised values without working them out, in transactions of the usual size. */
function updatePlainly(from: Database, to: Database, table: Table): number {
  const raw = ['id', 'agency_id', 'source_id', 'transaction_key', 'raw_json', 'first_seen_at', 'last_seen_at'];
  const written = [...getColumnNames(from, table)].filter(column => !raw.includes(column));
  const select = from.prepare(`SELECT ${written}, id FROM ${table} WHERE id > ? ORDER BY id LIMIT 500`).raw();
  const update = to.prepare(`UPDATE ${table} SET ${written.map(column => `${column} = ?`)} WHERE id = ?`);
  let spentMs = 0;
  let rows = select.all(0) as unknown[][];
  while (rows.length > 0) {
    spentMs += time(() => inTransaction(to, () => rows.forEach(row => update.run(row))));
    rows = select.all(rows.at(-1)!.at(-1)) as unknown[][];
  }
  return spentMs;
}

/** Measures how long timers had to wait, as a page's request would. */
function watchSilence(): { end(): number } {
  let longest = 0;
  let last = performance.now();
  const timer = setInterval(() => {
    const now = performance.now();
    longest = Math.max(longest, now - last);
    last = now;
  }, 1);
  return {
    end() {
      clearInterval(timer);
      return longest;
    },
  };
}

function printFilling({ saving, normalizing }: Filling): void {
  const lines = [
    ['', 'store', 'plain SQLite', 'ratio', 'longest wait', 'target'],
    describe('save items', saving.assets, `${TARGETS.saving} times`),
    describe('save sales', saving.earnings, `${TARGETS.saving} times`),
    describe('normalise items', normalizing.assets, `wait ${TARGETS.silenceMs} ms`),
    describe('normalise sales', normalizing.earnings, `wait ${TARGETS.silenceMs} ms`),
  ];
  const widths = lines[0]!.map((_, column) => Math.max(...lines.map(line => line[column]!.length)));
  const count = (work: Work) => work.rows.toLocaleString('en');
  console.log(`Local store with ${count(saving.assets)} items and ${count(saving.earnings)} sales\n`);
  for (const line of lines) {
    const cells = line.map((cell, column) => (column === 0 ? cell.padEnd(widths[0]!) : cell.padStart(widths[column]!)));
    console.log(cells.join('  '));
  }
}

function describe(name: string, { rows, storeMs, plainMs, longestMs }: Work, target: string): string[] {
  const pace = (ms: number) => `${Math.round((rows / ms) * 1000).toLocaleString('en')} rows/s`;
  return [name, pace(storeMs), pace(plainMs), (storeMs / plainMs).toFixed(2), `${longestMs.toFixed(0)} ms`, target];
}

function time(work: () => void): number {
  const startedAt = performance.now();
  work();
  return performance.now() - startedAt;
}

function median(values: number[]): number {
  return values.sort((a, b) => a - b)[Math.floor(values.length / 2)]!;
}

function noWork(): Work {
  return { rows: 0, storeMs: 0, plainMs: 0, longestMs: 0 };
}
