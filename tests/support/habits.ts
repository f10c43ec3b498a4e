import assert from 'node:assert/strict';
import { mock, test } from 'node:test';

import type { AgencyId } from '../../app/src/shared/agencies.ts';
import { DAY_MS } from '../../app/src/shared/calendar.ts';
import { MARKETS } from '../sites/contributor/markets.ts';
import { HABITS, takeOnHabits } from '../sites/habits.ts';
import { startRefreshes } from './agencyRefresh.ts';
import type { Books } from './books.ts';

/** On so many days on which the site answers, an update may complain: on these, users are told what it refuses. */
const TOLD_DAYS = 3;
/** What it refuses for longer, updates ask for once a week. */
const DAYS_UNTIL_ASKED_AGAIN = 7;
/** The next statements of Getty Images belong to a life there: the pauses until further updates, in days. */
const LATER_UPDATES: Partial<Record<AgencyId, number[]>> = { getty: [24, 1] };
/** When the contributor has begun. */
const FIRST_DAYS: Partial<Record<AgencyId, string>> = { getty: '2025-08-01', shutterstock: '2026-01-05' };
/** The pause between two updates of one day. */
const SOME_HOURS = 0.25;
/** Who asks the site for the same more often in one update goes round in circles. */
const MOST_REPETITIONS = 50;
const MOST_NAMED = 5;

const SELECT_IMPORTED = `
  SELECT MIN(initial_import_complete)
  FROM (SELECT * FROM agency_sync_state UNION ALL SELECT * FROM earnings_sync_state)`;

type Day = ReturnType<ReturnType<typeof takeOnHabits>['beginDay']>;

interface Expectations {
  /** Users have been told everything. */
  isQuiet: boolean;
  /** Everything equals the books. */
  isLast: boolean;
}

/**
 * Lives through some days with a site that has these habits, beginning with the first import: each update ends, all that the
 * site shows is there at once, and after some days nothing complains any more. On the last day the site refuses nothing, and
 * everything equals the agency's books. The environment variable `HABIT` tries other habits: their names with a comma between
 * those of one life and a semicolon between lives, or "each" for one after another. Those that hide each other belong in
 * different lives.
 */
export async function testHabits(agencyId: AgencyId, lives: string[][]): Promise<void> {
  const { site, signIn, refresh, passDays, read } = await startRefreshes(agencyId, {
    now: Date.parse('2026-02-16T10:00Z'), uploadDays: 3,
    // Getty Images has statements of months, Shutterstock shows each day by itself, and the other sites have several pages of
    // files and sales. Each page more makes every life longer.
    since: FIRST_DAYS[agencyId] ?? '2025-12-01',
    filesPerWeek: { getty: 12, shutterstock: 14 }[agencyId as string] ?? 8,
    salesPerFile: (agencyId === 'shutterstock' || agencyId === 'getty' ? 12 : 60) / MARKETS[agencyId].pace,
  });
  const { deleteRecords } = await import('../../app/src/main/database/testStore.ts');
  const { updateAgencyState } = await import('../../app/src/main/agencies/agencyState.ts');
  const { compareBooks, findIncompleteFiles, readShown, readStored } = await import('./books.ts');

  /** What the site has shown since the last update of the day before. */
  let shownBefore: Books[] = [];

  /** Updates on a day with its habits. */
  async function findFaults(
    { silence, report, isHidden }: Day, { isQuiet, isLast }: Expectations, tell: (message: string) => void,
  ): Promise<string[]> {
    const faults: string[] = [];
    const counts = new Map<string, number>();
    site.onRequest = ({ method, host, path, query, form }) => {
      const question = `${method} ${host}${path}?${query}&${form}`;
      counts.set(question, (counts.get(question) ?? 0) + 1);
      if (counts.get(question)! > MOST_REPETITIONS) site.trouble = { kind: 'drop' };
    };
    const before = readStored(agencyId);
    const { success, message, error } = await refresh({ isUnattended: true });
    if (Math.max(...counts.values()) > MOST_REPETITIONS) return ['it goes round in circles'];
    if (message !== undefined) tell(`${message} (${error?.message})`);
    const isTold = silence === 'all' || (silence === 'some' && !isQuiet);
    if (isTold && message === undefined) faults.push('it does not tell that the site refuses something');
    const reported = `${error?.message} ${error?.found ?? ''}`;
    if (report && !report.test(reported)) faults.push(`it reports: ${reported}`);
    if (silence === 'all') return faults;

    if (!success || (isQuiet && message !== undefined)) faults.push(`it says: ${message}`);
    const [stored, shown] = [readStored(agencyId), readShown(agencyId, site)];
    const wrong = compareBooks(agencyId, site, entry => {
      if (isLast) return false;
      // What a site only fails to show stays as it was stored.
      if (isHidden(entry)) return !before.has(entry) || stored.get(entry) === before.get(entry);
      // What it has taken back may stay until the next day.
      return shownBefore.some(books => countSales(books.get(entry)) > countSales(shown.get(entry)));
    });
    shownBefore.push(shown);
    if (isLast) wrong.push(...findIncompleteFiles(agencyId, site));
    if (wrong.length > 0) faults.push(`${wrong.length} entries are wrong: ${wrong.slice(0, MOST_NAMED).join('; ')}`);
    if (isQuiet && read(SELECT_IMPORTED) !== 1) faults.push('the first import is still open');
    return faults;
  }

  if (!process.env.LOUD) for (const method of ['log', 'warn', 'error'] as const) mock.method(console, method, () => {});
  await signIn();
  for (const life of chooseLives(agencyId, lives)) {
    test(`${agencyId} lives with ${life.join(', ')}`, async context => {
      const birth = site.contributor.now;
      // Each life ends some days later, when nothing of it can be left in the store.
      const habits = takeOnHabits(site, agencyId, life, { settledAt: birth + (TOLD_DAYS - 1) * DAY_MS });
      const faults: string[] = [];
      const update = async (day: Day, expectations: Expectations): Promise<void> => {
        const found = await findFaults(day, expectations, message => context.diagnostic(`day ${day.number}: ${message}`));
        faults.push(...found.map(fault => `day ${day.number}: ${fault}`));
      };
      const laterUpdates = [...LATER_UPDATES[agencyId] ?? [], DAYS_UNTIL_ASKED_AGAIN];
      let answeredDays = 0;
      let isLast = false;
      shownBefore = [];
      try {
        for (let pause = 0; !isLast;) {
          passDays(pause);
          shownBefore = shownBefore.slice(-1);
          const day = habits.beginDay({ isWell: laterUpdates.length === 0 });
          if (day.silence !== 'all') answeredDays += 1;
          const isQuiet = answeredDays > TOLD_DAYS;
          isLast = isQuiet && day.isWell && laterUpdates.length <= 1;
          await update(day, { isQuiet, isLast });
          pause = isQuiet ? laterUpdates.shift()! : 1;
          if (!day.hasTwoUpdates) continue;
          passDays(SOME_HOURS);
          await update(habits.beginDay(), { isQuiet, isLast });
          pause -= SOME_HOURS;
        }
      } finally {
        habits.end();
        passDays((birth - site.contributor.now) / DAY_MS);
        await deleteRecords(agencyId);
        updateAgencyState(agencyId, { lastUpdate: null, lastSync: 'never' });
      }
      assert.deepEqual(faults, []);
    });
  }
}

/** Of a text as "2 for 66 cents". */
function countSales(text = '0'): number {
  return Number.parseInt(text, 10);
}

function chooseLives(agencyId: AgencyId, lives: string[][]): string[][] {
  const chosen = process.env.HABIT;
  if (!chosen) return lives;
  const names = chosen === 'each' ? Object.keys(HABITS) : chosen.split(';');
  return names.map(life => life.split(',')).filter(life => life.every(name => HABITS[name]!.sites[agencyId]));
}
