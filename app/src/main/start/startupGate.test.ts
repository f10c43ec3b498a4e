import assert from 'node:assert/strict';
import { beforeEach, mock, test } from 'node:test';

import { createStartupGate } from './startupGate.ts';

let openedAt: number | null;
let gate: ReturnType<typeof createStartupGate>;

beforeEach(() => {
  mock.timers.reset();
  mock.timers.enable({ apis: ['setTimeout', 'Date'], now: 1_000_000 });
  openedAt = null;
  gate = createStartupGate(() => {
    assert.equal(openedAt, null, 'opens once');
    openedAt = Date.now() - 1_000_000;
  });
  gate.start();
});

/** Runs each step at its time, given in milliseconds, and tells when the gate opened. */
function play(steps: Record<number, () => void>): number | null {
  for (let time = 0; time <= 60_000; time += 100) {
    steps[time]?.();
    mock.timers.tick(100);
  }
  return openedAt;
}

for (const [behaviour, expected, steps] of [
  ['quick reads do not shorten the five seconds', 5000, {
    100: () => gate.startRead('startup-1'),
    200: () => gate.finishPreload(),
    900: () => gate.finishRead('startup-1'),
  }],
  ['slow reads hold the gate until half a second after the last one', 12_500, {
    100: () => gate.startRead('startup-1'),
    200: () => gate.finishPreload(),
    12_000: () => gate.finishRead('startup-1'),
  }],
  ['a read that follows within the half second holds it on', 9500, {
    100: () => gate.startRead('startup-1'),
    200: () => gate.finishPreload(),
    7000: () => gate.finishRead('startup-1'),
    7300: () => gate.startRead('startup-2'),
    9000: () => gate.finishRead('startup-2'),
  }],
  ['once it was quiet, a later read no longer holds it', 5000, {
    100: () => gate.startRead('startup-1'),
    200: () => gate.finishPreload(),
    2000: () => gate.finishRead('startup-1'),
    3000: () => gate.startRead('startup-2'),
  }],
  ['a page without reads opens it after five seconds', 5000, { 100: () => gate.finishPreload() }],
  ['an open read holds it for thirty seconds at most', 30_000, {
    100: () => gate.startRead('startup-1'),
    200: () => gate.finishPreload(),
  }],
  ['a page that never reports holds it for thirty seconds at most', 30_000, {}],
  ['a main page that cannot load opens it at once', 300, { 300: () => gate.open() }],
] as const) {
  test(behaviour, () => assert.equal(play(steps), expected));
}

test('the progress lists known pages once, in the order of their first report', () => {
  const accepted = ['portfolio', 'dashboard', 'settings', 'portfolio', 7].map(page => gate.reportPage(page));
  assert.deepEqual(accepted, [true, true, false, true, false]);
  assert.deepEqual(gate.getLoadedPages(), ['portfolio', 'dashboard']);
});
