import assert from 'node:assert/strict';
import { test } from 'node:test';

import type { StoredSale } from '../../database/records.ts';
import { judgeAnswer } from './judging.ts';

test('a day whose sales are as stored tells nothing of its adjustments', () => {
  const adjustment: StoredSale = {
    key: 'one', place: '2026-02-11', file: '7', list: 'adjustments', isOutOfOrder: false, moment: null, firstSeenAt: '2026-02-11T10:00:00.000Z',
    lastSeenAt: '2026-02-17T10:00:00.000Z', missing: { since: '2026-02-18', from: 'whole' },
  };
  const read = { startDate: '2026-02-01', endDate: '2026-02-28' };
  const answer = { read, sales: [], lacking: [] };
  const ofMonth = judgeAnswer({ ...answer, lists: ['sales'], asStored: ['2026-02-11'] }, [], [adjustment], '2026-02-19');
  assert.deepEqual([...ofMonth.missing], []);
  const other = { ...adjustment, key: 'two', place: '2026-02-10' };
  assert.deepEqual(judgeAnswer({ ...answer, lists: ['adjustments'] }, [other], [adjustment], '2026-02-19').gone, ['one']);
});
