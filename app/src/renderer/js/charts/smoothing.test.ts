/*
 * Pins down the path strings exactly, so a change in rounding, spacing or command order fails as
 * much as a change of curve. The strength is tested at its limits first, then whole paths with and
 * without a plot.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { chartSmoothing, type Point } from './smoothing.ts';

const { lineSmoothingStrength, smoothLinePath } = chartSmoothing;
/**
 * Steps of 12 keep control points whole: the default strength 0.5 divides by 12, and full strength
 * by 6.
 */
const peak: Point[] = [{ x: 0, y: 0 }, { x: 12, y: 12 }, { x: 24, y: 0 }];
const plot = { top: 0, bottom: 96 };
/**
 * At full strength the control point before the middle would be 96 - (36 - 96) / 6 = 106; the
 * plot's bottom holds it at 96.
 */
const rise: Point[] = [{ x: 0, y: 96 }, { x: 12, y: 96 }, { x: 24, y: 36 }];
const fall: Point[] = [{ x: 0, y: 0 }, { x: 12, y: 0 }, { x: 24, y: 60 }];

test('the strength rises with the number of points and falls back for very long lines', () => {
  const counts = [0, 2, 3, 7, 8, 31, 32, 93, 94, 366, 367, 5000];
  assert.deepEqual(counts.map(lineSmoothingStrength), [0, 0, 0.5, 0.5, 0.5, 0.5, 0.62, 0.62, 0.74, 0.74, 0.64, 0.64]);
});

for (const [name, path, expected] of [
  ['no points', smoothLinePath([]), ''],
  ['one point', smoothLinePath([{ x: 5, y: 7 }]), 'M 5 7'],
  ['two points stay straight', smoothLinePath(peak.slice(0, 2)), 'M 0 0 L 12 12'],
  ['two points curved on request', smoothLinePath(peak.slice(0, 2), 1), 'M 0 0 C 2 2, 10 10, 12 12'],
  ['default curve', smoothLinePath(peak), 'M 0 0 C 1 1, 10 12, 12 12 C 14 12, 23 1, 24 0'],
  ['an open path goes on', smoothLinePath(peak, undefined, 'L'), 'L 0 0 C 1 1, 10 12, 12 12 C 14 12, 23 1, 24 0'],
  ['a negative strength is straight', smoothLinePath(peak, -1), 'M 0 0 L 12 12 L 24 0'],
  ['a strength above 1 acts as 1', smoothLinePath(peak, 2), 'M 0 0 C 2 2, 8 12, 12 12 C 16 12, 22 2, 24 0'],
  ['a rise from the base does not first swing below it', smoothLinePath(rise, 1, 'M', plot), 'M 0 96 C 2 96, 8 96, 12 96 C 16 86, 22 46, 24 36'],
  ['a fall from the top does not first swing above it', smoothLinePath(fall, 1, 'M', plot), 'M 0 0 C 2 0, 8 0, 12 0 C 16 10, 22 50, 24 60'],
] as const) {
  test(`smoothed path: ${name}`, () => assert.equal(path, expected));
}
