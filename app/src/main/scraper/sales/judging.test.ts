import assert from 'node:assert/strict';
import { test } from 'node:test';

import type { Sale, StoredSale } from '../../database/records.ts';
import { judgeAnswer } from './judging.ts';

const DAY = '2026-02-11';
const MONTH = { startDate: '2026-02-01', endDate: '2026-02-28' };

function createSale(key: string, changes: Partial<StoredSale> = {}): StoredSale {
  return {
    key, place: DAY, file: '7', list: 'sales', isOutOfOrder: false, moment: null, firstSeenAt: `${DAY}T10:00:00.000Z`,
    lastSeenAt: '2026-02-17T10:00:00.000Z', missing: null, ...changes,
  };
}

/** What goes and what is looked at again when the site shows these sales of the month on the 19th. */
function judge(shown: Sale[], stored: StoredSale[]): { gone: string[]; doubtful: string[] } {
  const { gone, missing } = judgeAnswer({ read: MONTH, sales: [], lacking: [] }, shown, stored, '2026-02-19');
  return { gone, doubtful: [...missing].filter(([, value]) => value).map(([key]) => key) };
}

for (const [what, shown, stored, verdict] of [
  [
    'a new sale takes the place of one other, and is looked at again',
    [createSale('new')], [createSale('one'), createSale('two')], { gone: ['one'], doubtful: ['new', 'two'] },
  ],
  [
    'of several sales, it takes the place of that of its own time',
    [createSale('new', { moment: '12:00' })], [createSale('one', { moment: '11:00' }), createSale('two', { moment: '12:00' })],
    { gone: ['two'], doubtful: ['one'] },
  ],
  [
    'a sale that stands out of order keeps its place',
    [createSale('new')], [createSale('one', { isOutOfOrder: true })], { gone: [], doubtful: [] },
  ],
  [
    'a single statement without any sale may be missing for a moment',
    [createSale('one', { statement: 'A', file: '8' })],
    ['A', 'B'].map(statement => createSale(statement, { statement, missing: { since: '2026-02-18', from: 'whole' } })),
    { gone: ['A'], doubtful: [] },
  ],
  [
    'what is looked at again is so on another day',
    [createSale('new')], [createSale('new', { missing: { since: '2026-02-19', from: 'part' } })], { gone: [], doubtful: ['new'] },
  ],
] as const) {
  test(what, () => assert.deepEqual(judge([...shown], [...stored]), verdict));
}

test('a day whose sales are as stored tells nothing of its adjustments', () => {
  const adjustment = createSale('one', { list: 'adjustments', missing: { since: '2026-02-18', from: 'whole' } });
  const answer = { read: MONTH, sales: [], lacking: [] };
  const ofMonth = judgeAnswer({ ...answer, lists: ['sales'], asStored: [DAY] }, [], [adjustment], '2026-02-19');
  assert.deepEqual([...ofMonth.missing], []);
  const other = { ...adjustment, key: 'two', place: '2026-02-10' };
  assert.deepEqual(judgeAnswer({ ...answer, lists: ['adjustments'] }, [other], [adjustment], '2026-02-19').gone, ['one']);
});
