/*
 * Checks how an agency's refresh runs from the page's side: who may start it, which events it
 * sends, what it leaves in the state and what the user reads. openAgencies starts the shell with a
 * chosen answer to the refresh, and readPhases reduces the recorded events to the order of phases.
 * The tests then call window.appActions as a page would.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type OpenedPage, agencyState, openShell } from '../../../../../tests/support/page.ts';
import { getAgencies } from '../../../main/agencies/agencies.ts';
import { readLocaleFile } from '../../../main/common/translations.ts';
import type { AgencyState } from '../../../shared/agencies.ts';

const BUILT = agencyState();
const UNBUILT = agencyState({ lastUpdate: null });
/**
 * The phases of each refresh that gets an answer, even one that reports no success. Only a request
 * that throws has failed in place of the middle two.
 */
const RUN = ['started', 'completed', 'invalidated', 'finished'];

/** The shell with one built and one unbuilt agency; `refresh` answers `agency:scrape`. */
function openAgencies(refresh: (agencyId: string) => unknown, runtimeState: Record<string, AgencyState> = { pond5: BUILT, getty: UNBUILT }) {
  return openShell({
    answers: {
      // Each refresh reads the state again, and gets this same one, so differences seen afterwards
      // come from the refresh itself.
      getAppState: () => ({
        productName: '', language: 'en', translations: readLocaleFile('en'), agencies: getAgencies(), runtimeState,
      }),
      scrapeAgency: refresh,
    },
  });
}

/**
 * Puts the invalidation of data in line with the agency's phases, so that one list shows their
 * order; all other events drop out.
 */
async function readPhases({ readEvents }: OpenedPage): Promise<string[]> {
  return (await readEvents()).flatMap(([name, detail]) => {
    if (name === 'app:agency-state-changed') return [detail.phase];
    return name === 'app:data-invalidated' ? ['invalidated'] : [];
  });
}

test('a finished refresh updates the agency and makes all page data due', async () => {
  const opened = await openAgencies(() => ({ success: true, partial: true, message: 'Portfolio unread.', state: { lastUpdate: null } }));
  const { page, calls } = opened;
  const outcome = await page.evaluate(async () => {
    // Marks goals as freshly rendered, so that it is the refresh that makes it due again.
    window.appPageLoadTimer.dataRendered(window.appPageLoadTimer.startDataLoad('goals'));
    const result = await window.appActions.scrapeAgency('pond5', { fromAgenciesPage: true, reason: 'test' });
    return { result, state: window.appActions.getAgencyState('pond5'), due: window.appPageLoadTimer.shouldRefresh('goals') };
  });
  const { success, message } = outcome.result!;
  assert.deepEqual([success, message], [true, 'Portfolio unread.']);
  // The answer had no time of update, so the present time is filled in for a success.
  assert.ok(Date.now() - Date.parse(outcome.state.lastUpdate!) < 60_000);
  assert.ok(outcome.due);
  // fromAgenciesPage serves the renderer's own check and is not sent on; the other options are.
  assert.deepEqual(calls.find(({ member }) => member === 'scrapeAgency')!.args, ['pond5', { reason: 'test' }]);
  assert.deepEqual(await readPhases(opened), RUN);
  assert.match(await page.getByRole('alert').innerText(), /Portfolio unread\./);
});

test('only the agency\'s own row starts a first build, and a failed one leaves no database', async () => {
  const opened = await openAgencies(() => ({ success: false, message: 'Site changed.', state: UNBUILT }));
  const build = (fromAgenciesPage: boolean) => opened.page.evaluate(async fromRow => {
    const result = await window.appActions.scrapeAgency('getty', { fromAgenciesPage: fromRow });
    return [result?.success, window.agencyDatabase.hasDatabase(window.appActions.getAgencyState('getty'))];
  }, fromAgenciesPage);
  // The refusal answers null, hence undefined here, and comes before the busy mark, so no phase is
  // announced.
  assert.deepEqual(await build(false), [undefined, false]);
  assert.deepEqual(await readPhases(opened), []);
  assert.deepEqual(await build(true), [false, false]);
  assert.deepEqual(await readPhases(opened), RUN);
  assert.deepEqual(await opened.page.locator('.app-toast--error .app-toast-text').allInnerTexts(), [
    'Build this agency\'s database from the Agencies page first.', 'Site changed.',
  ]);
});

test('a failed request reaches the caller after the agency is free again', async () => {
  const opened = await openAgencies(() => { throw new Error('Invalid sender.'); });
  // The catch runs after the cleanup of the refresh, so the agency must already be free when the
  // caller learns of the error.
  const outcome = await opened.page.evaluate(() => window.appActions.scrapeAgency('pond5')
    .catch(error => [error.message, window.appActions.isAgencyScraping('pond5')]));
  assert.deepEqual(outcome, ['Invalid sender.', false]);
  assert.deepEqual(await readPhases(opened), ['started', 'failed', 'finished']);
  await opened.page.getByText('The operation failed unexpectedly.').waitFor();
});

test('what is wrong with the computer is said once, whatever has failed for it', async () => {
  const trouble = 'There is no room left on the disk.';
  const { page, push } = await openAgencies(() => { throw new Error(trouble); });
  // The same sentence arrives twice, pushed by the main process and as the error of the request,
  // and must give one toast.
  await push('onTrouble', trouble);
  await page.evaluate(() => window.appActions.scrapeAgency('pond5').catch(() => {}));
  assert.deepEqual(await page.locator('.app-toast-text').allInnerTexts(), [trouble]);
});

test('one refresh per agency, one batch at a time, nothing while offline', async () => {
  // Gets the resolver of the latest request, so that the test decides when a refresh ends.
  let finish = (_result: unknown) => {};
  const opened = await openAgencies(() => new Promise(resolve => { finish = resolve; }), { pond5: BUILT, adobe: BUILT });
  const { page, calls } = opened;
  const refused = await page.evaluate(async () => {
    const { scrapeAgency, beginAgencyBatchUpdate } = window.appActions;
    // Kept on window and not returned, because evaluate would wait for a returned promise and this
    // one is still open.
    (window as any).run = scrapeAgency('pond5');
    return [await scrapeAgency('pond5'), beginAgencyBatchUpdate()];
  });
  // The running refresh blocks both a second one of the same agency and the start of a batch.
  assert.deepEqual(refused, [null, false]);
  finish({ success: true, state: BUILT });
  const batch = await page.evaluate(async () => {
    const { scrapeAgency, beginAgencyBatchUpdate, endAgencyBatchUpdate, isAgencyBatchUpdating } = window.appActions;
    await (window as any).run;
    // The entries run in order: the batch is taken, a second one is refused, and a refresh that
    // does not belong to the batch gets null.
    const taken = [beginAgencyBatchUpdate(), beginAgencyBatchUpdate(), await scrapeAgency('adobe')];
    (window as any).run = scrapeAgency('adobe', { batchUpdate: true });
    endAgencyBatchUpdate();
    // The second end finds no batch and must announce nothing, so the events below are one true
    // and one false.
    endAgencyBatchUpdate();
    return [...taken, isAgencyBatchUpdating()];
  });
  assert.deepEqual(batch, [true, false, null, false]);
  assert.deepEqual(calls.filter(({ member }) => member === 'scrapeAgency').map(({ args }) => args[0]), ['pond5', 'adobe']);
  const locks = (await opened.readEvents()).filter(([name]) => name === 'app:agency-batch-state-changed');
  assert.deepEqual(locks.map(([, detail]) => detail.active), [true, false]);

  await page.context().setOffline(true);
  // Getty has no database here, so this also shows that being offline is checked before the
  // first-build rule.
  const offline = await page.evaluate(() => window.appActions.scrapeAgency('getty'));
  // Putting the toast's text in place of the message changes nothing only if both are the same.
  assert.deepEqual({ ...offline, message: await page.getByRole('alert').locator('.app-toast-text').innerText() }, offline);
  assert.ok(offline && 'offline' in offline);
});
