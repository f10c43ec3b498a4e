/*
 * Measures how long the read models take to answer, how long the main process is silent meanwhile,
 * and how much memory they keep, on a generated portfolio in a temporary folder. The store is
 * filled and normalised first. Then each round times the plain scans and, through a new reading
 * thread for each entry of the list, its first and next question. Medians are expressed as
 * multiples of the scans that an entry needs, so that the targets depend less on the speed of the
 * computer. The memory is measured last, with models in this process.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { parseArgs } from 'node:util';
import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';

import {
  getDatabase, getEarningsSyncState, markEarningsSyncComplete, markInitialEarningsImportComplete, savePortfolioSnapshot,
} from '../app/src/main/database/assetDatabase.ts';
import { normalizePendingAssets } from '../app/src/main/database/normalization/assets/index.ts';
import { normalizePendingEarnings } from '../app/src/main/database/normalization/earnings/index.ts';
import { createReadingThread } from '../app/src/main/figures/thread/client.ts';
import { createReadModels, type Reading, type ReadModels } from '../app/src/main/figures/thread/models.ts';
import { createNotificationService } from '../app/src/main/notifications/index.ts';
import { setUserDataFolder } from '../app/src/platform/userData.ts';
import type { StoredGoal } from '../app/src/shared/goals.ts';
import { checkRatio, median, printTable, time, watchSilence } from './measuring.ts';
import { createPortfolio, saveBatch } from './portfolio.ts';

/** The models answer the bench itself and, as promises, through the reading thread. */
type Asked = Reading | ReadModels;

/** Statements over the rows that an answer needs. No index holds the views or the keywords: the items' own rows are read. */
const SCANS = {
  sales: 'SELECT agency_id, COUNT(*), SUM(earnings_usd) FROM earnings GROUP BY agency_id',
  items: 'SELECT agency_id, COUNT(*), SUM(views) FROM assets GROUP BY agency_id',
  keywords: 'SELECT agency_id, SUM(LENGTH(keywords)) FROM assets GROUP BY agency_id',
};
type Scan = keyof typeof SCANS;
/**
 * Object.keys is typed as string[], hence the cast. The order of SCANS is also the order in which
 * the scans run and are printed.
 */
const SCAN_NAMES = Object.keys(SCANS) as Scan[];

/**
 * One row of the printed table. The scans in needs are the yardstick for both questions: naming
 * one too many makes the ratios look better than they are, and leaving one out makes them look
 * worse.
 */
interface Read {
  name: string;
  /** Absent: the sales. */
  needs?: Scan[];
  /** What a page asks when it opens. */
  first(models: Asked): unknown;
  /** What it asks when the user has chosen another filter. Absent: there is none to choose. */
  next?(models: Asked): unknown;
}

interface Times {
  firstMs: number;
  /**
   * Close to zero when the read has no second question; the table then shows an empty cell
   * instead.
   */
  nextMs: number;
  /** The longest time for which the main process answered nothing. */
  silenceMs: number;
}

/**
 * The four types add up to the 35 uploads a month of each goal: 20 + 10 + 5 + 0. Change both
 * together.
 */
const uploadsByType = { photos: 20, videos: 10, aiPhotos: 5, aiVideos: 0 };
/** As many as there can be, begun a year ago. */
const GOALS = Array.from({ length: 5 }, (_, id): StoredGoal => ({
  id, name: `Goal ${id}`, mode: id % 2 ? 'uploads' : 'outcome', metric: 'earnings', period: 'monthly',
  target: id % 2 ? null : 5000, months: 24, uploadsPerMonth: 35, uploadsByType, dashboardVisible: false,
  startDate: new Date(Date.now() - 365 * 24 * 60 * 60 * 1000).toISOString().slice(0, 10), createdAt: '',
}));

/** 50 pages of a search. */
const RESULTS = Array.from({ length: 5000 }, (_, index) => (
  { assetId: String(index * 1000), resultUrl: `https://stock.example/images/a-title-of-some-length/${index * 1000}` }));

/** One entry for each read model; a model of several pages has one for each. */
const READS: Read[] = [
  { name: 'dashboard', first: ({ dashboard }) => dashboard.getFigures() },
  {
    name: 'sales graph',
    first: ({ sales }) => sales.getSalesAnalytics({ period: 'all' }),
    // The second question goes to the same thread as the first, so it can profit from whatever the
    // models kept. That is what the lower target for another filter measures.
    next: ({ sales }) => sales.getSalesAnalytics({ period: 'all', secondaryMetric: 'downloads' }),
  },
  {
    name: 'sold files',
    first: ({ soldFiles }) => soldFiles.getSalesAssets({ period: 'month' }),
    next: ({ soldFiles }) => soldFiles.getSalesAssets({ tab: 'best', period: 'all' }),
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
    needs: ['sales', 'items'],
    first: ({ portfolioTrends }) => portfolioTrends.getPortfolioHealth({}),
    next: ({ portfolioTrends }) => portfolioTrends.getPortfolioHealth({ salesPeriod: 'all', cohortGrouping: 'quarter' }),
  },
  {
    name: 'upload statistics',
    needs: ['sales', 'items'],
    first: ({ uploadStats }) => uploadStats.getUploadStats({ period: 'all', contentPeriod: 'all' }),
    next: ({ uploadStats }) => uploadStats.getUploadStats({ period: 'all', contentPeriod: 'all', agency: 'getty' }),
  },
  { name: 'portfolio overlap', needs: ['sales', 'items'], first: ({ portfolio }) => portfolio.getOverview() },
  {
    name: 'portfolio composition',
    needs: ['items'],
    first: ({ portfolio }) => portfolio.getDistributions('all'),
    next: ({ portfolio }) => portfolio.getDistributions('adobe'),
  },
  {
    name: 'portfolio search',
    needs: ['items'],
    first: ({ portfolio }) => portfolio.searchAssets({ query: 'sunset' }),
    next: ({ portfolio }) => portfolio.searchAssets({ query: 'sunset', agency: 'getty' }),
  },
  {
    name: 'keywords',
    needs: ['sales', 'keywords'],
    first: ({ keywords }) => keywords.getKeywordAnalysis(),
    next: ({ keywords }) => keywords.getKeywordAnalysis({ salesPeriod: 'all' }),
  },
  { name: 'goals', needs: ['sales', 'items'], first: ({ goals }) => goals.getOverview(GOALS) },
  {
    name: 'files for collections',
    needs: ['sales', 'items'],
    first: ({ collections }) => collections.searchAssets({ search: 'sunset' }),
    next: ({ collections }) => collections.searchAssets({ search: 'sunset', sort: 'earnings', page: 3 }),
  },
  {
    name: 'own files in a search',
    needs: ['items'],
    // Looks up 5,000 ids in one call. They are 1,000 apart, from 0 to 4,999,000, so they are
    // spread out instead of being neighbours.
    first: ({ ownRecords }) => ownRecords.findOwnItems('adobe', RESULTS),
  },
  {
    name: 'notification rules',
    needs: ['sales', 'items'],
    first: ({ notifications }) => evaluateRules(notifications),
  },
];

/** As after a first refresh: what is remembered of every file is stored as well. */
function evaluateRules(figures: Asked['notifications']): Promise<unknown> {
  // The service is built anew on each call, with the database of this process, while its figures
  // come from the models that are being measured.
  const { saveSettings, evaluateAfterScrape } = createNotificationService({
    db: getDatabase(),
    getWindow: () => null,
    reading: {
      // The async wrappers turn the direct answers of the local models into promises, so that the
      // service meets the same interface with them as with the reading thread.
      getFigures: async query => figures.getFigures(query),
      getVisibility: async trackerId => figures.getVisibility(trackerId),
    },
    listCollections: async () => [],
    desktop: { isSupported: () => false, show: async () => false },
  });
  // The read runs once in each round and again for the memory. Without this deletion, the later
  // runs would find the state that the first one stored and would have different work to do.
  getDatabase().exec('DELETE FROM notification_state');
  const enabled = true;
  saveSettings({ assetMilestones: { enabled }, newBestSeller: { enabled }, revenueChange: { enabled } });
  return evaluateAfterScrape('adobe');
}

const ITEMS = 600_000;
const ROUNDS = 3;
/**
 * The scan targets are multiples, not milliseconds. Reading all the needed rows again costs about
 * one scan, so half a scan for another filter can hardly be met by starting over. The ratios go
 * through checkRatio; silence and memory are printed beside their targets.
 */
const TARGETS = { firstScans: 5, nextScans: 0.5, silenceMs: 100, heldMb: 400 };

/**
 * parseArgs has no number type: the scale arrives as text and is converted where the store is
 * filled.
 */
const { values: options } = parseArgs({ options: { scale: { type: 'string', default: '1' } } });
const folder = mkdtempSync(join(tmpdir(), 'brindlemark-reading-'));
try {
  // Must precede the first getDatabase call, which takes no path: the data folder decides where
  // the database is created.
  setUserDataFolder(folder);
  await fillStore(Number(options.scale));
  await compare();
} finally {
  // Closed before the folder goes, because some systems refuse to delete a file that is still
  // open. The finally block also clears up after a failed measurement.
  getDatabase().close();
  rmSync(folder, { recursive: true, force: true });
}

async function fillStore(scale: number): Promise<void> {
  const db = getDatabase();
  const logger = { log() {}, error: console.error };
  // Remembers the setting so that it can be put back below. Filling does not need to survive a
  // power cut and is faster without waiting for the disk, but the measurements should run with the
  // store's usual setting.
  const synchronous = db.pragma('synchronous', { simple: true });
  db.pragma('synchronous = OFF');
  for (const batch of createPortfolio(scale, ITEMS)) {
    saveBatch(batch);
    await getEarningsSyncState(batch.agencyId);
    markInitialEarningsImportComplete(batch.agencyId);
    markEarningsSyncComplete(batch.agencyId);
    // Batches of sales are skipped here: their length is no count of items and would be saved as a
    // wrong portfolio total.
    if (batch.table === 'assets') savePortfolioSnapshot(batch.agencyId, { total: batch.records.length });
  }
  // Normalising comes after the last batch and fills the typed columns, such as views and
  // earnings_usd, which the scans add up.
  await normalizePendingAssets(db, { logger });
  await normalizePendingEarnings(db, {
    logger,
    // A fixed rate for each date keeps the network out of the figures and makes runs comparable.
    fxProvider: async ({ date }) => ({ rateDate: date, rateToUsd: 1.1, source: 'bench' }),
  });
  db.pragma(`synchronous = ${synchronous}`);
}

async function compare(): Promise<void> {
  const db = getDatabase();
  // Both collections gain one entry per round. The one for the reads goes by position in READS,
  // which is how the table finds the times again.
  const scanTimes: Record<Scan, number[]> = { sales: [], items: [], keywords: [] };
  const times: Times[][] = READS.map(() => []);
  // Round by round: a moment in which the computer is busy should not meet one of them alone.
  for (let round = 0; round < ROUNDS; round += 1) {
    for (const scan of SCAN_NAMES) scanTimes[scan].push(await time(() => db.prepare(SCANS[scan]).all()));
    for (const [index, read] of READS.entries()) times[index]!.push(await measureTimes(read));
  }
  // Adds up the medians of the named scans. With 40 ms for the sales and 60 ms for the items, a
  // read that needs both is measured against 100 ms.
  const scanMs = (scans: readonly Scan[]) => scans.reduce((sum, scan) => sum + median(scanTimes[scan]), 0);

  const [items, sales] = ['assets', 'earnings'].map(table =>
    db.prepare<[], number>(`SELECT COUNT(*) FROM ${table}`).pluck().get()!.toLocaleString('en'));
  console.log(`Reads with ${items} items and ${sales} sales: medians of ${ROUNDS}, beside scans of the rows that they need`);
  for (const scan of SCAN_NAMES) console.log(`  ${scan}: ${scanMs([scan]).toFixed(0)} ms (${SCANS[scan]})`);
  console.log();
  printTable([
    ['', 'needs', 'first answer', 'another filter', 'main process waits'],
    ...READS.map(({ name, needs = ['sales'], next }, index) => {
      const getMedian = (key: keyof Times) => median(times[index]!.map(result => result[key]));
      // Checks a time against its target while formatting it, so building the table also does the
      // checking. For example, 250 ms against scans of 100 ms gives "250 ms = 2.50 scans", within
      // the target of 5.
      const inScans = (what: string, ms: number, target: number) => {
        const scans = ms / scanMs(needs);
        checkRatio(`${name}, ${what}`, scans, target);
        return `${ms.toFixed(0)} ms = ${scans.toFixed(2)} scans`;
      };
      return [
        name, needs.join(', '), inScans('first answer', getMedian('firstMs'), TARGETS.firstScans),
        next ? inScans('another filter', getMedian('nextMs'), TARGETS.nextScans) : '',
        `${getMedian('silenceMs').toFixed(0)} ms`,
      ];
    }),
    ['target', '', `${TARGETS.firstScans} scans`, `${TARGETS.nextScans} scans`, `${TARGETS.silenceMs} ms`],
  ]);
  console.log(`\nMemory held by all of them: ${(await measureMemory() / 2 ** 20).toFixed(0)} MB (target ${TARGETS.heldMb} MB)`);
}

/** Asks a thread that has read nothing yet, and makes of the answers what a page is sent. */
async function measureTimes({ first, next }: Read): Promise<Times> {
  const script = new URL('../app/src/main/figures/thread/thread.ts', import.meta.url);
  const { reading, end } = createReadingThread(getDatabase().name, { script });
  // Waits for one small answer, so that starting the thread is not counted as part of the first
  // question.
  await reading.dashboard.getLatestSales(1);
  const silence = watchSilence();
  // Turning the answer into JSON happens in the main process. It therefore counts towards the time
  // and can also lengthen the silence, which is watched across both questions.
  const firstMs = await time(async () => JSON.stringify(await first(reading)));
  const nextMs = await time(async () => JSON.stringify(await next?.(reading)));
  const silenceMs = silence.end();
  // Ends the thread before the next read starts, so that threads do not pile up and compete with
  // the one being timed.
  await end();
  return { firstMs, nextMs, silenceMs };
}

/** What the models keep when every page has just been looked at. */
async function measureMemory(): Promise<number> {
  // These models live in this thread on purpose: heapUsed covers the heap of the calling thread,
  // so what a reading thread keeps would not show up.
  const models = createReadModels(getDatabase());
  // Taken after the models are created, so the difference is what answering leaves behind, not the
  // models' own set-up.
  const before = getUsedBytes();
  for (const { first, next } of READS) {
    await first(models);
    await next?.(models);
  }
  return getUsedBytes() - before;
}

function getUsedBytes(): number {
  // The flag affects contexts created after it is set. The global object of this module has no gc
  // function, but that of a new context does.
  setFlagsFromString('--expose-gc');
  runInNewContext('gc')();
  // The forced collection has removed garbage, so what remains is still referenced. External
  // memory is added because the contents of buffers lie outside the JavaScript heap.
  const { heapUsed, external } = process.memoryUsage();
  return heapUsed + external;
}
