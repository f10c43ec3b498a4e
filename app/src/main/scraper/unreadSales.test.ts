/*
 * Checks how noteUnread merges what an update lacks with what was noted before.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';

import { noteUnread } from './unreadSales.ts';

test('what two answers lack is missing once, and counts once a day', () => {
  const today = '2026-03-05';
  const [pending, may] = [{ period: '2026-03', shown: 'Pending' }, { period: '2025-05', tries: 2, askedOn: '2026-03-01' }];
  const before = [{ ...pending, tries: 1, askedOn: '2026-03-04' }, may];
  const unread = noteUnread(before, [pending, { period: '2025-05' }, pending], new Set(['2026-03']), today);
  assert.deepEqual(unread, [may, { ...pending, tries: 2, askedOn: today }]);
  // March was already asked for today, so its tries stay at 2; May was asked for and is no longer
  // missing, so it drops out.
  assert.deepEqual(noteUnread(unread, [pending], new Set(['2026-03', '2025-05']), today), [unread[1]]);
});
