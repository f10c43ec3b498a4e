import assert from 'node:assert/strict';
import { test } from 'node:test';

import { noteUnread } from './unreadSales.ts';

test('what two answers lack is missing once, and counts once a day', () => {
  const today = '2026-03-05';
  const pending = { period: '2026-03', shown: 'Pending' };
  const march = { period: '2026-03', tries: 2, askedOn: '2026-03-01' };
  const unread = noteUnread([{ ...pending, tries: 1, askedOn: '2026-03-04' }, march], [pending, pending], new Set(), today);
  assert.deepEqual(unread, [{ ...pending, tries: 2, askedOn: today }, march], 'the month itself was not asked for');
  assert.deepEqual(noteUnread(unread, [pending], new Set(['2026-03']), today), [unread[0]]);
});
