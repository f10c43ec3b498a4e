import assert from 'node:assert/strict';
import { test } from 'node:test';

import { openShell, type PageOptions } from '../../../../../../tests/support/page.ts';
import type {
  AgencyTaskQueue, RankTracker, RankTrackerDetails, RankTrackingObservation, RankTrackingRun, SearchedAgencyId,
} from '../../../../shared/rankTracking.ts';
import { chartRunsByDay } from './history.ts';

const HERONS: RankTracker = {
  id: 'herons', type: 'keyword', name: '<i>herons</i>', assetQuery: null, searchPhrase: 'grey heron', mediaType: 'all',
  pageDepth: 10, sortOrder: 'relevance', scheduleFrequency: 'weekly', scheduleTime: '07:00',
  nextRunAt: '2026-03-12T12:00', enabled: true, createdAt: '', updatedAt: '', lastRunAt: '2026-03-05T12:00',
  lastStatus: 'partial', lastError: 'pond5: Pond5 requested human verification.', agencies: ['adobe', 'getty', 'pond5'],
  asset: null,
};
const OWL: RankTracker = {
  ...HERONS, id: 'owl', type: 'asset', name: 'Owl', searchPhrase: 'owl', scheduleFrequency: 'manual',
  asset: { title: 'Owl', originalFilename: 'owl.jpg', thumbnailUrl: null, mediaType: 'photo', agencies: [] },
};

const RUNS: RankTrackingRun[] = [
  // So long ago that its findings are no longer read.
  { ...createRun('0', '2026-03-02T08:00'), resultCount: 9 },
  createRun('1', '2026-03-03T08:00'), createRun('2', '2026-03-04T08:00'), createRun('3', '2026-03-05T08:00', 'failed'),
  createRun('4', '2026-03-05T12:00', 'partial'),
];

function createRun(id: string, startedAt: string, status: RankTrackingRun['status'] = 'complete'): RankTrackingRun {
  const error = status === 'complete' ? null : HERONS.lastError;
  return {
    id, trigger: 'manual', status, startedAt, completedAt: startedAt, pagesRequested: 25, pagesSucceeded: 15,
    resultCount: 0, error,
  };
}

let lastId = 0;
function see(runId: string, agencyId: SearchedAgencyId, assetId: string, rank: number | null): RankTrackingObservation {
  return {
    id: lastId += 1, runId, agencyId, assetId, originalFilename: `${assetId}.jpg`, title: assetId, thumbnailUrl: null,
    resultUrl: null, found: rank !== null, rank, page: rank && Math.ceil(rank / 100), pagePosition: rank && rank % 100,
    observedAt: RUNS.find(({ id }) => id === runId)!.startedAt,
  };
}

const DETAILS: Record<string, RankTrackerDetails> = {
  herons: { tracker: HERONS, runs: RUNS, observations: [
    see('0', 'adobe', 'a', 50), see('1', 'adobe', 'a', 40), see('2', 'adobe', 'a', 30), see('2', 'adobe', 'b', 250),
    see('2', 'pond5', 'c', 3), see('4', 'adobe', 'a', 12), see('4', 'adobe', 'd', 112),
  ] },
  owl: { tracker: OWL, runs: RUNS, observations: [
    see('2', 'adobe', 'owl', 7), see('4', 'adobe', 'owl', 9), see('4', 'getty', 'owl', null),
  ] },
};

async function openTrackers(trackers = [HERONS, OWL], answers: object = {}, options: PageOptions = {}) {
  const queue = { dreamstime: { kind: 'earnings' } };
  const list = [...trackers];
  const opened = await openShell({ ...options, answers: {
    getRankTrackingOverview: () => ({
      trackers: list.map(tracker => ({ ...tracker, previewThumbnailUrl: null, previewOriginalFilename: null })),
      summary: { active: list.length, scheduled: 1, nextRunAt: '2026-03-12T12:00' },
      queue,
    }),
    getRankTrackingQueue: () => queue,
    getRankTrackerDetails: (id: string) => {
      return DETAILS[id] ?? { tracker: list.find(each => each.id === id)!, runs: [], observations: [] };
    },
    deleteRankTracker: (id: string) => list.splice(list.findIndex(each => each.id === id), 1).length > 0,
    createRankTracker: (settings: any) => {
      if (settings.agencies.length === 0) throw new Error('Select one or more supported agencies.');
      const created = { ...HERONS, ...settings, id: 'new', name: settings.searchPhrase };
      list.push(Object.assign(created, { lastRunAt: null, lastStatus: null, lastError: null }));
      return created;
    },
    ...answers,
  } });
  const { page } = opened;
  await page.evaluate(() => window.appRouter.showPage('rank-tracking'));
  return {
    ...opened,
    waitForTitle: (text: string) => page.locator('#rank-title', { hasText: text }).waitFor(),
  };
}

test('a search shows what its latest run has found, what is missing, and which agency has refused', async () => {
  const { page, readTexts, waitForTitle } = await openTrackers();
  await waitForTitle('<i>herons</i>');
  assert.deepEqual(await readTexts('.rank-summary dd'), ['2', '1', '12 Mar 2026, 12:00', 'Dreamstime: earnings']);
  assert.deepEqual(await readTexts('#rank-failures'), ['Pond5 requested human verification.']);
  // What the agency that has refused showed before is no loss.
  assert.deepEqual(await readTexts('#rank-insights > div'), [
    'Owned assets visible 2 +0 since previous scan', 'Page 1 1', 'Best position 12', 'Scan coverage 15 / 25',
  ]);
  assert.deepEqual(await readTexts('.rank-agency'), ['Adobe Stock 2', 'Pond5 Failed']);
  await page.locator('.rank-agency').first().click();
  assert.deepEqual(await readTexts('.rank-card'), [
    'No thumbnail #12 ↑ 18 Page 1 · 12', 'No thumbnail #112 New Page 2 · 12',
    'No thumbnail Not found Last known rank #250 4 Mar 26',
  ]);
  assert.deepEqual((await readTexts('.rank-group h4')).at(-1), 'Page 11+ 1');
  // The failed run of the last day has no bar, nor has the one whose findings are missing.
  const days = await page.locator('#rank-chart .chart-labels text').allTextContents();
  assert.deepEqual(days, ['3 Mar 26', '4 Mar 26', '5 Mar 26']);

  await page.locator('.rank-card').first().click();
  assert.deepEqual(await readTexts('#rank-asset-summary > div'),
    ['Current best rank 12', 'Best recorded 12', 'Scan coverage 3 / 3']);
});

test('a run that an agency has refused does not take the place of the same day\'s whole one', () => {
  const runs = [
    createRun('whole', '2026-03-03T08:00'), createRun('half', '2026-03-03T12:00', 'partial'),
    createRun('alone', '2026-03-04T08:00', 'partial'),
  ];
  const shown = chartRunsByDay({ tracker: HERONS, runs, observations: [] });
  assert.deepEqual(shown.map(({ id }) => id), ['whole', 'alone']);
});

test('an item has its place at each agency, or the reason why there is none', async () => {
  const { page, readTexts, waitForTitle } = await openTrackers();
  await page.locator('.strip-card', { hasText: 'owl' }).click();
  await waitForTitle('Owl');
  assert.deepEqual(await readTexts('#rank-results tbody tr'), [
    '5 Mar 26 Adobe Stock 9 1 · 9 ↓ 2',
    '5 Mar 26 Getty / iStock Not found within 5 pages — —',
    '5 Mar 26 Pond5 Failed — —',
  ]);
  assert.deepEqual((await readTexts('#rank-insights > div')).slice(0, 3),
    ['Current best rank 9 ↓ 2 positions', 'Best recorded 7', '30-day direction Declining']);
});

test('the chart\'s title stands clear of numbers with thousands in a narrow window', async () => {
  const observations = RUNS.map(({ id }) => see(id, 'adobe', 'owl', 1200));
  const { page, waitForTitle } = await openTrackers([OWL], {
    getRankTrackerDetails: () => ({ ...DETAILS.owl, observations }),
  });
  await page.setViewportSize({ width: 1280, height: 800 });
  await waitForTitle('Owl');
  const numbers = await page.locator('#rank-chart .chart-axis text').evaluateAll(
    texts => texts.map(text => text.getBoundingClientRect().left));
  const title = await page.locator('#rank-chart text[transform]').evaluate(text => text.getBoundingClientRect().right);
  assert.ok(title < Math.min(...numbers), `${title} is not left of ${numbers}`);
});

test('while a search waits, it says what for', async () => {
  let queue: AgencyTaskQueue = {};
  let failRun = (_error: Error): void => {};
  const { page, readTexts, waitForTitle } = await openTrackers(undefined, {
    runRankTracker: () => new Promise((_, reject) => { failRun = reject; }), getRankTrackingQueue: () => queue,
  }, { openedAt: new Date('2026-03-05T12:30') });
  await waitForTitle('herons');
  await page.locator('#rank-run-all').click();
  for (const [next, text] of [
    [{ adobe: { kind: 'rank-tracking', trackerId: 'owl' } }, 'Waiting for the search ‘Owl’ to end…'],
    [{ getty: { kind: 'earnings' } }, 'Waiting until Getty / iStock has been updated…'],
    [{ adobe: { kind: 'rank-tracking', trackerId: 'herons' }, getty: { kind: 'earnings' } }, 'Running marketplace search…'],
  ] as const) {
    queue = next;
    await page.clock.runFor(5000);
    await page.getByText(text).waitFor();
  }
  assert.ok(await page.locator('#rank-run-all').isDisabled());

  await page.locator('#rank-delete').click();
  await page.locator('.button--danger').click();
  await waitForTitle('Owl');
  const failDeleted = failRun;
  await page.locator('#rank-run-all').click();
  await page.locator('#rank-run-all:disabled').waitFor();
  failDeleted(new Error('Tracker not found.'));
  await page.clock.runFor(5000);
  assert.deepEqual(await readTexts('.app-toast'), [], 'the user knows why');
  assert.ok(await page.locator('#rank-run-all').isDisabled());
});

test('where the choice is shown, a tracker can follow one item, which is looked up first', async () => {
  const asset = { ...OWL.asset!, mediaType: 'video', agencies: [{ id: 'pond5', assetId: '7' }] };
  const { page, calls, readTexts } = await openTrackers([HERONS], {
    resolveRankTrackingAsset: ({ value }: { value: string }) => (value === 'owl.jpg' ? asset : null),
  });
  await page.locator('#rank-add').click();
  await page.evaluate(() => { document.getElementById('rank-type')!.hidden = false; });
  await page.getByText('Asset ranking').click();
  await page.locator('#rank-asset-query').fill('heron');
  await page.getByText('Find asset').click();
  await page.getByText('No portfolio asset matched that filename or agency ID.').waitFor();
  await page.locator('#rank-asset-query').fill(' owl.jpg ');
  await page.getByText('Find asset').click();
  await page.getByText('owl.jpg · Pond5 7').waitFor();
  assert.deepEqual(await readTexts('#rank-create-error'), []);
  await page.locator('#rank-search-phrase').fill('owl');
  await page.locator('#rank-agency-options [value=pond5]').check();
  await page.locator('#rank-create-save').click();
  await page.locator('#rank-create-modal').waitFor({ state: 'hidden' });
  assert.deepEqual(calls.findLast(({ member }) => member === 'createRankTracker')!.args, [{
    type: 'asset', assetQuery: 'owl.jpg', searchPhrase: 'owl', agencies: ['pond5'], mediaType: 'video', pageDepth: 5,
  }]);
});

test('a search is created, run and deleted', async () => {
  const { page, calls, readTexts, waitForTitle } = await openTrackers([], {
    runRankTracker: () => ({ success: false, skipped: true, offline: true, retryAt: null }),
  });
  await page.locator('#rank-empty-add').click();
  await page.keyboard.type(' olives ');
  await page.keyboard.press('Enter');
  await page.locator('#rank-create-error', { hasText: 'Select one or more supported agencies.' }).waitFor();
  await page.locator('#rank-agency-options [value=pond5]').check();
  await page.keyboard.press('Enter');
  await waitForTitle('olives');
  assert.deepEqual(calls.findLast(({ member }) => member === 'createRankTracker')!.args, [{
    type: 'keyword', assetQuery: null, searchPhrase: 'olives', agencies: ['pond5'], mediaType: 'all', pageDepth: 5,
  }]);
  assert.deepEqual(await readTexts('#rank-no-history, #rank-run-status, #rank-tracker-total'),
    ['1 saved search', 'Not run yet', 'Run this tracker to start its history.']);
  assert.deepEqual(await readTexts('#rank-insights dd'), ['—', '—', '—', '—'], 'nobody has looked yet');

  await page.locator('#rank-run-all').click();
  await page.getByText('This computer is offline').waitFor();
  await page.locator('#rank-delete').click();
  await page.locator('.button--danger').click();
  await page.locator('#rank-empty-add').waitFor();
  assert.deepEqual(await readTexts('#rank-workspace, #rank-found, #rank-tracker-total'), ['0 saved searches']);
});
