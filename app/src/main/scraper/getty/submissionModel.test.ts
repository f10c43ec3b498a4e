import assert from 'node:assert/strict';
import { test } from 'node:test';

import { getMediaKind, getSubmissionStatusKey, normalizeBatch, normalizeContribution } from './submissionModel.ts';

for (const [contribution, status] of [
  [{ status: ' Processed ' }, 'accepted'],
  [{ status: 'PENDING', submittable: true }, 'ready_to_submit'],
  [{ status: 'pending', submittable: 'true' }, 'not_ready'],
  [{ status: 'revisable' }, 'to_revise'],
  [{ status: 'withdrawn' }, 'unknown'],
  [{}, 'unknown'],
] as const) {
  test(`an upload with ${JSON.stringify(contribution)} is ${status}`, () => {
    assert.equal(getSubmissionStatusKey(contribution), status);
  });
}

for (const [type, kind] of [
  ['istock_creative_video', 'video'], ['getty_editorial_stills', 'editorial_photo'],
  ['creative_illustration', 'illustration'], ['CREATIVE_STILL', 'photo'], [null, 'unknown'],
] as const) {
  test(`a batch of type ${type} holds items of kind ${kind}`, () => assert.equal(getMediaKind(type), kind));
}

test('an upload keeps what its batch tells, and a batch changes with its time and its counts', () => {
  const batch = normalizeBatch({ id: 5, submission_type: 'istock_creative_video', contributions_count: 12 });
  assert.equal(
    batch.fingerprint,
    '|{"contributions":12,"pending":0,"awaitingReview":0,"processed":0,"rejected":0,"revisable":0}',
  );
  const keywords = [{ term: 'sky' }, { term: '' }, {}, { term: 'sea' }];
  const raw = { id: 42, file_name: 'clip', status: 'review', master_id: ' ', keywords, audio: true, errors: null };
  const { sourceId, batchId, mediaType, mediaKind, keywords: terms, hasAudio } = normalizeContribution(raw, batch);
  assert.deepEqual(
    { sourceId, batchId, mediaType, mediaKind, terms, hasAudio },
    {
      sourceId: 'contribution:42', batchId: '5', mediaType: 'video', mediaKind: 'video', terms: ['sky', 'sea'],
      hasAudio: 1,
    },
  );
});
