/*
 * Tests the placement rules for toasts as plain data, without a page: when a message reuses a
 * toast, which ones make room, and how long each kind stays.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { toastModel } from './toastModel.ts';

/**
 * Four toasts, ids 1 to 4 and oldest first, fill the default maximum exactly.
 */
const onScreen = ['a', 'b', 'c', 'd'].map((text, index) => ({ id: index + 1, text, type: 'error' }));

for (const [name, existing, incoming, expected] of [
  ['the first message', [], { text: 'a', type: 'error' }, { reuse: null, remove: [] }],
  ['the same text and kind again', onScreen, { text: 'b', type: 'error' }, { reuse: 2, remove: [] }],
  ['the same text as another kind, with no room left', onScreen, { text: 'b', type: 'success' }, { reuse: null, remove: [1] }],
  ['an unknown kind equals information', [{ id: 7, text: 'a', type: 'info' }], { text: 'a', type: 'warning' }, { reuse: 7, remove: [] }],
] as const) {
  test(`toast placement: ${name}`, () => assert.deepEqual(toastModel.place([...existing], incoming), expected));
}

test('toasts beyond the maximum go, oldest first, and errors stay longest', () => {
  // With a maximum of 2, four toasts and a new one are three too many, so only d stays beside e.
  assert.deepEqual(toastModel.place(onScreen, { text: 'e', type: 'info' }, 2).remove, [1, 2, 3]);
  assert.deepEqual(['success', 'info', 'error', 'other'].map(toastModel.durationMs), [6000, 6000, 15_000, 6000]);
});
