/*
 * Checks the chart geometry with plain numbers. The functions under test take and return numbers,
 * boxes and places, so no document is needed. Columns laid out in one shared plot feed the bar
 * layout, while labels, key steps and viewport sizes are tried on their own.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { findCrowded } from './labels.ts';
import { type Place, findNextPlace, layOutBars, placeColumns, placeMark, rangeValues, scaleTo } from './layout.ts';
import { chooseViewport } from './size.ts';

const PLOT = { left: 100, right: 700, top: 0, bottom: 200 };

test('the pointer always means the nearest column', () => {
  const lay = (count: number, kind: 'bars' | 'line') => placeColumns(count, PLOT, kind).map(({ x, hit }) => [x, hit.x, hit.x + hit.width]);
  assert.deepEqual(lay(3, 'bars'), [[200, 100, 300], [400, 300, 500], [600, 500, 700]]);
  // The edges lie halfway between points, at 250 and 550, so the outer columns are half as wide as
  // the middle one.
  assert.deepEqual(lay(3, 'line'), [[100, 100, 250], [400, 250, 550], [700, 550, 700]]);
  // A single point takes the centre, because index / (count - 1) would be 0 / 0.
  assert.deepEqual(lay(1, 'line'), [[400, 100, 700]]);
  assert.deepEqual(lay(0, 'line'), []);
});

test('bars stand on each other or side by side, and a loss has no height and moves no other bar', () => {
  const columns = placeColumns(2, PLOT, 'bars');
  const lay = (stacked: boolean) => layOutBars(
    rangeValues([[10, -5], [20, 5]], stacked), columns, scaleTo(PLOT, 40), { width: 61, gap: 1, grouped: !stacked },
  ).map(series => series.map(({ x, y, width, height }) => [x, y, width, height]));
  // With a maximum of 40 over 200 units, each unit of value is 5 high. The 20 stands on the 10 and
  // reaches 30, so its y is 50; the 5 above the loss still starts from zero.
  assert.deepEqual(lay(true), [[[219.5, 150, 61, 50], [519.5, 200, 61, 0]], [[219.5, 50, 61, 100], [519.5, 175, 61, 25]]]);
  assert.deepEqual(lay(false), [[[219.5, 150, 30, 50], [519.5, 200, 30, 0]], [[250.5, 100, 30, 100], [550.5, 175, 30, 25]]]);
});

test('labels give way to the first and the last one, and then to the next', () => {
  const boxes = (...lefts: number[]) => lefts.map(left => ({ left, right: left + 40 }));
  assert.deepEqual(findCrowded(boxes(0, 50, 90, 100)), [false, false, true, false]);
  // Read from the right: 135 ends at 175 and clears 190; 90 ends at 130, less than 8 before 135;
  // 45 begins less than 8 after the first box ends at 40.
  assert.deepEqual(findCrowded(boxes(0, 45, 90, 135, 190)), [false, true, true, false, false]);
  assert.deepEqual(findCrowded(boxes(0, 45)), [true, false]);
  assert.deepEqual(findCrowded([{ left: 0, right: 0 }, { left: 0, right: 0 }]), [false, false]);
});

test('the arrow keys lead along a series and across to the next one', () => {
  const marks: Place[] = [[10, 0], [20, 0], [30, 0], [12, 1], [29, 1]].map(([x, row]) => placeMark({ x: x!, y: 0 }, 9, row));
  // Up adds one to the row and down takes one away, landing on the nearest x: from 30 to 29, and
  // from 12 to 10.
  for (const [from, key, to] of [
    [0, 'ArrowRight', 1], [2, 'ArrowRight', 2], [3, 'ArrowLeft', 3], [4, 'Home', 3], [0, 'End', 2],
    [2, 'ArrowUp', 4], [3, 'ArrowDown', 0], [0, 'ArrowDown', null], [0, 'Tab', null],
  ] as const) assert.equal(findNextPlace(marks, from, key), to, `${key} from ${from}`);
});

test('a main chart is as wide as its frame asks for, and never stretched', () => {
  const widths = [[1600, 390], [500, 390], [1200, 600], [0, 0]].map(([width, height]) => chooseViewport(width!, height!).width);
  assert.deepEqual(widths, [1600, 720, 780, 1000]);
});
