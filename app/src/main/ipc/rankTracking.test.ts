import assert from 'node:assert/strict';
import { test } from 'node:test';
import { pathToFileURL } from 'node:url';

import { answerRequest } from '../../platform/messages.ts';
import { setPagesFolder } from '../../platform/ownPages.ts';
import type { MessageSender } from '../../platform/types.ts';
import type { TrackerSettings } from '../../shared/rankTracking.ts';
import { pagesFolder, shellPage } from '../common/paths.ts';
import { openTestDatabase } from '../database/assetDb/testDatabase.ts';
import { createRankTrackingService } from '../rankTracking/index.ts';
import type { SearchScan } from '../rankTracking/searchScan.ts';
import { createRankTrackingRepository } from '../rankTracking/store.ts';
import type { Services } from '../services/index.ts';
import { registerRankTrackingHandlers, requireSchedule, requireTrackerSettings } from './rankTracking.ts';

const keyword: TrackerSettings = { type: 'keyword', searchPhrase: 'heron', agencies: ['adobe'], pageDepth: 1 };

test('every page reads trackers with their pictures, and none but the main window\'s changes them', async () => {
  setPagesFolder(pagesFolder);
  const repository = createRankTrackingRepository(openTestDatabase());
  const asked: unknown[] = [];
  const takeCachedThumbnail = async (name: string | null, address: string | null) => {
    asked.push(name);
    return address && 'cached';
  };
  const rankTracking = createRankTrackingService(repository, {} as SearchScan);
  registerRankTrackingHandlers({ rankTracking, thumbnailCache: { takeCachedThumbnail } } as unknown as Services);
  const sender = { frame: { isMain: true, url: String(pathToFileURL(shellPage)) } } as MessageSender;

  const { id } = repository.createTracker(keyword);
  const { runId, tracker } = repository.startRun(id);
  const seen = {
    agencyId: 'adobe', assetId: '7', originalFilename: 'a.jpg', title: 'A', thumbnailUrl: 'https://pictures.example/7',
    resultUrl: null, found: true, rank: 1, page: 1, pagePosition: 1, observedAt: '2026-03-05T10:00:00.000Z',
  } as const;
  repository.finishRun(runId, tracker, { observations: [seen, seen] });
  const details = await answerRequest(sender, 'rank-tracking:get-details', [id]) as any;
  assert.deepEqual(details.observations.map((each: any) => each.thumbnailUrl), ['cached', 'cached']);
  assert.deepEqual(asked, ['a.jpg']);
  assert.equal(await answerRequest(sender, 'rank-tracking:get-details', [7]), null);
  const { trackers, queue } = await answerRequest(sender, 'rank-tracking:get-overview', []) as any;
  assert.deepEqual([trackers[0].previewThumbnailUrl, queue], ['cached', {}]);

  for (const [request, action] of [
    ['create', 'create rank tracker'],
    ['update-schedule', 'update tracker schedule'],
    ['update-options', 'update tracker options'],
    ['delete', 'delete rank tracker'],
    ['run', 'run rank tracker'],
  ] as const) {
    const message = `Invalid sender for ${action}.`;
    await assert.rejects(answerRequest(sender, `rank-tracking:${request}`, [id, {}]), { message });
  }
});

for (const [changes, message] of [
  [{ type: 'page', searchPhrase: '' }, 'Tracker type must be asset or keyword.'],
  [{ searchPhrase: ' ' }, 'Search phrase must contain 1 to 300 characters.'],
  [{ searchPhrase: 'x'.repeat(301) }, 'Search phrase must contain 1 to 300 characters.'],
  [{ agencies: [] }, 'Select one or more supported agencies.'],
  [{ agencies: ['adobe', 'none'] }, 'Select one or more supported agencies.'],
  [{ type: 'asset' }, 'Asset query must contain 1 to 500 characters.'],
  [{ pageDepth: null }, 'Page depth must be between 1 and 50.'],
  [{ pageDepth: 51 }, 'Page depth must be between 1 and 50.'],
  [{ pageDepth: 2.5 }, 'Page depth must be between 1 and 50.'],
] as const) {
  test(`a tracker with ${JSON.stringify(changes).slice(0, 60)} is refused`, () => {
    assert.throws(() => requireTrackerSettings({ ...keyword, ...changes }), { message });
  });
}

test('schedules need a known frequency and, if any, a whole time', () => {
  assert.deepEqual(requireSchedule({ frequency: 'daily' }), { frequency: 'daily', time: undefined });
  assert.throws(() => requireSchedule({ frequency: 'hourly', time: '9' }), { message: 'Unsupported schedule frequency.' });
  for (const time of ['9:00', '24:00', '', null]) {
    assert.throws(() => requireSchedule({ frequency: 'daily', time }), { message: 'Schedule time must use HH:MM format.' });
  }
});
