import assert from 'node:assert/strict';
import { test } from 'node:test';

import { judgeAbsence } from './absence.ts';

const SALE = { file: '7', identity: '7 12:00', isOutOfOrder: false, missingSince: null };
const WHOLE = { view: 'whole', successor: undefined, hasNewSales: false, isOffered: true, looksBack: false } as const;
const other = { ...SALE, key: 'new', place: '2026-02-11', list: 'sales', identity: '7 13:00' } as const;
const same = { ...other, identity: SALE.identity };

for (const [fate, what, answer, sale] of [
  ['renamed', 'the same one is new, however much is shown', { view: 'part', successor: same }, { missingSince: '2026-02-10' }],
  ['replaced', 'another has its place', { successor: other, looksBack: true }],
  ['replaced', 'nothing tells it from another', { successor: { ...other, identity: null } }, { identity: null }],
  ['replaced', 'another has its place where the list ends', { view: 'end', successor: other }],
  ['replaced', 'it lacked its file, and its day has new sales', { hasNewSales: true }, { file: '', identity: null }],
  ['missing', 'all others of its day are shown', {}],
  ['missing', 'it lacked its file, and nothing is new', {}, { file: '', identity: null }],
  ['missing', 'its day has new sales, but it had a file', { hasNewSales: true }, { identity: null }],
  ['missing', 'its day has new sales, but a time tells it from them', { hasNewSales: true }, { file: '' }],
  ['missing', 'who looks back finds new sales, of which each can be this one', { looksBack: true, hasNewSales: true }],
  ['hidden', 'another may have its place', { view: 'part', successor: other }],
  ['unproven', 'who looks back finds nothing new', { looksBack: true }],
  ['dropped', 'its contract has no statements any more', { isOffered: false, looksBack: true }],
  ['dropped', 'it was missing, and the list now ends there', { view: 'end' }, { missingSince: '2026-02-10' }],
  ['kept', 'the list ends there', { view: 'end' }],
  ['kept', 'only some of its day are shown', { view: 'part', hasNewSales: true }, { file: '', identity: null }],
  ['kept', 'it is already missing where another may have its place', { view: 'part', successor: other }, { missingSince: '2026-02-10' }],
  ['kept', 'it stands out of order', { isOffered: false }, { isOutOfOrder: true }],
] as [string, string, Partial<Parameters<typeof judgeAbsence>[1]>, Partial<Parameters<typeof judgeAbsence>[0]>?][]) {
  test(`an absent sale is ${fate} when ${what}`, () => {
    assert.equal(judgeAbsence({ ...SALE, ...sale }, { ...WHOLE, ...answer }), fate);
  });
}
