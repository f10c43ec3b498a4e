import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { parseArgs } from 'node:util';
import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';

import {
  getDatabase, getEarningsSyncState, markEarningsSyncComplete, savePortfolioSnapshot,
} from '../app/src/main/database/assetDatabase.ts';
import { normalizePendingAssetsInSlices } from '../app/src/main/database/normalization/assets/index.ts';
import { normalizePendingEarnings } from '../app/src/main/database/normalization/earnings/index.ts';
import { createReadingThread } from '../app/src/main/reading/client.ts';
import { createReadModels, type Reading, type ReadModels } from '../app/src/main/reading/models.ts';
import { setUserDataFolder } from '../app/src/platform/userData.ts';
import type { StoredGoal } from '../app/src/shared/goals.ts';
import { median, printTable, time, watchSilence } from './measuring.ts';
import { createPortfolio, saveBatch } from './portfolio.ts';

/** The models answer the bench itself and, as promises, through the reading thread. */
type Asked = Reading | ReadModels;

interface Read {
  name: string;
  /** What a page asks when it opens. */
  first(models: Asked): unknown;
  /** What it asks when the user has chosen another filter. Absent: it has none and asks the same again. */
  next?(models: Asked): unknown;
}

interface Result {
  firstMs: number;
  nextMs: number;
  /** The longest time for which the main process answered nothing. */
  silenceMs: number;
  /** What the model keeps between its answers. */
  heldBytes: number;
}

const uploadsByType = { photos: 20, videos: 10, aiPhotos: 5, aiVideos: 0 };
/** As many as there can be, begun a year ago. */
const GOALS = Array.from({ length: 5 }, (_, id): StoredGoal => ({
  id, name: `Goal ${id}`, mode: id % 2 ? 'uploads' : 'outcome', metric: 'earnings', period: 'monthly',
  target: id % 2 ? null : 5000, months: 24, uploadsPerMonth: 35, uploadsByType, dashboardVisible: false,
  startDate: new Date(Date.now() - 365 * 24 * 60 * 60 * 1000).toISOString().slice(0, 10), createdAt: '',
}));

/** One entry for each read model; a model of several pages has one for each. */
const READS: Read[] = [
  { name: 'dashboard', first: ({ dashboard }) => dashboard.getFigures() },
  {
    name: 'sales graph',
    first: ({ sales }) => sales.getSalesAnalytics({ period: 'month' }),
    next: ({ sales }) => sales.getSalesAnalytics({ period: 'all', secondaryMetric: 'downloads' }),
  },
  {
    name: 'sold files',
    first: ({ salesAssets }) => salesAssets.getSalesAssets({ period: 'month' }),
    next: ({ salesAssets }) => salesAssets.getSalesAssets({ tab: 'best', period: 'all' }),
  },
  {
    name: 'first sales',
    first: ({ hotSales }) => hotSales.getOverview(),
    next: ({ hotSales }) => hotSales.getOverview({ period: 'all' }),
  },
  {
    name: 'top performers',
    first: ({ hotSales }) => hotSales.getOverview({ view: 'hot' }),
    next: ({ hotSales }) => hotSales.getOverview({ view: 'hot', period: 'all', limit: 20 }),
  },
  {
    name: 'sales statistics',
    first: ({ salesStats }) => salesStats.getSalesStats({ period: 'all' }),
    next: ({ salesStats }) => salesStats.getSalesStats({ period: 'all', assetType: 'image' }),
  },
  {
    name: 'portfolio health',
    first: ({ portfolioHealth }) => portfolioHealth.getPortfolioHealth({}),
    next: ({ portfolioHealth }) => portfolioHealth.getPortfolioHealth({ salesPeriod: 'all', cohortGrouping: 'quarter' }),
  },
  {
    name: 'upload statistics',
    first: ({ uploadStats }) => uploadStats.getUploadStats({ period: 'all', contentPeriod: 'all' }),
    next: ({ uploadStats }) => uploadStats.getUploadStats({ period: 'all', contentPeriod: 'all', agency: 'getty' }),
  },
  { name: 'portfolio overlap', first: ({ portfolio }) => portfolio.getOverview() },
  {
    name: 'portfolio composition',
    first: ({ portfolio }) => portfolio.getDistributions('all'),
    next: ({ portfolio }) => portfolio.getDistributions('adobe'),
  },
  {
    name: 'portfolio search',
    first: ({ portfolio }) => portfolio.searchAssets({ query: 'number 77' }),
    next: ({ portfolio }) => portfolio.searchAssets({ query: 'sunset', media: 'videos' }),
  },
  {
    name: 'keywords',
    first: ({ keywords }) => keywords.getKeywordAnalysis(),
    next: ({ keywords }) => keywords.getKeywordAnalysis({ salesPeriod: 'all', agency: 'getty' }),
  },
  { name: 'goals', first: ({ goals }) => goals.getOverview(GOALS) },
  {
    name: 'files for collections',
    first: ({ collections }) => collections.searchAssets({}),
    next: ({ collections }) => collections.searchAssets({ search: 'sunset', sort: 'earnings', page: 3 }),
  },
  {
    name: 'notification rules',
    first: ({ notifications }) => notifications.getFigures(),
    next: ({ notifications }) => notifications.getFigures({ bestSeller: { metric: 'earnings', period: 'month' } }),
  },
];

const ITEMS = 600_000;
const SCANS = 5;
const PLAIN_SCAN = 'SELECT agency_id, COUNT(*), SUM(earnings_usd) FROM earnings GROUP BY agency_id';
const TARGETS = { firstScans: 5, nextScans: 0.5, silenceMs: 100, heldMb: 400 };

const { values: options } = parseArgs({ options: { scale: { type: 'string', default: '1' } } });
const folder = mkdtempSync(join(tmpdir(), 'brindlemark-reading-'));
try {
  setUserDataFolder(folder);
  await fillStore(Number(options.scale));
  await compare();
} finally {
  getDatabase().close();
  rmSync(folder, { recursive: true, force: true });
}

async function fillStore(scale: number): Promise<void> {
  const db = getDatabase();
  const logger = { log() {}, error: console.error };
  db.pragma('synchronous = OFF');
  for (const batch of createPortfolio(scale, ITEMS)) {
    saveBatch(batch);
    await getEarningsSyncState(batch.agencyId);
    markEarningsSyncComplete(batch.agencyId);
    if (batch.table === 'assets') savePortfolioSnapshot(batch.agencyId, { total: batch.records.length });
  }
  await normalizePendingAssetsInSlices(db, { logger });
  await normalizePendingEarnings(db, {
    logger,
    fxProvider: async ({ date }) => ({ rateDate: date, rateToUsd: 1.1, source: 'bench' }),
  });
}

async function compare(): Promise<void> {
  const db = getDatabase();
  const scan = db.prepare(PLAIN_SCAN);
  const scans: number[] = [];
  for (let run = 0; run < SCANS; run += 1) scans.push(await time(() => scan.all()));
  const scanMs = median(scans);

  const models = createReadModels(db);
  const results: Result[] = [];
  for (const read of READS) results.push({ ...await measureTimes(read), heldBytes: await measureMemory(read, models) });

  const [items, sales] = ['assets', 'earnings'].map(table =>
    db.prepare<[], number>(`SELECT COUNT(*) FROM ${table}`).pluck().get()!.toLocaleString('en'));
  console.log(`Reads with ${items} items and ${sales} sales, beside one grouped scan of the sales: ${scanMs.toFixed(0)} ms\n`);
  const inScans = (ms: number) => `${ms.toFixed(0)} ms = ${(ms / scanMs).toFixed(2)} scans`;
  const inMegabytes = (bytes: number) => `${(bytes / 2 ** 20).toFixed(0)} MB`;
  printTable([
    ['', 'first answer', 'another filter', 'main process waits', 'memory held'],
    ...results.map(({ firstMs, nextMs, silenceMs, heldBytes }, index) =>
      [READS[index]!.name, inScans(firstMs), inScans(nextMs), `${silenceMs.toFixed(0)} ms`, inMegabytes(heldBytes)]),
    ['all', '', '', '', inMegabytes(results.reduce((sum, { heldBytes }) => sum + heldBytes, 0))],
    [
      'target', `${TARGETS.firstScans} scans`, `${TARGETS.nextScans} scans`, `${TARGETS.silenceMs} ms`,
      `${TARGETS.heldMb} MB in all`,
    ],
  ]);
}

/** Asks a thread that has read nothing yet, and makes of the answers what a page is sent. */
async function measureTimes({ first, next = first }: Read): Promise<Omit<Result, 'heldBytes'>> {
  const script = new URL('../tests/support/readingThread.mjs', import.meta.url);
  const { reading, end } = createReadingThread(getDatabase().name, { script });
  await reading.dashboard.getLatestSales(1);
  const silence = watchSilence();
  const firstMs = await time(async () => JSON.stringify(await first(reading)));
  const nextMs = await time(async () => JSON.stringify(await next(reading)));
  const silenceMs = silence.end();
  await end();
  return { firstMs, nextMs, silenceMs };
}

async function measureMemory({ first, next = first }: Read, models: ReadModels): Promise<number> {
  const before = getUsedBytes();
  first(models);
  next(models);
  return Math.max(getUsedBytes() - before, 0);
}

function getUsedBytes(): number {
  setFlagsFromString('--expose-gc');
  runInNewContext('gc')();
  const { heapUsed, external } = process.memoryUsage();
  return heapUsed + external;
}
