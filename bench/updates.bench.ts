import { fork } from 'node:child_process';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { parseArgs } from 'node:util';

import { setUserDataFolder } from '../app/src/platform/userData.ts';
import type { AgencyId } from '../app/src/shared/agencies.ts';
import { type Contributor, createContributor } from '../tests/sites/contributor.ts';
import { MARKETS } from '../tests/sites/contributor/markets.ts';
import { startSites } from '../tests/sites/index.ts';
import type { Site } from '../tests/sites/site.ts';
import { removeFolder } from '../tests/support/removeFolder.ts';
import { setSystemTime } from '../tests/support/systemTime.ts';
import { printTable, time } from './measuring.ts';

interface Update {
  name: string;
  /** How many sales it has stored. */
  sales: number;
  pages: number;
  ms: number;
  /** For so long, the site had something still to answer. The rest is what the readers wait by themselves, and the computer's work. */
  siteMs: number;
}

/** Getty Images has its new statement from the 15th on. A few hours later it's another day, on which hardly anything was sold. */
const UPDATES = [
  ['first import', '2026-09-14T10:00Z'],
  ['some sales', '2026-09-15T23:00Z'],
  ['few sales', '2026-09-16T02:00Z'],
] as const;

// All benchmarks get the same options: those of the others can be among them.
const { values: { agency } } = parseArgs({ options: { agency: { type: 'string' } }, strict: false });
if (process.send) {
  process.once('disconnect', () => process.exit(1));
  console.warn = () => {};
  process.send(await measureUpdates(agency as AgencyId), () => process.exit());
} else if (agency) {
  await follow(agency as AgencyId);
} else {
  await compare();
}

/** All agencies at the same time: their readers mostly wait. */
async function compare(): Promise<void> {
  const agencyIds = Object.keys(MARKETS).sort() as AgencyId[];
  printUpdates((await Promise.all(agencyIds.map(runAgency))).flat());
}

function runAgency(agencyId: AgencyId): Promise<Update[]> {
  const child = fork(fileURLToPath(import.meta.url), [`--agency=${agencyId}`], { stdio: ['ignore', 'ignore', 'inherit', 'ipc'] });
  return new Promise((resolve, reject) => {
    child.once('message', updates => resolve(updates as Update[]));
    child.once('exit', code => reject(new Error(`${agencyId} ended with ${code} before it answered.`)));
  });
}

/** One agency alone, with the program's log and the seconds at which its site was asked for something. */
async function follow(agencyId: AgencyId): Promise<void> {
  const startedAt = performance.now();
  printUpdates(await measureUpdates(agencyId, ({ method, host, path, query }) => {
    console.log(`${formatSeconds(performance.now() - startedAt)}: ${method} ${host}${path}?${query}`);
  }));
  process.exit();
}

function printUpdates(updates: Update[]): void {
  printTable([
    ['', 'new sales', 'pages', 'update', 'site answers'],
    ...updates.map(({ name, sales, pages, ms, siteMs }) => (
      [name, String(sales), String(pages), formatSeconds(ms), formatSeconds(siteMs)])),
  ]);
}

function formatSeconds(ms: number): string {
  return `${(ms / 1000).toFixed(1)} s`;
}

/** As the application makes them when nobody has asked for one. Only the days are others, and the readers' pauses all of middle length. */
async function measureUpdates(agencyId: AgencyId, onRequest: Site['onRequest'] = () => {}): Promise<Update[]> {
  const folder = mkdtempSync(join(tmpdir(), 'brindlemark-updates-'));
  setUserDataFolder(folder);
  process.env.TZ = 'UTC';
  const sites = await startSites();
  const site = Object.assign(sites[agencyId], { knowsVisitors: true, onRequest });
  const getSiteMs = watchAnswers(site);
  // The program's modules take the addresses and the clock as soon as they load.
  process.env.BRINDLEMARK_ADDRESSES = sites.addressesFile;
  setSystemTime(Date.parse(UPDATES[0][1]));
  const { updateAgencyState } = await import('../app/src/main/agencies/agencyState.ts');
  const { scrapeAgencyUnlocked } = await import('../app/src/main/agencyManager/refreshRun.ts');
  const { systemClock } = await import('../app/src/main/common/clock.ts');
  const { getDatabase } = await import('../app/src/main/database/assetDatabase.ts');
  const { endAllBrowsers } = await import('../app/src/platform/browserProcess.ts');
  systemClock.random = () => 0.5;
  updateAgencyState(agencyId, { enabled: true });
  const countSales = () => getDatabase().prepare<[], number>('SELECT COUNT(*) FROM earnings').pluck().get()!;

  const updates: Update[] = [];
  try {
    for (const [title, day] of UPDATES) {
      const name = `${agencyId}, ${title}`;
      setSystemTime(Date.parse(day));
      site.contributor = createSeller(agencyId, day);
      site.requests.length = 0;
      const [salesBefore, siteMsBefore] = [countSales(), getSiteMs()];
      const ms = await time(async () => {
        const { message } = await scrapeAgencyUnlocked(agencyId, undefined, true);
        if (message) console.error(`${name}: ${message}`);
      });
      updates.push({
        name,
        sales: countSales() - salesBefore,
        pages: site.requests.filter(({ headers }) => headers['sec-fetch-dest'] === 'document').length,
        ms,
        siteMs: getSiteMs() - siteMsBefore,
      });
    }
  } finally {
    await endAllBrowsers();
    await sites.stop();
    getDatabase().close();
    await removeFolder(folder);
  }
  return updates;
}

/** Sells as much at one agency as at another. */
function createSeller(agencyId: AgencyId, day: string): Contributor {
  return createContributor({ since: '2026-07-01', now: Date.parse(day), salesPerFile: 60 / MARKETS[agencyId].pace });
}

/** Gives a function that tells for how long the site has been answering until now. */
function watchAnswers(site: Site): () => number {
  let answering = 0;
  let changedAt = 0;
  let totalMs = 0;
  const count = (change: number): void => {
    const now = performance.now();
    if (answering > 0) totalMs += now - changedAt;
    changedAt = now;
    answering += change;
  };
  for (const routes of Object.values(site.hosts)) {
    for (const [path, route] of Object.entries(routes)) {
      routes[path] = async request => {
        count(1);
        try {
          return await route(request);
        } finally {
          count(-1);
        }
      };
    }
  }
  return () => {
    count(0);
    return totalMs;
  };
}
