/*
 * Tries each placing with a tooltip of 150 by 100, including a frame too small to hold it.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type TipPlacing, placeBelow, placeBeside, placeInCorner } from './tooltip.ts';

const FRAME = { width: 600, height: 220 };

// Each row is the point's x and y, then the expected x and y. Beside 580 the right side lacks
// room, so x is 580 - 14 - 150 = 416; y stops at 220 - 100 - 8 = 112.
for (const [name, place, points] of [
  ['beside a point and never over it', placeBeside, [[100, 60, 114, 42], [580, 200, 416, 112], [580, 5, 416, 8]]],
  ['below the pointer, and inside the frame', placeBelow, [[100, 60, 113, 73], [580, 200, 442, 112]]],
  ['in the corner, unless the point lies there', placeInCorner, [[100, 60, 442, 8], [560, 180, 442, 8], [560, 60, 396, 8]]],
] satisfies [string, TipPlacing, number[][]][]) {
  test(`a tooltip stands ${name}`, () => {
    for (const [x, y, ...expected] of points) {
      const placed = place({ x: x!, y: y! }, FRAME, { width: 150, height: 100 });
      assert.deepEqual([placed.x, placed.y], expected);
    }
    // The upper left corner is read first.
    assert.deepEqual(place({ x: 50, y: 50 }, { width: 90, height: 90 }, { width: 150, height: 100 }), { x: 8, y: 8 });
  });
}
