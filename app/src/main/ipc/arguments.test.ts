import assert from 'node:assert/strict';
import { test } from 'node:test';

import {
  requireAgencyId, requireAssetAddress, requireNotificationId, requirePlainObject, requireRecordId, requireTrackerId,
} from './arguments.ts';

test('arguments pass as they are or are refused', () => {
  const refusals: [check: (value: any) => unknown, refused: unknown[], message: string][] = [
    [value => requirePlainObject(value, 'Refresh options'), [null, [], 'text', undefined], 'Refresh options must be an object.'],
    [requireAgencyId, ['unknown', 7, ['adobe'], 'constructor'], 'Unknown agency.'],
    [value => requireRecordId(value, 'Goal ID'), [0, -1, 1.5, 2 ** 53, '3'], 'Goal ID must be a positive integer.'],
    [requireAssetAddress, [7, `https://adobe.com/${'x'.repeat(2048)}`], 'Asset URL must be a string of at most 2048 characters.'],
    [requireAssetAddress, ['', '/items/7'], 'Invalid asset URL'],
    [
      requireAssetAddress,
      ['http://stock.adobe.com/7', 'https://notadobe.com/7', 'https://adobe.com.example/7', 'https://adobe.com@example.com/'],
      'Unsupported asset URL',
    ],
    [requireTrackerId, ['', 'x'.repeat(81), 7], 'Tracker ID must be a non-empty string of at most 80 characters.'],
    [requireNotificationId, [7, {}, 'x'.repeat(101)], 'Notification ID is invalid.'],
  ];
  for (const [check, refused, message] of refusals) {
    for (const value of refused) assert.throws(() => check(value), { message }, String(value));
  }
  assert.deepEqual(requirePlainObject({}, 'Options'), {});
  assert.equal(requireAgencyId('getty'), 'getty');
  assert.equal(requireRecordId(Number.MAX_SAFE_INTEGER), Number.MAX_SAFE_INTEGER);
  assert.equal(requireTrackerId('x'.repeat(80)), 'x'.repeat(80));
  assert.deepEqual([undefined, null, '', 'x'.repeat(100)].map(requireNotificationId), [null, null, '', 'x'.repeat(100)]);
  assert.equal(requireAssetAddress('https://a.b.istockphoto.com/photo 7'), 'https://a.b.istockphoto.com/photo%207');
});
