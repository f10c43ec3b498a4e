import assert from 'node:assert/strict';
import { test } from 'node:test';
import { chooseSloganScale } from './hero.ts';

test('the slogans shrink in steps until the widest fits', () => {
  assert.deepEqual([[1000, 960], [1000, 961], [500, 960], [10, 960]].map(([width, widest]) => chooseSloganScale(width!, widest!)),
    [1, 0.95, 0.5, 0.35]);
});
