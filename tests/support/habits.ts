import assert from 'node:assert/strict';
import { mock, test } from 'node:test';

import type { AgencyId } from '../../app/src/shared/agencies.ts';
import { DAY_MS } from '../../app/src/shared/calendar.ts';
import { MARKETS } from '../sites/contributor/markets.ts';
import { HABITS, takeOnHabits } from '../sites/habits.ts';
import { startRefreshes } from './agencyRefresh.ts';

/** On so many days on which the site answers, an update may complain. A life ends with the next one. */
const TOLD_DAYS = 3;
/** But the next statements of Getty Images belong to a life there: the pauses until further updates, in days. */
const LATER_UPDATES: Partial<Record<AgencyId, number[]>> = { getty: [24, 1] };
/** Who asks the site for the same more often in one update goes round in circles. */
const MOST_REPETITIONS = 50;
/** While the site gives no answer, an update does not wait for real. */
const PATIENCE_MS = 6000;
const MOST_NAMED = 5;

const SELECT_IMPORTED = `
  SELECT MIN(initial_import_complete)
  FROM (SELECT * FROM agency_sync_state UNION ALL SELECT * FROM earnings_sync_state)`;

type Day = ReturnType<ReturnType<typeof takeOnHabits>['beginDay']>;

/**
 * Lives through some days with a site that has these habits, beginning with the first import: each update ends, all that the
 * site shows is there at once, and after some days nothing complains any more. The environment variable `HABIT` tries other
 * habits: their names with a comma between those of one life and a semicolon between lives, or "each" for one after another.
 * Those that hide each other belong in different lives.
 */
export async function testHabits(agencyId: AgencyId, lives: string[][]): Promise<void> {
  const { site, signIn, refresh, passDays, read } = await startRefreshes(agencyId, {
    now: Date.parse('2026-02-16T10:00Z'), uploadDays: 3,
    // Getty Images has statements of months, and the other sites show several pages of files.
    ...(agencyId === 'getty' ? { since: '2025-08-01', filesPerWeek: 12 } : { since: '2025-12-01', filesPerWeek: 20 }),
    // Shutterstock shows the sales of each day by themselves.
    salesPerFile: (agencyId === 'shutterstock' || agencyId === 'getty' ? 12 : 100) / MARKETS[agencyId].pace,
  });
  const { deleteRecords } = await import('../../app/src/main/database/testStore.ts');
  const { updateAgencyState } = await import('../../app/src/main/agencies/agencyState.ts');
  const { compareBooks } = await import('./books.ts');

  /** Updates on a day with its habits. */
  async function findFaults({ silence, isHidden }: Day, isQuiet: boolean): Promise<string[]> {
    const faults: string[] = [];
    const counts = new Map<string, number>();
    site.onRequest = ({ method, host, path, query, form }) => {
      const question = `${method} ${host}${path}?${query}&${form}`;
      counts.set(question, (counts.get(question) ?? 0) + 1);
      if (counts.get(question)! > MOST_REPETITIONS) site.trouble = { kind: 'drop' };
    };
    const { success, message } = await refresh({ isUnattended: true, patienceMs: silence && PATIENCE_MS });
    if (Math.max(...counts.values()) > MOST_REPETITIONS) return ['it goes round in circles'];
    if (silence && message === undefined) faults.push('it does not tell that the site gave no answer');
    if (silence === 'all') return faults;

    if (!success || (isQuiet && !silence && message !== undefined)) faults.push(`it says: ${message}`);
    const wrong = compareBooks(agencyId, site, isHidden);
    if (wrong.length > 0) faults.push(`${wrong.length} entries are wrong: ${wrong.slice(0, MOST_NAMED).join('; ')}`);
    if (isQuiet && read(SELECT_IMPORTED) !== 1) faults.push('the first import is still open');
    return faults;
  }

  if (!process.env.LOUD) for (const method of ['log', 'warn', 'error'] as const) mock.method(console, method, () => {});
  await signIn();
  for (const life of chooseLives(agencyId, lives)) {
    test(`${agencyId} lives with ${life.join(', ')}`, async () => {
      const habits = takeOnHabits(site, agencyId, life);
      const birth = site.contributor.now;
      const faults: string[] = [];
      const laterUpdates = [...LATER_UPDATES[agencyId] ?? []];
      let answeredDays = 0;
      try {
        for (let pause: number | undefined = 0; pause !== undefined;) {
          passDays(pause);
          const day = habits.beginDay();
          if (day.silence !== 'all') answeredDays += 1;
          const found = await findFaults(day, answeredDays > TOLD_DAYS);
          faults.push(...found.map(fault => `update ${day.number}: ${fault}`));
          pause = answeredDays > TOLD_DAYS ? laterUpdates.shift() : 1;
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

function chooseLives(agencyId: AgencyId, lives: string[][]): string[][] {
  const chosen = process.env.HABIT;
  if (!chosen) return lives;
  const names = chosen === 'each' ? Object.keys(HABITS) : chosen.split(';');
  return names.map(life => life.split(',')).filter(life => life.every(name => HABITS[name]!.sites[agencyId]));
}
