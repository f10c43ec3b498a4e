import assert from 'node:assert/strict';
import { inspect } from 'node:util';
import { test } from 'node:test';

import { addresses } from '../../addresses.ts';
import { describeShape, GettyScrapeError } from './siteError.ts';

test('an error says where it happened and keeps nothing of the account', () => {
  const error = new GettyScrapeError({
    step: 'list-batches',
    kind: 'shape',
    message: 'm'.repeat(500),
    url: '/api/batches/1234567/items/12345/a1234567?token=hush#part',
    found: { items: [{ title: 'hush' }], counts: { total: 3 } },
  });
  const { at, message, ...report } = error.toReport();
  assert.deepEqual(report, {
    agency: 'getty',
    step: 'list-batches',
    kind: 'shape',
    status: null,
    url: `${addresses.agencies.getty.contributor}/api/batches/:id/items/12345/a1234567`,
    expected: null,
    found: { items: ['object'], counts: { total: 'number' } },
    attempts: 1,
  });
  assert.equal(message.length, 300);
  assert.equal(error.message.length, 500);
  assert.doesNotMatch(inspect(error), /hush|1234567\//);
});

test('a shape names types and never values', () => {
  const wide = Object.fromEntries(Array.from({ length: 50 }, (_, index) => [`key${index}`, index]));
  assert.equal(Object.keys(describeShape(wide)).length, 40);
  for (const [value, shape] of [[[], 'array'], [null, 'null'], [[[[1]]], [['array']]], ['text', 'string'], [{}, {}]]) {
    assert.deepEqual(describeShape(value), shape);
  }
});
