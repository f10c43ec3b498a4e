import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Database } from 'better-sqlite3';

import { createDefaultAgencyState, saveState } from '../../app/src/main/agencies/agencyState.ts';
import { getDatabase } from '../../app/src/main/database/assetDatabase.ts';
import { createGoalsStore } from '../../app/src/main/goals/store.ts';
import { setUserDataFolder } from '../../app/src/platform/userData.ts';
import { AGENCY_ORDER, type AgencyState, type RuntimeState } from '../../app/src/shared/agencies.ts';
import { type Contributor, createContributor } from '../sites/contributor.ts';
import { type Sites, startSites } from '../sites/index.ts';
import { saveCollections } from './collections.ts';
import { saveHistory } from './history.ts';
import { type LaunchOptions, type LaunchedApplication, launchApplication } from './launch.ts';
import { saveTrackers } from './rankTracking.ts';
import { removeFolder } from './removeFolder.ts';

interface DemoOptions extends LaunchOptions {
  /** Where the stand-in sites listen; a free port when absent. */
  port?: number;
}

export interface LaunchedDemo extends LaunchedApplication {
  readonly sites: Sites;
}

/** Signs in at every agency. */
export const DEMO_ACCOUNT = { username: 'ada', password: 'demo' };

/** Some 3,500 files at six agencies, and every sale until now. */
function createDemoContributor(): Contributor {
  return createContributor({
    since: '2021-01-01',
    filesPerWeek: 11,
    salesPerFile: 2.6,
    joined: {
      shutterstock: '2021-03-15',
      getty: '2021-10-28',
      pond5: '2022-03-07',
      depositphotos: '2022-06-20',
      dreamstime: '2022-12-12',
    },
  });
}

/**
 * Starts the built application with the contributor's whole history in it and every agency connected. Works once in a
 * process: it fills and closes the process's own database.
 */
export async function launchDemo({ port, userDataFolder, env }: DemoOptions = {}): Promise<LaunchedDemo> {
  const sites = await startSites(port, createDemoContributor());
  for (const id of AGENCY_ORDER) Object.assign(sites[id], { knowsVisitors: true, isGenerous: true, account: DEMO_ACCOUNT });
  const folder = userDataFolder ?? mkdtempSync(join(tmpdir(), 'brindlemark-demo-'));
  await fillDataFolder(folder, sites);
  const application = await launchApplication({
    userDataFolder: folder, env: { ...env, BRINDLEMARK_ADDRESSES: sites.addressesFile },
  });

  let ending: Promise<void> | null = null;
  async function end(): Promise<void> {
    await application.end();
    await sites.stop();
    if (!userDataFolder) await removeFolder(folder);
  }

  return { ...application, sites, end: () => (ending ??= end()) };
}

/** A folder that was filled before gets what has happened since. */
async function fillDataFolder(folder: string, sites: Sites): Promise<void> {
  const startedAt = new Date().toISOString();
  setUserDataFolder(folder);
  await saveHistory(sites.adobe.contributor, (agencyId, host) => sites[agencyId].getOrigin(host));
  const db = getDatabase();
  // What an older version of the demo knew otherwise.
  for (const table of ['assets', 'earnings', 'agency_submissions']) {
    db.prepare(`DELETE FROM ${table} WHERE last_seen_at < ?`).run(startedAt);
  }
  saveGoals(db);
  await saveCollections(db, sites.adobe.contributor);
  saveTrackers(db, sites.adobe.contributor);
  db.close();
  const state: AgencyState = {
    ...createDefaultAgencyState(), enabled: true, status: 'loggedIn', lastUpdate: startedAt, lastSync: startedAt,
  };
  saveState(Object.fromEntries(AGENCY_ORDER.map(id => [id, state])) as RuntimeState);
}

/** What the contributor has set out to reach, some months ago. A folder that has goals keeps them. */
function saveGoals(db: Database): void {
  if (createGoalsStore(db).list().length > 0) return;
  const save = (monthsAgo: number, day: number, goal: object): number => {
    const today = new Date();
    const start = new Date(today.getFullYear(), today.getMonth() - monthsAgo, day, 10);
    return createGoalsStore(db, () => start.getTime()).save({ months: 12, ...goal });
  };
  const uploadsByType = { photos: 30, videos: 8, aiPhotos: 7 };
  save(6, 1, { name: '1,600 downloads', metric: 'downloads', target: 1600, uploadsByType });
  save(5, 15, { name: '45 new files every month', mode: 'uploads', uploadsByType });
  const shown = save(4, 1, { name: '$4,000 a month by summer', target: 4000, uploadsByType });
  createGoalsStore(db).setDashboardVisible(shown, true);
}
