/*
 * Tests saving, changing, removing and showing goals, on a database that begins with a goals table
 * of an older layout and one row in it. The repository stores the goals, and the progress
 * repository over the same database works out how far they are. The tests build on each other:
 * goal 1 comes from the old table, is put on the dashboard by the second test, and loses that
 * place in the third.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setLanguage } from '../common/translations.ts';
import { openTestDatabase } from '../database/assetDb/testDatabase.ts';
import { createGoalProgressRepository } from '../figures/goals/index.ts';
import { createGoalsRepository } from './index.ts';

const db = openTestDatabase();
// The table of an older version, without the columns for uploads by type and for the dashboard.
db.exec(`
  CREATE TABLE user_goals (
    id INTEGER PRIMARY KEY AUTOINCREMENT, name TEXT NOT NULL, mode TEXT NOT NULL, metric TEXT NOT NULL, period TEXT NOT NULL,
    target REAL, months INTEGER NOT NULL, uploads_per_month INTEGER NOT NULL, start_date TEXT NOT NULL,
    created_at TEXT NOT NULL, updated_at TEXT NOT NULL
  );
  INSERT INTO user_goals VALUES
    (1, 'Old', 'outcome', 'earnings', 'weekly', 50, 6, 12, '2025-03-15', '2025-03-15T08:00:00.000Z', '2025-03-15T08:00:00.000Z')`);

/**
 * Half past midnight in local time. East of Greenwich it is still 28 February in UTC, so the start
 * date expected below holds only if the local day is used.
 */
let time = new Date(2026, 2, 1, 0, 30).getTime();
const progress = createGoalProgressRepository(db, null, () => time);
/**
 * Created after the old table is filled, so it has to cope with the missing columns. The clock
 * reads the variable at each call, which lets a test move time on.
 */
const goals = createGoalsRepository(db, {
  getOverview: async list => progress.getOverview(list),
  getDashboardCard: async goal => progress.getDashboardCard(goal),
}, () => time);

const plan = { name: 'Pace', mode: 'uploads', months: 6, uploadsByType: { photos: 10 } };
/**
 * 120 months is the longest plan allowed, and 2.5 is a target that earnings accept but downloads
 * refuse.
 */
const outcome = { name: 'More', mode: 'outcome', metric: 'earnings', target: 2.5, months: 120 };
const listGoals = async () => (await goals.overview()).goals;
const findGoal = async (id: number) => (await listGoals()).find(goal => goal.id === id)!;

test('settings are cleaned or refused', async () => {
  // Each case spoils the valid outcome goal. The first breaks two rules at once and shows that
  // upload counts are checked before the name.
  const refusals: [changes: object, message: string][] = [
    [{ name: '', uploadsByType: { videos: -1 } }, 'Upload counts by media type must be whole numbers of zero or more.'],
    [{ uploadsByType: { videos: 1.5 } }, 'Upload counts by media type must be whole numbers of zero or more.'],
    [{ name: '  ' }, 'Give the goal a name.'],
    [{ name: null }, 'Give the goal a name.'],
    [{ target: 0 }, 'Enter a valid target.'],
    [{ target: 1e9 + 1 }, 'Enter a valid target.'],
    [{ target: 'much' }, 'Enter a valid target.'],
    [{ metric: 'downloads' }, 'Download targets must be whole numbers.'],
    [{ months: 0 }, 'Choose a plan between 1 and 120 months.'],
    [{ months: 6.5 }, 'Choose a plan between 1 and 120 months.'],
    [{ months: 121 }, 'Choose a plan between 1 and 120 months.'],
    [{ uploadsByType: { photos: 100_000, videos: 1 } }, 'Enter a valid monthly upload plan.'],
    [{ mode: 'uploads' }, 'Enter at least one upload per month.'],
  ];
  for (const [changes, message] of refusals) assert.throws(() => goals.save({ ...outcome, ...changes }), { message });
  // Only the goal of the old table is there, so no refused save has left a row behind.
  assert.equal((await listGoals()).length, 1);
  // The language stays set until it is changed again, so it goes back to English for the messages
  // compared further down.
  setLanguage('de');
  assert.throws(() => goals.save({ ...plan, uploadsByType: {} }), { message: 'Gib mindestens einen Upload im Monat ein.' });
  setLanguage('en');

  const id = goals.save({ ...plan, name: ` ${'x'.repeat(98)}👩‍👧 `, target: 500, metric: 'downloads' });
  // A goal of uploads keeps neither the target nor the metric it was given: they come back as null
  // and as earnings.
  const { name, target, metric, uploadsPerMonth, uploadsByType, startDate } = await findGoal(id);
  // Of the 100 characters that a name can have, the emoji of two people would take the 99th to the 103rd.
  assert.deepEqual([name, target, metric, uploadsPerMonth, startDate], ['x'.repeat(98), null, 'earnings', 10, '2026-03-01']);
  assert.deepEqual(uploadsByType, { photos: 10, videos: 0, aiPhotos: 0, aiVideos: 0 });
  assert.equal(goals.remove(id), true);
  // Removing a goal that is gone returns false and doesn't throw.
  assert.equal(goals.remove(id), false);
});

test('a changed goal keeps its first day and its place on the dashboard, and becomes a monthly one', async () => {
  // The old table knew only one number of uploads a month, and its 12 are taken as photos.
  assert.deepEqual((await findGoal(1)).uploadsByType, { photos: 12, videos: 0, aiPhotos: 0, aiVideos: 0 });
  goals.setDashboardVisible(1, true);
  // The name holds tags, a replacement pattern and a quote that could end an SQL string, and has
  // to come back unchanged.
  assert.equal(goals.save({ ...outcome, name: "<b>5 & $&</b> '); --", uploadsPerMonth: 3 }, 1), 1);
  const { name, period, startDate, dashboardVisible, uploadsPerMonth } = await findGoal(1);
  assert.deepEqual(
    [name, period, startDate, dashboardVisible, uploadsPerMonth], ["<b>5 & $&</b> '); --", 'monthly', '2025-03-15', true, 3]);
  assert.throws(() => goals.save(outcome, 99), { message: 'Goal not found.' });
});

test('the dashboard shows one goal, and there are five at most', async () => {
  time += 1000;
  // Together with goal 1 these make five, so the next save is refused.
  const ids = [plan, outcome, plan, outcome].map(input => goals.save(input));
  assert.throws(() => goals.save(plan), { message: 'You can have up to five goals. Edit or delete a goal before adding another.' });
  // The call to reverse changes the array itself, so from here on ids[0] is the goal saved last.
  // The four were saved at the same time and still come back with the latest first.
  assert.deepEqual((await listGoals()).map(({ id }) => id), [...ids.reverse(), 1]);

  // Goal 1 has been on the dashboard since the test before, and showing another goal takes it off.
  assert.equal(goals.setDashboardVisible(ids[0]!, true), true);
  // Hiding goal 1, which is hidden by now, must leave the other goal in its place.
  assert.equal(goals.setDashboardVisible(1, false), false);
  assert.throws(() => goals.setDashboardVisible(99, true), { message: 'Goal not found.' });
  assert.deepEqual((await listGoals()).filter(goal => goal.dashboardVisible).map(({ id }) => id), [ids[0]]);
  assert.deepEqual((await goals.dashboardGoals()).map(({ id }) => id), [ids[0]]);
  goals.setDashboardVisible(ids[0]!, false);
  assert.deepEqual(await goals.dashboardGoals(), []);
});
