import assert from 'node:assert/strict';
import { test } from 'node:test';

import { getSubmissionMediaType } from './submissionMediaType.ts';

for (const [fileName, kind, mediaType] of [
  ['Harbour.MOV', 'photo', 'video'],
  [null, ' Music ', 'audio'],
  ['drawing.cdr', 'vector', 'image'],
  ['drawing.cdr', 'footage', null],
  [undefined, undefined, null],
] as const) {
  test(`a submission "${fileName}" of the kind "${kind}" is ${mediaType}`, () =>
    assert.equal(getSubmissionMediaType(fileName, kind), mediaType));
}
