import assert from 'node:assert/strict';
import { beforeEach, mock, test } from 'node:test';

import { DAY_MS, formatLocalDate } from '../../shared/calendar.ts';
import { getAgency } from '../agencies/agencies.ts';
import { createTestClock } from '../common/testClock.ts';
import { markAssetsGone, saveAssets } from '../database/assetDatabase.ts';
import { getLackingNotes, replaceLackingNotes } from '../database/assetDb/lackingNotes.ts';
import { openTestDatabase } from '../database/assetDb/testDatabase.ts';
import type { LackingKind, RawAssetRecord } from '../database/records.ts';
import { createDetailsReading, DETAILS_NOTES, type DetailsReading } from '../scraper/items/details.ts';
import { createConnectionError, SiteError } from '../scraper/pages/siteError.ts';
import { askForDetails } from './lackingDetails.ts';
import type { RefreshRun } from './runSteps.ts';
import { notePortfolioCheck } from './scanSchedule.ts';

const db = openTestDatabase();
db.exec("INSERT INTO agency_sync_state (agency_id, initial_import_complete) VALUES ('depositphotos', 1)");
const MINUTE_MS = 60_000;

let clock: ReturnType<typeof createTestClock>;

beforeEach(() => {
  for (const method of ['log', 'warn'] as const) mock.method(console, method, () => {});
  db.exec('DELETE FROM assets; DELETE FROM agency_lacking');
  clock = createTestClock();
});

/** Files that were stored without their details, on so many days. */
function store(count: number, tries = 1, getKind: (id: string) => LackingKind = () => 'details'): string[] {
  const ids = Array.from({ length: count }, (_, index) => String(100 + index));
  saveAssets('depositphotos', ids.map(sourceId => ({ sourceId, title: `Title ${sourceId}` })));
  replaceLackingNotes(db, 'depositphotos', [], ids.map(what => ({ kind: getKind(what), what, tries, askedOn: '2026-02-01', isDoubtful: false })));
  return ids;
}

/** Asks again on a day. Returns the files that the site was asked for, each of which takes it a minute. */
async function ask(show: (id: string) => RawAssetRecord | null = () => ({ name: 'sea.jpg' }), report = () => {}): Promise<string[]> {
  const asked: string[] = [];
  const today = formatLocalDate(new Date(clock.now()));
  const list = {
    groupSize: 1,
    addDetails: async ([item]: [RawAssetRecord], details: DetailsReading) => {
      const found = await details.read('details', String(item.sourceId), async () => {
        asked.push(String(item.sourceId));
        await clock.sleep(MINUTE_MS);
        return show(String(item.sourceId));
      });
      return found === null ? [] : [{ ...item, ...found }];
    },
  };
  await askForDetails({
    agency: getAgency('depositphotos'), today, clock, details: createDetailsReading(clock, today), report,
    reader: { openItemLists: async () => [list], recordSubmissions: () => {} },
  } as unknown as RefreshRun);
  return asked;
}

const readNotes = () => getLackingNotes(db, 'depositphotos', DETAILS_NOTES);

test('files get their details as far as the time allows, and the others with the next update', async () => {
  store(30);
  assert.equal((await ask()).length, 16);
  assert.equal((await ask()).length, 14);
  assert.deepEqual(await ask(), []);
  const names = db.prepare("SELECT COUNT(*) FROM assets WHERE raw_json ->> 'name' = 'sea.jpg' AND raw_json ->> 'title' <> ''");
  assert.equal(names.pluck().get(), 30);
});

test('a file whose details have no keywords is asked for again', async () => {
  store(1);
  await ask(() => ({ keywords: [] }));
  assert.deepEqual(readNotes().map(({ kind, what }) => `${kind} ${what}`), ['coming 100']);
  assert.deepEqual([await ask(() => ({ keywords: ['sea'] })), readNotes()], [['100'], []]);
});

test('a site that shows no keywords is not asked for them for ever', async () => {
  store(1, 1, () => 'coming');
  const days: number[] = [];
  for (let day = 1; day <= 90; day += 1) {
    if ((await ask(() => ({ keywords: [] }))).length > 0) days.push(day);
    await clock.sleep(DAY_MS);
  }
  assert.deepEqual(days, [1, 2, 9, 16, 23, 30, 37, 44]);
});

test('the bar waits for the comparison of all files when that comes next', async () => {
  let reports = 0;
  const counts: number[] = [];
  for (const isCompared of [false, true]) {
    if (isCompared) notePortfolioCheck(db, 'depositphotos', null);
    store(3);
    await ask(undefined, () => void (reports += 1));
    counts.push(reports);
  }
  assert.deepEqual(counts, [0, 3]);
});

test('what the site never shows, or has taken down, is asked for once a week, and not at all when it has left the lists', async () => {
  const isRefused = (id: string) => Number(id) % 2 === 0;
  const ids = store(12, 4, id => (isRefused(id) ? 'details' : 'coming'));
  markAssetsGone('depositphotos', ids.slice(0, 3));
  const refuse = (id: string) => {
    if (isRefused(id)) throw new SiteError('refused');
    return null;
  };
  const asked: number[] = [];
  for (let day = 1; day <= 5; day += 1) {
    asked.push((await ask(refuse)).length);
    await clock.sleep(DAY_MS);
  }
  assert.deepEqual([asked.reduce((sum, count) => sum + count), asked.at(-1)], [9, 0]);
  assert.deepEqual(readNotes().map(({ what, tries }) => `${what} ${tries}`).sort(), ids.slice(3).map(id => `${id} 5`));
});

for (const [what, error, most] of [
  ['refuses all', new SiteError('refused'), 10], ['gives no answer', createConnectionError('Depositphotos', 'ERR_TIMED_OUT'), 3],
] as const) {
  test(`a site that ${what} is asked for a few files, and the others wait as long`, async () => {
    store(50);
    const fail = () => { throw error; };
    assert.equal((await ask(fail)).length, most);
    assert.deepEqual([...new Set(readNotes().map(({ tries }) => tries))], [2]);
  });
}
