import assert from 'node:assert/strict';
import { test } from 'node:test';

import { requireSignInDetails } from './agencies.ts';

test('sign-in details pass as they were typed or are refused', () => {
  for (const [agencyId, username, password, message] of [
    ['adobe', '', '', 'Automatic login is not supported for this agency yet.'],
    ['pond5', '  ', 'secret', 'Enter a username.'],
    ['pond5', `${'x'.repeat(320)} `, 'secret', 'Enter a username.'],
    ['pond5', 'anna', '', 'Enter a password.'],
    ['pond5', 'anna', 'x'.repeat(1025), 'Enter a password.'],
    ['pond5', 'anna', 5, 'Enter a password.'],
  ] as const) {
    assert.throws(() => requireSignInDetails(agencyId, username, password), { message });
  }
  assert.deepEqual(requireSignInDetails('pond5', ' anna ', ' '), { username: ' anna ', password: ' ' });
});
