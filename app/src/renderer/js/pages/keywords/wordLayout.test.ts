/*
 * Checks the looks, the places and the colours of the cloud's words with fixed numbers, without a
 * browser.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';

import { chooseColour, chooseLooks, packCloud } from './wordLayout.ts';

test('the best word is largest, and words that sell alike are alike', () => {
  // The weight 5 lies halfway, so its ratio is 0.5 and its size 11 + 0.5 ** 0.72 × 52, about 42.6.
  assert.deepEqual(chooseLooks([9, 5, 1]).map(({ size }) => Math.round(size)), [63, 43, 11]);
  // Equal weights leave no span to divide by; both take the fixed ratio of 0.55.
  assert.deepEqual(chooseLooks([4, 4]).map(({ size }) => size.toFixed(1)), ['44.8', '44.8']);
  const upright = chooseLooks(Array.from({ length: 34 }, () => 1)).flatMap(({ isUpright }, index) => (isUpright ? [index] : []));
  // Multiples of 7 or 11. The first three words stay level, so 0 is missing.
  assert.deepEqual(upright, [7, 11, 14, 21, 22, 28, 33]);
});

test('words lie beside each other within the area, and one without room is left out', () => {
  const words = [{ width: 200, height: 40 }, { width: 900, height: 30 }, { width: 180.4, height: 30 }, { width: 60, height: 12 }];
  const places = packCloud(words, { width: 400, height: 200 });
  // The second word is wider than the area. Its null keeps the positions in step with the words,
  // and later words still find room.
  assert.deepEqual(places.map(place => place !== null), [true, false, true, true]);
  const boxes = places.flatMap((place, index) => (place ? [{ ...place, ...words[index]! }] : []));
  for (const [index, box] of boxes.entries()) {
    assert.ok(box.x >= 5 && box.y >= 5 && box.x + box.width <= 395 && box.y + box.height <= 195);
    for (const other of boxes.slice(index + 1)) {
      assert.ok(box.x + box.width <= other.x || other.x + other.width <= box.x
        || box.y + box.height <= other.y || other.y + other.height <= box.y);
    }
  }
});

test('a colour stays as it is where it can be read, else it grows darker, or lighter on a dark ground', () => {
  // The full ratio starts at 39 - 16 = 23, which is readable on white. The dark ground mirrors it
  // to 77.
  assert.equal(chooseColour(0, 1, [1, 1, 1]), 'hsl(72 79.0% 23.0%)');
  assert.equal(chooseColour(0, 1, [0.05, 0.08, 0.11]), 'hsl(72 79.0% 77.0%)');
  const readLightness = (colour: string) => Number(/ ([\d.]+)%\)$/.exec(colour)![1]);
  // A ratio of 0 starts at 39, too light for this ground, so it must have been lowered.
  assert.ok(readLightness(chooseColour(0, 0, [0.965, 0.937, 0.894])) < 39);
});
