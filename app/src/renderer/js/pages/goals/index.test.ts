import assert from 'node:assert/strict';
import { test } from 'node:test';
import { sellAtAdobe } from '../../../../../../tests/sites/records/adobe.ts';
import { type PageOptions, openShell, takeSavedFile } from '../../../../../../tests/support/page.ts';
import { openTestDatabase } from '../../../../main/database/assetDb/testDatabase.ts';
import { storeRecords } from '../../../../main/database/testStore.ts';
import { createGoalProgressRepository } from '../../../../main/figures/goals/index.ts';
import { createGoalsStore } from '../../../../main/goals/store.ts';

const db = openTestDatabase();
const NOW = new Date(2026, 3, 16, 12).getTime();
const progress = createGoalProgressRepository(db, null, () => NOW);
const store = createGoalsStore(db, () => new Date(2026, 1, 1, 12).getTime());
const newStore = createGoalsStore(db, () => NOW);
const NAME = '<b>5 & $&</b>';

// Ten photos a month since 2025, each of which brings a dollar in every month.
const files = Array.from({ length: 160 }, (_, id) => ({ id: id + 1, month: 1 + Math.floor(id / 10) }));
const toDay = (month: number, day: string) => `${2025 + Math.floor((month - 1) / 12)}-${String(((month - 1) % 12) + 1).padStart(2, '0')}-${day}`;
await storeRecords('adobe', {
  items: files.map(({ id, month }) => ({ id, originalName: `${id} beach.jpg`, creationDate: toDay(month, '02') })),
  sales: files.flatMap(({ id, month }) => Array.from({ length: 17 - month }, (_, age) => sellAtAdobe(id, toDay(month + age, '05')))),
});

async function openGoals(answers: PageOptions['answers'] = {}) {
  const opened = await openShell({
    answers: {
      getGoalsOverview: () => progress.getOverview(store.list()),
      createGoal: input => newStore.save(input),
      updateGoal: (id, input) => newStore.save(input, id),
      deleteGoal: id => store.remove(id),
      setGoalDashboardVisible: (id, visible) => store.setDashboardVisible(id, visible),
      ...answers,
    },
  });
  const { page } = opened;
  await page.locator('.sidebar-item[data-page=goals]').click();
  return opened;
}

test('a first goal takes a name, a target and a suggested pace', async () => {
  const { page, readTexts } = await openGoals();
  await page.getByText('No goals yet').waitFor();
  await page.locator('#goals-notice').getByRole('button', { name: 'Set goal' }).click();
  await page.keyboard.type(NAME);
  await page.getByText('Enter a monthly target to see suggested upload paces.').waitFor();
  await page.getByLabel('Monthly earnings target').fill('300');
  assert.deepEqual(await readTexts('#goal-yearly-equivalent'), ['US$3,600']);
  const suggestion = page.locator('#goal-scenario-list > button').nth(1);
  await suggestion.click();
  assert.equal(await suggestion.getAttribute('aria-pressed'), 'true');
  const [estimate] = (await readTexts('#goal-form-preview dd')).slice(-1);
  await page.getByRole('button', { name: 'Save goal' }).click();

  await page.getByRole('heading', { name: NAME }).waitFor();
  assert.deepEqual(await readTexts('#goals-tabs > button'), [NAME]);
  // What the form has promised is what the page shows.
  assert.equal((await readTexts('#goals-outlook dd'))[0], `${estimate} / month`);
  assert.deepEqual(await readTexts('#goals-steps dd:not(.facts-note)'), ['US$140', 'US$160', 'US$300']);

  await page.getByRole('button', { name: 'Edit' }).click();
  await page.getByLabel('Monthly earnings target').fill('2000000000');
  await page.getByRole('button', { name: 'Save goal' }).click();
  await page.getByRole('alert').getByText('Enter a valid target.').waitFor();
  await page.keyboard.press('Escape');
  assert.equal(await page.locator('#goals-modal').isVisible(), false);

  await page.press('.sidebar-item[data-page="goals"]', 'Enter');
  assert.equal(await page.evaluate(() => document.activeElement!.textContent), NAME, 'the keyboard goes on from the goal');
});

test('goals are chosen, shown on the dashboard and deleted', async () => {
  const pace = store.save({ name: 'Ten a month', mode: 'uploads', months: 6, uploadsByType: { photos: 10 } });
  const { page, calls, readTexts } = await openGoals();
  await page.getByRole('tab', { name: 'Ten a month' }).click();
  assert.deepEqual(await readTexts('#goals-steps dd:not(.facts-note)'), ['30 / 60', '10 / 10 On track', 'US$30']);
  assert.deepEqual(await readTexts('#goals-record tbody tr'), [
    'Nov 2025 Before goal 10 10 / 10 · Before goal —', 'Dec 2025 Before goal 10 10 / 10 · Before goal —',
    'Jan 2026 Before goal 10 10 / 10 · Before goal —', 'Feb 2026 Completed 10 10 / 10 · Met US$10',
    'Mar 2026 Completed 10 10 / 10 · Met US$20', 'Apr 2026 In progress 10 10 / 10 · Pending US$30',
    'May 2026 Upcoming — 10 / month · Upcoming —',
  ]);
  await page.keyboard.press('ArrowLeft');
  await page.getByRole('heading', { name: NAME }).waitFor();
  await page.keyboard.press('ArrowRight');

  await page.getByRole('button', { name: 'Show on dashboard' }).click();
  await page.getByRole('button', { name: 'Remove from dashboard' }).waitFor();
  assert.ok(store.list().find(({ id }) => id === pace)!.dashboardVisible);
  assert.equal(calls.filter(({ member }) => member === 'getDashboardGoals').length, 2);

  await page.getByRole('button', { name: 'Delete' }).click();
  await page.getByRole('alertdialog', { name: 'Delete the goal “Ten a month”?' }).getByRole('button', { name: 'Delete' }).click();
  await page.getByRole('heading', { name: NAME }).waitFor();
  assert.deepEqual(await readTexts('#goals-tabs > button'), [NAME]);
});

test('a goal that is saved while the page reads is shown when it is there', async () => {
  const answers: (() => void)[] = [];
  const { page } = await openGoals({
    getGoalsOverview: async () => {
      const overview = progress.getOverview(store.list());
      await new Promise<void>(resolve => { answers.push(resolve); });
      return overview;
    },
  });
  const waitForRead = async (count: number): Promise<() => void> => {
    while (answers.length < count) await page.waitForTimeout(20);
    return answers[count - 1]!;
  };
  const finishRead = await waitForRead(1);
  await page.locator('#goals-add').evaluate((button: HTMLButtonElement) => button.click());
  await page.getByLabel('Goal name').fill('Later');
  await page.getByRole('button', { name: 'Set a pace' }).click();
  await page.getByLabel('Photos', { exact: true }).fill('3');
  await page.getByRole('button', { name: 'Save goal' }).click();
  await page.locator('#goals-modal').waitFor({ state: 'hidden' });
  finishRead();
  (await waitForRead(2))();
  await page.getByRole('heading', { name: 'Later' }).waitFor();
});

test('a form that was closed before its goal could not be saved comes back', async () => {
  let fail = (_error: Error) => {};
  const { page } = await openGoals({ createGoal: () => new Promise((_, reject) => { fail = reject; }) });
  await page.locator('#goals-add').click();
  await page.getByLabel('Goal name').fill('Kept');
  await page.getByLabel('Monthly earnings target').fill('5');
  await page.getByRole('button', { name: 'Save goal' }).click();
  await page.keyboard.press('Escape');
  await page.locator('#goals-modal').waitFor({ state: 'hidden' });
  fail(new Error('The disk is full.'));
  await page.getByRole('alert').getByText('The disk is full.').waitFor();
  assert.equal(await page.getByLabel('Goal name').inputValue(), 'Kept');
});

test('the chart is saved with its own legend, under the name of the goal', async () => {
  const { page, calls } = await openGoals();
  await page.getByRole('tab', { name: NAME }).click();
  await page.getByRole('button', { name: 'Export' }).click();
  await page.getByRole('button', { name: 'SVG' }).click();
  const { name, content } = await takeSavedFile(calls);
  assert.equal(name, 'goal-b-5-b.svg');
  const picture = content.toString();
  for (const text of ['&lt;b&gt;5 &amp; $&amp;&lt;/b&gt;', 'Your target: US$300', 'Before goal', 'Partial month', 'url(#goals-forecast-hatch)']) {
    assert.ok(picture.includes(text), text);
  }
});

test('a weekly goal of an older version is measured by its week', async () => {
  db.exec(`
    INSERT INTO user_goals (name, mode, metric, period, target, months, uploads_per_month, start_date, created_at, updated_at)
    VALUES ('Old', 'outcome', 'downloads', 'weekly', 50, 6, 0, '2025-03-15', '2025-03-15', '')`);
  const { page, readTexts } = await openGoals();
  await page.getByRole('tab', { name: 'Old' }).click();
  assert.deepEqual(await readTexts('#goals-steps dt'), ['Progress', 'Remaining', 'Uploads completed', 'Monthly upload mix']);
  for (const id of ['goals-export', 'goals-show', 'goals-journey', 'goals-gained']) {
    assert.equal(await page.locator(`#${id}`).isVisible(), false, id);
  }
});

test('the running month is not held against a plan that is over', async () => {
  store.save({ name: 'Past', target: 5, months: 2 });
  const { page, readTexts } = await openGoals();
  await page.getByRole('tab', { name: 'Past' }).click();
  assert.deepEqual(await readTexts('#goals-steps dd'), [
    'US$120', 'Three completed months before the goal', '—', 'No plan month in progress', 'US$5', '-96% vs reference',
  ]);
});

test('without its last goal the page offers to set one, also to the keyboard', async () => {
  db.exec('DELETE FROM user_goals');
  store.save({ name: 'Last', target: 5, months: 1 });
  const { page } = await openGoals();
  await page.getByRole('button', { name: 'Delete' }).click();
  await page.getByRole('alertdialog').getByRole('button', { name: 'Delete' }).click();
  await page.getByText('No goals yet').waitFor();
  await page.keyboard.press('Enter');
  await page.getByRole('heading', { name: '+ Make goal' }).waitFor();
});

test('what cannot be read is said until it can, above what was read before', async () => {
  store.save({ name: 'Seen', target: 5, months: 1 });
  let isDamaged = true;
  const { page } = await openGoals({ getGoalsOverview: () => {
    if (isDamaged) throw new Error('The file is damaged.');
    return progress.getOverview(store.list());
  } });
  const message = page.locator('#goals-notice').getByText('The file is damaged.');
  await message.waitFor();
  const visitAgain = async (): Promise<void> => {
    await page.evaluate(() => window.dispatchEvent(new CustomEvent('app:data-invalidated')));
    await page.locator('.sidebar-item[data-page=dashboard]').click();
    await page.locator('.sidebar-item[data-page=goals]').click();
  };
  isDamaged = false;
  await visitAgain();
  await message.waitFor({ state: 'hidden' });
  isDamaged = true;
  await visitAgain();
  await message.waitFor();
  await page.evaluate(() => document.documentElement.setAttribute('color-theme', 'dark'));
  await page.getByRole('heading', { name: 'Seen' }).waitFor();
  assert.ok(await message.isVisible());
});
