import assert from 'node:assert/strict';
import { beforeEach, mock, test } from 'node:test';

import { saveAssets } from '../../../database/assetDb/assetsStore.ts';
import { saveSubmissions } from '../../../database/assetDb/submissionsStore.ts';
import { openTestDatabase } from '../../../database/assetDb/testDatabase.ts';
import { type CrossCheckInput, evaluateCrossCheck } from './crossCheck.ts';
import { enrichAssetsFromSubmissions } from './enrichAssets.ts';
import { clipLengthToSeconds, getAssetsToPromote, getEspOnlyAssets } from './promoteAccepted.ts';

const db = openTestDatabase();

beforeEach(() => {
  mock.method(console, 'log', () => {});
  for (const table of ['assets', 'agency_submissions']) db.exec(`DELETE FROM ${table}`);
});

const clip = {
  sourceId: '1', contributionId: '11', status: 'accepted', fileName: 'sea.mov', title: 'Sea', caption: 'The sea',
  keywords: ['sea'], mediaKind: 'video', clipLength: '00:00:10:12', frameRate: '25', batchId: 'a', batchName: 'Seas',
  submittedAt: '2026-01-05T08:30:00Z', publishedAt: '2026-01-09T08:30:00Z',
};

function readAsset(sourceId: string): Record<string, unknown> {
  const record = db.prepare<[string], string>('SELECT raw_json FROM assets WHERE source_id = ?').pluck();
  return JSON.parse(record.get(sourceId)!);
}

async function promote(): Promise<unknown[]> {
  const promoted: unknown[] = [];
  for await (const assets of getAssetsToPromote(db)) {
    saveAssets('getty', assets);
    promoted.push(...assets.map(({ id }) => id));
  }
  return promoted;
}

for (const [text, frameRate, seconds] of [
  ['00:00:10:12', '25', 10.48], ['0:01:05', null, 65], ['00:00:10:12', null, 10], ['1:2:3', '25', null], [null, '', null],
] as const) {
  test(`a clip of ${text} at ${frameRate} frames a second takes ${seconds} s`, () => {
    assert.equal(clipLengthToSeconds(text, frameRate), seconds);
  });
}

test('an accepted item is in the portfolio at once, until its public record takes its place, completed', async () => {
  saveSubmissions(db, 'getty', [
    clip, { ...clip, sourceId: 'contribution:12', contributionId: '12' },
    { ...clip, sourceId: '3', contributionId: '13', status: 'in_review' },
  ]);
  assert.deepEqual([await promote(), await promote()], [['1'], []]);
  const { clipLength, originalFilename, assetType, dateSubmitted } = readAsset('1');
  assert.deepEqual([clipLength, originalFilename, assetType, dateSubmitted], [10.48, 'sea.mov', 'film', '2026-01-05']);
  assert.deepEqual(await getEspOnlyAssets(db), [{ sourceId: '1', since: '2026-01-09T08:30:00Z' }]);
  assert.equal((await enrichAssetsFromSubmissions(db)).checked, 0);

  const publicRecord = { id: '1', title: 'The sea in June', clipLength: 0, objectName: 'c1.mov' };
  saveAssets('getty', [{ ...publicRecord, caption: ' ', keywords: [] }]);
  db.exec('UPDATE assets SET normalization_version = 1');
  const { enriched, fields } = await enrichAssetsFromSubmissions(db);
  assert.deepEqual([enriched, fields], [1, { caption: 1, keywords: 1 }]);
  assert.equal((await enrichAssetsFromSubmissions(db)).enriched, 0);
  assert.deepEqual(readAsset('1'), {
    ...publicRecord, caption: 'The sea', keywords: ['sea'],
    espEnriched: { batchId: 'a', batchName: 'Seas', contributionId: '11' },
  });
  assert.equal(db.prepare('SELECT normalization_version FROM assets').pluck().get(), null);
  assert.deepEqual(await getEspOnlyAssets(db), []);
});

test('what one site has and the other lacks is told when it is no longer normal', () => {
  const now = new Date('2026-06-30T12:00Z');
  const since = (days: number): string => new Date(now.getTime() - days * 24 * 60 * 60 * 1000).toISOString();
  const normal = { acceptedIds: new Set(['1']), waiting: [], earliestBatchDate: '2026-01-01', now };
  const check = (facts: Partial<CrossCheckInput>) => evaluateCrossCheck({ ...normal, ...facts });
  const newPublicAssets = [
    { id: 1, uploadDate: '2026-02-01' }, { id: 2, uploadDate: '2026-01-01' }, { id: 3, uploadDate: '2025-12-31' },
    { id: 4 },
  ];
  assert.deepEqual(check({ newPublicAssets }).warnings, ['1 public item(s) are not accepted in any batch: 2.']);
  assert.deepEqual(check({ newPublicAssets, earliestBatchDate: null }).warnings, []);
  const waiting = [14, 15, 90, 91].map(days => ({ sourceId: `${days}`, since: since(days) }));
  const { overdue, unverifiedCount, warnings } = check({ waiting });
  assert.deepEqual([overdue.map(({ days }) => days), unverifiedCount], [[15, 90], 1]);
  assert.deepEqual(warnings, ['2 accepted item(s) are still not public after 14 days: 15, 90.']);
  const many = Array.from({ length: 11 }, (_, index) => ({ sourceId: `${index}`, since: since(20) }));
  assert.match(check({ waiting: many }).warnings[0]!, /8, 9, \.\.\.\.$/);
});
