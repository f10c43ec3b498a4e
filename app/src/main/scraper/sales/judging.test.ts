import assert from 'node:assert/strict';
import { test } from 'node:test';

import type { Sale, StoredSale } from '../../database/records.ts';
import { judgeAnswer } from './judging.ts';

const DAY = '2026-02-11';
const MONTH = { startDate: '2026-02-01', endDate: '2026-02-28' };

function createSale(key: string, changes: Partial<StoredSale> = {}): StoredSale {
  return {
    key, place: DAY, file: '7', list: 'sales', isOutOfOrder: false, identity: null, firstSeenAt: `${DAY}T10:00:00.000Z`,
    lastSeenAt: '2026-02-17T10:00:00.000Z', missingSince: null, ...changes,
  };
}

/** What goes, what is missing now, and what is asked for once more, when the site shows these sales of the month on the 19th. */
function judge(shown: Sale[], stored: StoredSale[]) {
  const { gone, missing, doubtful } = judgeAnswer({ read: MONTH, sales: [], lacking: [] }, shown, stored, '2026-02-19');
  return { gone: [...gone.keys()], missing: [...missing].filter(([, value]) => value).map(([key]) => key), doubtful: doubtful.map(({ what }) => what) };
}

const others = ['A', 'B', 'C'].map(key => createSale(key, { file: '8' }));
const missingFrom = (missingSince: string, key = 'one') => createSale(key, { missingSince });

for (const [what, shown, stored, gone, missing, doubtful] of [
  [
    'a new sale takes the place of one other, whose day is asked for once more',
    [createSale('new')], [createSale('one'), createSale('two')], ['one'], ['two'], [DAY],
  ],
  [
    'of several sales, it takes the place of the same one, in which nothing is doubtful',
    [createSale('new', { identity: '7 12:00' })], [createSale('one', { identity: '7 11:00' }), createSale('two', { identity: '7 12:00' })],
    ['two'], ['one'], [],
  ],
  [
    'a payment is the same under another name and on another day',
    [createSale('new', { identity: '$5', place: '2026-02-12', file: '__other__' })], [createSale('one', { identity: '$5', file: '__bonus__' })],
    ['one'], [], [],
  ],
  [
    'one that lacked its file is any new one of its day',
    [createSale('new')], ['one', 'two'].map(key => createSale(key, { file: key === 'one' ? '' : '8' })), ['one'], ['two'], [DAY],
  ],
  ['only a new sale takes the place of another', [createSale('old')], [createSale('old'), createSale('one')], [], ['one'], []],
  ['a sale that stands out of order keeps its place', [createSale('new')], [createSale('one', { isOutOfOrder: true })], [], [], []],
  ['what was missing yesterday, too, has gone', others, [missingFrom('2026-02-18')], ['one'], [], [DAY]],
  ['what is missing since today is judged on another day', others, [missingFrom('2026-02-19')], [], [], []],
  [
    'several at once can be missing for a moment', others, ['one', 'two'].map(key => missingFrom('2026-02-13', key)), [], [], [],
  ],
  [
    'several that are missing for a week have gone', others, ['one', 'two'].map(key => missingFrom('2026-02-12', key)), ['one', 'two'], [], [DAY, DAY],
  ],
  ['an answer without sales takes none away, however long they are missing', [], [missingFrom('2025-02-12')], [], [], []],
  ['nor does it tell that one is missing', [], [createSale('one')], [], [], []],
  [
    'a single statement without any sale may be missing for a moment',
    [createSale('other', { statement: 'A', file: '8' })],
    ['A', 'B'].map(statement => createSale(statement, { statement, missingSince: '2026-02-18' })), ['A'], [], [DAY],
  ],
] as const) {
  test(what, () => assert.deepEqual(judge([...shown], [...stored]), { gone, missing, doubtful }));
}

test('a royalty without a file is the same under another number of its statement', () => {
  const [renamed, stored] = ['new', 'one'].map(key => createSale(key, { place: '2026-02', list: 'payments', identity: '2026-02 $5' }));
  assert.deepEqual([...judgeAnswer({ read: '2026-02', sales: [], lacking: [] }, [renamed!], [stored!], '2026-02-19').gone.keys()], ['one']);
});

test('where a list ends, no later answer tells more', () => {
  const read = { startDate: DAY, endDate: '2026-02-28' };
  const judgeEnd = (shown: Sale[]) => (
    judgeAnswer({ read, edges: 'first', sales: [], lacking: [] }, shown, [missingFrom('2026-02-18')], '2026-02-19'));
  assert.deepEqual([...judgeEnd(others).missing], [['one', null]]);
  assert.deepEqual([...judgeEnd([createSale('new')]).gone.keys()], ['one']);
  const later = { ...missingFrom('2026-02-18'), place: '2026-03-01' };
  assert.equal(judgeAnswer({ read, edges: 'first', sales: [], lacking: [] }, others, [later], '2026-03-05').missing.size, 0);
});

test('who looks back takes nothing away but what has another in its place, or may have', () => {
  const lookBack = (shown: Sale[], stored = [missingFrom('2026-02-01'), ...others], unlisted = 1) => (
    judgeAnswer({ read: MONTH, sales: [], lacking: [], unlisted }, shown, stored, '2026-02-19', true));
  const nothing = lookBack([]);
  assert.deepEqual([nothing.gone.size, nothing.missing.size, nothing.doubtful, nothing.isPartial], [0, 0, [], true]);
  assert.deepEqual([...lookBack([...others, createSale('new')]).gone.keys()], ['one']);
  const { gone, missing } = lookBack([...others, createSale('new', { file: '9' })], [createSale('one')], 0);
  assert.deepEqual([gone.size, [...missing]], [0, [['one', '2026-02-19']]]);
});

test('what the site still counts is not missing, and is asked for once a week, for eight weeks', () => {
  for (const [lastSeenAt, doubted] of [['2025-12-25T10:00:00.000Z', [{ kind: 'sales', what: DAY }]], ['2025-12-24T10:00:00.000Z', []]] as const) {
    const { gone, missing, doubtful } = judgeAnswer(
      { read: MONTH, sales: [], lacking: [], unlisted: 1 }, others, [createSale('one', { missingSince: '2026-02-18', lastSeenAt })], '2026-02-19');
    assert.deepEqual([gone.size, [...missing], doubtful], [0, [['one', null]], doubted]);
  }
});

test('days that are as stored show that the site is well', () => {
  const stored = [missingFrom('2026-02-18'), ...others.map(sale => ({ ...sale, place: '2026-02-10' }))];
  const answer = { read: MONTH, sales: [], lacking: [], asStored: ['2026-02-10'] };
  assert.deepEqual(judgeAnswer(answer, [], stored, '2026-02-19').gone.get('one'), 'missing since 2026-02-18');
});

test('the only sale of a day that is asked for by itself goes after a week when the page shows those of other days', () => {
  const read = { startDate: DAY, endDate: DAY };
  for (const [hasOthers, missingSince, gone, missing] of [
    [true, '2026-02-13', 0, []], [true, '2026-02-12', 1, []], [false, '2026-02-13', 0, []], [false, '2026-02-12', 0, [['one', null]]],
  ] as const) {
    const verdict = judgeAnswer({ read, sales: [], lacking: [], hasOthers }, [], [missingFrom(missingSince)], '2026-02-19');
    assert.deepEqual([verdict.gone.size, [...verdict.missing]], [gone, missing]);
  }
});

test('a day whose sales are as stored tells nothing of its adjustments', () => {
  const adjustment = createSale('one', { list: 'adjustments', missingSince: '2026-02-18' });
  const answer = { read: MONTH, sales: [], lacking: [] };
  const ofMonth = judgeAnswer({ ...answer, lists: ['sales'], asStored: [DAY] }, [], [adjustment], '2026-02-19');
  assert.deepEqual([...ofMonth.missing], []);
  const other = { ...adjustment, key: 'two', place: '2026-02-10' };
  assert.deepEqual(judgeAnswer({ ...answer, lists: ['adjustments'] }, [other], [adjustment], '2026-02-19').gone.size, 1);
});
