/*
 * Runs the shell in a page with a stopped clock and checks when the updates of all agencies start,
 * what they report and how they recover. Each test opens its own shell through openSchedule, which
 * stores the settings, answers the page's requests and counts the scrapeAgency calls. The tests
 * then move the clock with pass and compare the number of refreshes, the status line and the
 * stored last run. Times are counted from NOW, so a run that is due can be checked to the
 * millisecond.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { agencyState, openShell } from '../../../../../tests/support/page.ts';
import { getAgencies } from '../../../main/agencies/agencies.ts';
import { readLocaleFile } from '../../../main/common/translations.ts';
import type { AgencyState } from '../../../shared/agencies.ts';

const HOUR_MS = 3_600_000;
const NOW = Date.parse('2026-05-04T12:00:00Z');
const BUILT = agencyState();
const UNBUILT = agencyState({ lastUpdate: null });

interface Setting {
  frequency?: string;
  lastRun?: number;
  agencies?: Record<string, AgencyState>;
  refresh?: (agencyId: string) => unknown;
}

/** The shell on a clock that stands still until the test moves it. */
async function openSchedule({ frequency = 'manual', lastRun, agencies = { pond5: BUILT }, refresh }: Setting = {}) {
  // The answers read this object at each call, so a test can change the agencies or make the state
  // fail after the shell has opened.
  const outside = { stateFails: false, agencies };
  const opened = await openShell({
    answers: {
      getAppState: () => {
        if (outside.stateFails) throw new Error('no state');
        return { productName: '', language: 'en', translations: readLocaleFile('en'), agencies: getAgencies(), runtimeState: outside.agencies };
      },
      scrapeAgency: refresh ?? (() => ({ success: true, state: BUILT })),
    },
  });
  const { page, calls } = opened;
  // An installed clock goes until it is stopped. It begins an hour early, so that a slow computer doesn't stop it too late.
  await page.clock.install({ time: NOW - HOUR_MS });
  await page.clock.pauseAt(NOW);
  // Reschedule makes the running shell take up the settings just stored. Without a lastRun nothing
  // is stored for it, and a timed schedule is then due at once.
  await page.evaluate(([chosen, time]) => {
    localStorage['pallorin.agencyRefreshFrequency'] = chosen;
    if (time) localStorage['pallorin.agencyRefreshLastRun'] = time;
    window.agencyRefresh.reschedule();
  }, [frequency, lastRun] as const);
  const countRefreshes = () => calls.filter(({ member }) => member === 'scrapeAgency').length;
  return {
    ...opened,
    outside,
    updateAll: () => page.evaluate(() => window.agencyRefresh.updateAll()),
    readStatus: () => page.locator('#page-agencies [data-agency-refresh-status]').textContent(),
    readLastRun: () => page.evaluate(() => Number(localStorage['pallorin.agencyRefreshLastRun'])),
    /** Moves the clock and answers how many refreshes that started. */
    async pass(milliseconds: number) {
      const before = countRefreshes();
      await page.clock.runFor(milliseconds);
      // The page's requests go back and forth, and each round gives the next one its turn.
      for (let round = 0; round < 12; round += 1) await page.evaluate(() => {});
      return countRefreshes() - before;
    },
  };
}

test('updating all agencies takes the built ones and says what came of it', async () => {
  const schedule = await openSchedule({
    agencies: { pond5: BUILT, adobe: BUILT },
    refresh: agencyId => ({ success: agencyId !== 'adobe', partial: true, state: BUILT }),
  });
  // In the first case pond5 counts as updated although its result is partial, and adobe fails,
  // which gives "1 updated; 1 failed." and false.
  for (const [agencies, result, status] of [
    [{ pond5: BUILT, adobe: BUILT }, false, '1 updated; 1 failed.'],
    [{ pond5: BUILT, getty: UNBUILT }, true,
      'The connected agency was updated. 1 not built yet: build them from their row on the Agencies page.'],
    [{ getty: UNBUILT }, false, 'No agency has a database yet. Build one from its row on the Agencies page.'],
    [{ pond5: agencyState({ enabled: false }) }, false, 'No connected agencies to update.'],
  ] as const) {
    schedule.outside.agencies = agencies;
    // With the old time removed, the check against NOW shows that each case stores a last run,
    // even one that found nothing to update.
    await schedule.page.evaluate(() => localStorage.removeItem('pallorin.agencyRefreshLastRun'));
    assert.equal(await schedule.updateAll(), result);
    assert.equal(await schedule.readStatus(), status);
    assert.equal(await schedule.readLastRun(), NOW);
    assert.equal(await schedule.page.evaluate(() => window.appActions.isAgencyBatchUpdating()), false);
  }
  // The dashboard has a button for it, but no status line.
  assert.ok(await schedule.page.locator('.app-toast', { hasText: 'No connected agencies to update.' }).isVisible());
  // Only three calls are made: pond5 with adobe still to come, adobe as the last, and pond5 alone
  // in the second case. The other two cases call for no agency.
  const updates = schedule.calls.filter(({ member }) => member === 'scrapeAgency').map(({ args }) => args[1].hasNext);
  assert.deepEqual(updates, [true, false, false]);
  // The first round leaves an error on the status line and the second a success; a single update
  // must clear both.
  for (const agencies of [{}, { pond5: BUILT }] as Record<string, AgencyState>[]) {
    schedule.outside.agencies = agencies;
    await schedule.updateAll();
    assert.notEqual(await schedule.readStatus(), '');
    await schedule.page.evaluate(() => window.appActions.scrapeAgency('pond5'));
    assert.equal(await schedule.readStatus(), '', 'an agency has been updated by itself');
  }
});

test('the next run comes one interval after the last, whoever started that', async () => {
  // The last run was 10 minutes ago, so an hourly schedule is due in 50 minutes: not one
  // millisecond earlier, and then exactly once.
  const schedule = await openSchedule({ frequency: 'hourly', lastRun: NOW - 10 * 60_000 });
  assert.equal(await schedule.pass(50 * 60_000 - 1), 0);
  assert.equal(await schedule.pass(1), 1);
  // The click comes half an hour after the scheduled run. If it didn't move the timer, the next
  // run would start after another half hour instead of a full one.
  await schedule.pass(HOUR_MS / 2);
  await schedule.updateAll();
  assert.equal(await schedule.pass(HOUR_MS - 1), 0);
  assert.equal(await schedule.pass(1), 1);
  const updates = schedule.calls.filter(({ member }) => member === 'scrapeAgency').map(({ args }) => args[1]);
  assert.deepEqual(updates.map(({ isUnattended }) => isUnattended), [true, false, true], 'the second was clicked for');
});

test('a run that fell due while the computer slept starts soon after', async () => {
  // The pending timer is one of the 10-minute looks at the clock. When it fires, the run is an
  // hour overdue and starts 250 ms later, well within the 15 minutes.
  const schedule = await openSchedule({ frequency: 'daily', lastRun: NOW });
  // Asleep, the clock goes on and the timers don't.
  await schedule.page.clock.setSystemTime(NOW + 25 * HOUR_MS);
  assert.equal(await schedule.pass(15 * 60_000), 1);
});

test('a run that cannot start or fails is tried again after a minute', async () => {
  // Holds the resolver of the latest refresh, so the test decides when that update ends.
  let finish = (_result: unknown) => {};
  const schedule = await openSchedule({
    frequency: 'daily',
    refresh: () => new Promise(resolve => { finish = resolve; }),
  });
  // A single update is under way when the schedule falls due after 250 ms. The scheduled run is
  // refused without a word on the status line and waits a minute.
  await schedule.page.evaluate(() => { void window.appActions.scrapeAgency('pond5'); });
  assert.equal(await schedule.pass(250), 0);
  assert.equal(await schedule.readStatus(), '');
  finish({ success: true, state: BUILT });
  await schedule.pass(0);
  assert.equal(await schedule.page.evaluate(() => window.appActions.isAgencyScraping('pond5')), false);

  // Now the run starts but can't read the state. It fails before a last run is stored, so one more
  // minute brings the next attempt.
  schedule.outside.stateFails = true;
  assert.equal(await schedule.pass(60_000), 0);
  assert.equal(await schedule.readStatus(), 'The operation failed unexpectedly.');
  schedule.outside.stateFails = false;
  assert.equal(await schedule.pass(60_000), 1);
  // Another update is refused while this one runs, and doesn't change when the next one is due.
  assert.equal(await schedule.updateAll(), false);
  finish({ success: true, state: BUILT });
  // The finished run has stored its time, and the daily schedule stays quiet through the next
  // hour.
  assert.equal(await schedule.pass(HOUR_MS), 0);
});

test('a last run that lies in the future or cannot be stored counts from now', async () => {
  // The stored time lies 1000 hours ahead. Reading it replaces it with the present, otherwise the
  // next run would be 1001 hours away.
  const schedule = await openSchedule({ frequency: 'hourly', lastRun: NOW + 1000 * HOUR_MS });
  assert.equal(await schedule.readLastRun(), NOW);
  // From here on nothing can be stored, so the hour between the next two runs has to be counted
  // from the time kept in memory.
  await schedule.page.evaluate(() => { Storage.prototype.setItem = () => { throw new Error('full'); }; });
  assert.equal(await schedule.pass(HOUR_MS), 1);
  assert.equal(await schedule.pass(HOUR_MS - 1), 0);
  assert.equal(await schedule.pass(1), 1);
});

test('every copy of the controls shows the same, in the language of the interface', async () => {
  // "weekly" is no known frequency, so it reads as "manual".
  const schedule = await openSchedule({ frequency: 'weekly' });
  const { page } = schedule;
  const readControls = () => page.locator('[data-agency-refresh-frequency]').evaluateAll(
    selects => (selects as HTMLSelectElement[]).map(select => select.value));
  assert.equal(await page.evaluate(() => window.agencyRefresh.getFrequency()), 'manual');
  await page.click('.sidebar-item[data-page="settings"]');
  await page.selectOption('#settings-agency-refresh-frequency', 'daily');
  // Only the select on the settings page was changed, yet both copies show the new value.
  assert.deepEqual(await readControls(), ['daily', 'daily']);
  assert.equal(await schedule.readStatus(), 'Automatic update schedule saved.');
  await page.selectOption('#language-select', 'de');
  await page.waitForSelector('html[lang="de"]');
  // The message was shown before the language changed, so it has to be drawn again from its key.
  assert.equal(await schedule.readStatus(), 'Der Zeitplan wurde gespeichert.');
  assert.deepEqual(await page.locator('[data-agency-refresh-now]').allTextContents(), Array(2).fill('Jetzt alle aktualisieren'));
});
