/*
 * Compares a first import into the store with plain SQLite writing the same rows, and the opening
 * of a full store with that of an empty one. Started without a step, the program is the parent: it
 * forks itself for each step, so that every import or opening begins in a fresh process, and
 * prints what the children send back. The import step drives the real refresh run with a reader
 * that creates its data, and times the saving callbacks. Afterwards it copies the stored rows into
 * a second database to obtain the plain times.
 */
import { fork } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { parseArgs } from 'node:util';
import BetterSqlite, { type Database, type Statement } from 'better-sqlite3';
import { systemClock } from '../app/src/main/common/clock.ts';
import { applySchema, getDatabase } from '../app/src/main/database/assetDatabase.ts';
import { getColumnNames } from '../app/src/main/database/assetDb/rawSchema.ts';
import { saveSubmissions } from '../app/src/main/database/assetDb/submissionsStore.ts';
import { inTransaction } from '../app/src/main/database/assetDb/transaction.ts';
import type { RawAssetRecord, RawEarningsTransaction } from '../app/src/main/database/records.ts';
import type { AgencyReader } from '../app/src/main/scraper/readers.ts';
import { setUserDataFolder } from '../app/src/platform/userData.ts';
import { checkRatio, median, printTable, time, watchSilence } from './measuring.ts';
import { createAccount } from './portfolio.ts';

type Table = 'assets' | 'earnings';
/**
 * In the order of the run. The run's progress messages move it from one stage to the next.
 */
type Stage = 'items' | 'sales' | 'finishing';

/** Milliseconds of a first import and of plain SQLite on the same rows. */
interface Work {
  rows: number;
  /**
   * For items and sales, the sum of the saving calls without the making of the data. For
   * finishing, the whole time from the start of that stage to the end of the run.
   */
  storeMs: number;
  plainMs: number;
  /** The longest time for which the process answered nothing. */
  longestMs: number;
}

const AGENCY_ID = 'shutterstock';
/**
 * The ratio goes through checkRatio; the silence and the opening time are printed beside their
 * targets.
 */
const TARGETS = { ratio: 2, silenceMs: 100, openingMs: 100 };
const OPENINGS = 7;
const YEARS = 10;
const PAGE_ITEMS = 100;
/** What the store puts into one transaction of a long save. */
const SLICE_ROWS = 500;
/**
 * The columns filled when a row is saved. The remaining ones count as typed columns, which
 * updatePlainly writes, so a column moved between the two groups shifts work between the plain
 * times.
 */
const RAW_COLUMNS = {
  assets: ['id', 'agency_id', 'source_id', 'raw_json', 'first_seen_at', 'last_seen_at'],
  earnings: ['id', 'agency_id', 'transaction_key', 'raw_json', 'first_seen_at', 'last_seen_at'],
};

const { values: options } = parseArgs({
  options: { scale: { type: 'string', default: '1' }, step: { type: 'string' }, folder: { type: 'string' } },
});
const scale = Number(options.scale);

// The channel closes when the parent ends. Without this, a child could go on importing with nobody
// left to take its answer.
if (options.step) process.once('disconnect', () => process.exit(1));
// A step that fails rejects here and ends the child with an error code, which the parent reports
// as a step that ended before it answered.
if (options.step === 'import') await answer(importAccount(options.folder!));
else if (options.step === 'open') await answer(open(options.folder!));
else await compare();

async function compare(): Promise<void> {
  const folder = mkdtempSync(join(tmpdir(), 'brindlemark-store-'));
  try {
    printImport(await runStep<Record<Stage, Work>>('import', join(folder, 'full')));
    // The import has filled the first folder; the second is first used by an opening. Taking turns
    // lets a busy moment meet both, and the median of seven keeps the one opening that creates the
    // empty database from deciding the result.
    const openings: Record<string, number[]> = { full: [], empty: [] };
    for (let run = 0; run < OPENINGS; run += 1) {
      for (const name in openings) openings[name]!.push(await runStep<number>('open', join(folder, name)));
    }
    // Relies on the order of the keys above. With 140 ms for the full store and 60 ms for the
    // empty one, the difference of 80 ms is within the target.
    const [full, empty] = Object.values(openings).map(median);
    console.log(`\nopen: ${full!.toFixed(0)} ms, empty ${empty!.toFixed(0)} ms (target +${TARGETS.openingMs} ms)`);
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}

/** Like the application, a step ends without closing its database: the next opening finds its journal. */
function runStep<Result>(step: string, folder: string): Promise<Result> {
  // The output of a child is dropped so that it cannot mix with the tables; its errors still reach
  // the terminal, and the result travels over the IPC channel.
  const child = fork(fileURLToPath(import.meta.url), [`--step=${step}`, `--folder=${folder}`, `--scale=${scale}`], {
    stdio: ['ignore', 'ignore', 'inherit', 'ipc'],
  });
  return new Promise((resolve, reject) => {
    child.once('message', result => resolve(result as Result));
    // Also fires after a normal answer, but the promise is settled by then and the rejection has
    // no effect. An exit without an answer is a failure, even with code 0.
    child.once('exit', code => reject(new Error(`Step ${step} ended with ${code} before it answered.`)));
  });
}

async function answer(result: unknown): Promise<void> {
  // Exits in the callback, when the message has been handed over: exiting straight after send
  // could lose it.
  process.send!(await result, () => process.exit(0));
}

function open(folder: string): Promise<number> {
  setUserDataFolder(folder);
  return time(getDatabase);
}

/** The refresh run itself, with a reader that has everything at hand: pages come one by one, but without a wait. */
async function importAccount(folder: string): Promise<Record<Stage, Work>> {
  setUserDataFolder(folder);
  // The saved state is read from the data folder as soon as the module loads.
  const { scrapeAgencyUnlocked } = await import('../app/src/main/agencyManager/refreshRun.ts');
  const { getAgencyState, updateAgencyState } = await import('../app/src/main/agencies/agencyState.ts');
  const db = getDatabase();
  const account = createAccount(AGENCY_ID, scale);
  const work: Record<Stage, Work> = { items: noWork(), sales: noWork(), finishing: noWork() };
  let stage: Stage = 'items';
  let silence = watchSilence();
  let finishingAt = 0;

  const reader: AgencyReader = {
    getAccountSummary: async () => ({}),
    getPortfolio: () => nextTurn({ total: account.itemCount }),
    // Hands the items over page by page through onBatch and returns an empty list. With 250 items
    // the pages hold 100, 100 and 50. The items are created before the clock starts, so their
    // making is not charged to the store.
    getAssetDetails: async (_window, _agency, _state, scan) => {
      for (let first = 0; first < account.itemCount; first += PAGE_ITEMS) {
        await nextTurn();
        const length = Math.min(PAGE_ITEMS, account.itemCount - first);
        const items = Array.from({ length }, (_, index) => account.createItem(first + index));
        work.items.storeMs += await time(() => scan!.onBatch!(items));
      }
      return [];
    },
    openItemLists: async () => [],
    recordSubmissions: (db, agencyId, items) => saveSubmissions(db, agencyId, items.map(toSubmission)),
    syncSubmissions: async () => ({ warnings: [] }),
    // Splits the sales into ten answers, for the years 2001 to 2010. Rounding up leaves the last
    // one short: 1,005 sales make nine answers of 101 and one of 96.
    getEarnings: async (_window, _agency, _state, read) => {
      for (let year = 1; year <= YEARS; year += 1) {
        const sales = await takeSales(Math.ceil(account.saleCount / YEARS));
        const days = { startDate: `${2000 + year}-01-01`, endDate: `${2000 + year}-12-31` };
        work.sales.storeMs += await time(() => read!.onAnswer!({ read: days, sales, lacking: [] }));
      }
      return { transactions: [], initialImportComplete: true };
    },
  };

  updateAgencyState(AGENCY_ID, { enabled: true });
  const result = await scrapeAgencyUnlocked(AGENCY_ID, {
    checkAgencySession: async () => ({ success: true, state: getAgencyState(AGENCY_ID) }),
    createScrapeWindow: async () => ({ isDestroyed: () => true }) as never,
    getScraper: async () => reader,
    clock: systemClock,
    scrapeGettyUnlocked: async () => { throw new Error('Not Getty Images'); },
    sendProgress: (_agencyId, progress) => {
      // Other stages, or no progress at all, give undefined and change nothing. Repeated messages
      // of the current stage are ignored too, since entering again would restart its watch and its
      // clock.
      const next = ({ earnings: 'sales', finishing: 'finishing' } as Record<string, Stage>)[progress?.stage ?? ''];
      if (next && next !== stage) enter(next);
    },
  });
  if (!result.success) throw new Error(result.message);
  // Counts from the last change of stage, so it must be read before the plain copies below begin.
  work.finishing.storeMs = performance.now() - finishingAt;
  work[stage].longestMs = silence.end();

  work.items.rows = account.itemCount;
  work.sales.rows = account.saleCount;
  work.finishing.rows = account.itemCount + account.saleCount;

  const plain = openPlainDatabase(join(folder, 'plain.sqlite'), db);
  const submissionColumns = [...getColumnNames(db, 'agency_submissions')];
  // Saving an item also records a submission, so the plain time covers both tables. The sum awaits
  // one copy after the other; they never run at once.
  work.items.plainMs = await insertPlainly(db, plain, 'agency_submissions', submissionColumns, PAGE_ITEMS)
    + await insertPlainly(db, plain, 'assets', RAW_COLUMNS.assets, PAGE_ITEMS);
  work.sales.plainMs = await insertPlainly(db, plain, 'earnings', RAW_COLUMNS.earnings);
  work.finishing.plainMs = await updatePlainly(db, plain, 'assets') + await updatePlainly(db, plain, 'earnings');
  return work;

  // Closes the watch of the old stage before opening the next, so that each silence is charged to
  // one stage.
  function enter(next: Stage): void {
    work[stage].longestMs = silence.end();
    silence = watchSilence();
    stage = next;
    finishingAt = performance.now();
  }

  /** Takes the next sales. As from a site they come a page at a time, and other work gets its turn in between. */
  async function takeSales(count: number): Promise<RawEarningsTransaction[]> {
    const sales: RawEarningsTransaction[] = [];
    // Continues the iterator where the previous year stopped. A for...of loop would not do:
    // leaving it early closes a generator, and the following years would get nothing. The count is
    // checked after the push, so no sale is taken and then dropped.
    for (let sale = account.sales.next(); !sale.done; sale = account.sales.next()) {
      sales.push(sale.value);
      if (sales.length === count) break;
      if (sales.length % PAGE_ITEMS === 0) await nextTurn();
    }
    return sales;
  }
}

function toSubmission({ sourceId, title, keywords, ...raw }: RawAssetRecord) {
  return { sourceId: String(sourceId), status: 'approved', title: String(title), keywords: keywords as string[], raw };
}

/** A second database with the same tables, indexes and settings. */
function openPlainDatabase(path: string, like: Database): Database {
  const db = new BetterSqlite(path);
  // Settings are copied from the open store instead of being written out here, so that the
  // comparison stays fair when the store changes them.
  for (const setting of ['journal_mode', 'synchronous', 'cache_size', 'foreign_keys']) {
    db.pragma(`${setting} = ${like.pragma(setting, { simple: true })}`);
  }
  applySchema(db);
  return db;
}

/** Stores the same rows as they were saved, in transactions of the same size, without working anything out. */
function insertPlainly(
  from: Database, to: Database, table: string, columns: string[], size = SLICE_ROWS,
): Promise<number> {
  // An array in a template is joined with commas, so three columns give "(a,b,c) VALUES (?,?,?)".
  // The values bind by position: the select must name the columns in the same order.
  const insert = to.prepare(`INSERT INTO ${table} (${columns}) VALUES (${columns.map(() => '?')})`);
  return copyRows(from.prepare(`SELECT ${columns} FROM ${table} WHERE id > ? ORDER BY id LIMIT ${size}`), rows => {
    inTransaction(to, () => rows.forEach(row => insert.run(row)));
  });
}

/** Writes the typed columns of the same rows, also without working anything out. */
function updatePlainly(from: Database, to: Database, table: Table): Promise<number> {
  const columns = [...getColumnNames(from, table)].filter(column => !RAW_COLUMNS[table].includes(column));
  const update = to.prepare(`UPDATE ${table} SET ${columns.map(column => `${column} = ?`)} WHERE id = ?`);
  // The id is selected twice. The first is the page marker for copyRows and is cut off by slice;
  // the last binds to WHERE. A row [7, 'x', 3, 7] is thus written with 'x', 3 and 7.
  return copyRows(from.prepare(`SELECT id, ${columns}, id FROM ${table} WHERE id > ? ORDER BY id LIMIT ${SLICE_ROWS}`), rows => {
    inTransaction(to, () => rows.forEach(row => update.run(row.slice(1))));
  });
}

/** Milliseconds that the writing takes. The first column is the id. */
async function copyRows(select: Statement<[unknown]>, write: (rows: unknown[][]) => void): Promise<number> {
  let spentMs = 0;
  const read = (lastId: unknown) => select.raw().all(lastId) as unknown[][];
  // Each page starts after the last id of the one before, and an empty page ends the loop. Ids
  // must be above 0 and come in rising order. Reading happens outside the clock, so the result
  // holds writing time alone.
  for (let rows = read(0); rows.length > 0; rows = read(rows.at(-1)![0])) spentMs += await time(() => write(rows));
  return spentMs;
}

function printImport({ items, sales, finishing }: Record<Stage, Work>): void {
  const count = ({ rows }: Work) => rows.toLocaleString('en');
  const pace = ({ rows }: Work, ms: number) => `${Math.round((rows / ms) * 1000).toLocaleString('en')} rows/s`;
  const describe = (name: string, work: Work) => {
    // Above 1 the store is slower than plain SQLite: 12,000 ms against 8,000 ms gives 1.50. For
    // 600,000 rows, those 12,000 ms are a pace of 50,000 rows/s.
    const ratio = work.storeMs / work.plainMs;
    checkRatio(name, ratio, TARGETS.ratio);
    return [name, pace(work, work.storeMs), pace(work, work.plainMs), ratio.toFixed(2), `${work.longestMs.toFixed(0)} ms`];
  };
  console.log(`First import of one agency with ${count(items)} items and ${count(sales)} sales\n`);
  printTable([
    ['', 'store', 'plain SQLite', 'ratio', 'longest wait'],
    describe('save items', items),
    describe('save sales', sales),
    describe('normalise', finishing),
    ['target', '', '', `${TARGETS.ratio}`, `${TARGETS.silenceMs} ms`],
  ]);
}

/**
 * Returns a new object on each call, because the stages add to their own figures in place and must
 * not share one.
 */
function noWork(): Work {
  return { rows: 0, storeMs: 0, plainMs: 0, longestMs: 0 };
}
