/*
 * Times the dashboard's read beside one plain grouped scan of all sales, so that the result is a
 * ratio and leans less on the computer's speed. An invented portfolio is saved into a temporary
 * folder and normalized, then both are timed in turn, and the worst ratio is printed next to the
 * target.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { parseArgs } from 'node:util';

import { getAgencies } from '../app/src/main/agencies.ts';
import { createDashboardRepository } from '../app/src/main/dashboardRepository.ts';
import { createDashboardService } from '../app/src/main/dashboardService.ts';
import { getDatabase, savePortfolioSnapshot } from '../app/src/main/database/assetDatabase.ts';
import { normalizePendingAssetsInSlices } from '../app/src/main/database/normalization/assets/index.ts';
import { normalizePendingEarnings } from '../app/src/main/database/normalization/earnings/index.ts';
import { setUserDataFolder } from '../app/src/platform/userData.ts';
import { createPortfolio, saveBatch } from './portfolio.ts';

const TARGET = 0.5;
const RUNS = 9;
const PLAIN_SCAN = 'SELECT agency_id, COUNT(*), SUM(earnings_usd) FROM earnings GROUP BY agency_id';

const { values: options } = parseArgs({ options: { scale: { type: 'string', default: '1' } } });
const folder = mkdtempSync(join(tmpdir(), 'brindlemark-dashboard-'));
try {
  setUserDataFolder(folder);
  // A scale of 0.1 stores 10,002 items and 100,000 sales.
  await fillStore(Number(options.scale));
  await compare();
} finally {
  // Closed before the folder goes, since Windows refuses to delete a file that is still open.
  getDatabase().close();
  rmSync(folder, { recursive: true, force: true });
}

async function fillStore(scale: number): Promise<void> {
  const logger = { log() {}, error: console.error };
  for (const batch of createPortfolio(scale)) {
    saveBatch(batch);
    // One batch holds all items of its agency, so its length is the agency's total.
    if (batch.table === 'assets') savePortfolioSnapshot(batch.agencyId, { total: batch.records.length });
  }
  await normalizePendingAssetsInSlices(getDatabase(), { logger });
  await normalizePendingEarnings(getDatabase(), {
    logger,
    // A fixed rate keeps the network out of the run. It is there for the euros in every tenth
    // Adobe sale.
    fxProvider: async ({ date }) => ({ rateDate: date, rateToUsd: 1.1, source: 'bench' }),
  });
}

async function compare(): Promise<void> {
  const db = getDatabase();
  const scan = db.prepare(PLAIN_SCAN);
  // On the last day with sales every period is full, as it is for the user.
  const today = Date.parse(db.prepare<[], string>('SELECT MAX(sale_date) FROM earnings').pluck().get()!);
  const { getDashboardData } = createDashboardService({
    repository: createDashboardRepository(db, () => today),
    getAgencies,
    getRuntimeState: () => ({}),
  });

  const runs: { readMs: number; scanMs: number }[] = [];
  for (let run = 0; run < RUNS; run += 1) {
    // The properties are evaluated in order, so the scan starts after the read has ended and
    // neither slows the other.
    runs.push({ readMs: await time(getDashboardData), scanMs: await time(() => scan.all()) });
  }
  const sales = db.prepare<[], number>('SELECT COUNT(*) FROM earnings').pluck().get()!;
  console.log(`Dashboard with ${sales.toLocaleString('en')} sales, beside one grouped scan of them\n`);
  for (const { readMs, scanMs } of runs) {
    console.log(`read ${readMs.toFixed(1)} ms  scan ${scanMs.toFixed(1)} ms  ratio ${(readMs / scanMs).toFixed(2)}`);
  }
  // The highest ratio counts, not the average: 30 ms beside a scan of 80 ms is 0.38 and within the
  // target, 45 ms is 0.56 and not.
  const worst = Math.max(...runs.map(({ readMs, scanMs }) => readMs / scanMs));
  console.log(`\nworst ratio ${worst.toFixed(2)}, target ${TARGET}`);
}

async function time(work: () => unknown): Promise<number> {
  const startedAt = performance.now();
  await work();
  return performance.now() - startedAt;
}
