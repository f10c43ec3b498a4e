/*
 * Tests the page load timer on a clock that moves only when a test moves it. Each test gets a new
 * timer, whose paint callbacks and start-up reports are collected in arrays. The request counter
 * in appState runs on between tests, which rely on the order of ids alone.
 */
import assert from 'node:assert/strict';
import { beforeEach, test } from 'node:test';
import { type PageLoadTimer, createPageLoadTimer } from './pageLoadTimer.ts';

let time: number;
let painted: (() => void)[];
let reported: string[];
let timer: PageLoadTimer;

beforeEach(() => {
  time = 1000;
  painted = [];
  reported = [];
  const clock = {
    startedAt: 900, now: () => time, wallClock: () => time, afterPaint: (callback: () => void) => void painted.push(callback),
  };
  timer = createPageLoadTimer(clock, page => reported.push(page));
});

function load(page: string): void {
  const token = timer.startDataLoad(page);
  timer.dataReceived(token);
  timer.dataRendered(token);
}

test('page data is due until drawn, after five minutes, and after an invalidation', () => {
  assert.ok(timer.shouldRefresh('sales:assets'));
  load('sales:assets');
  load('sales:analytics');
  load('sales-stats');
  time += 300_000;
  // At exactly 300,000 ms the data still counts as fresh; only a greater age makes it due.
  assert.ok(!timer.shouldRefresh('sales:assets'));
  time += 1;
  assert.ok(timer.shouldRefresh('sales:assets'));
  assert.ok(!timer.shouldRefresh('sales:assets', 400_000));

  load('sales:assets');
  load('sales-stats');
  // Concerns the key sales and keys that begin with sales and a colon, so sales-stats stays fresh.
  timer.invalidateData('sales');
  assert.deepEqual(['sales:assets', 'sales:analytics', 'sales-stats'].map(key => timer.shouldRefresh(key)), [true, true, false]);
  timer.invalidateData();
  assert.ok(timer.shouldRefresh('sales-stats'));
});

test('a read that began before an invalidation stays old, however late it is drawn', () => {
  const [sales, goals] = [timer.startDataLoad('sales:assets'), timer.startDataLoad('goals')];
  timer.invalidateData('sales');
  // This read's id is not above the last id noted by the invalidation, so it is stored as stale.
  // The load further down gets a higher id.
  timer.dataRendered(sales);
  timer.dataRendered(goals);
  assert.ok(timer.shouldRefresh('sales:assets'));
  assert.ok(!timer.shouldRefresh('goals'));
  load('sales:assets');
  assert.ok(!timer.shouldRefresh('sales:assets'));
});

test('a load is timed from the request to the first paint', () => {
  const token = timer.startDataLoad('goals');
  time += 40;
  timer.dataReceived(token);
  time += 5;
  const rendered = timer.dataRendered(token);
  time += 15;
  // Paint comes at 1060, so the stored timing grows to 20 ms of rendering and 60 in total, while
  // the copy returned at 1045 keeps 5 and 45.
  painted.forEach(callback => callback());
  const common = { page: 'goals', requestedAfterMs: 100, requestMs: 40, loadedAt: 1045, stale: false };
  assert.deepEqual(rendered, { ...common, renderMs: 5, totalMs: 45 });
  assert.deepEqual(timer.getDataTimings(), [{ ...common, renderMs: 20, totalMs: 60, paintedAfterMs: 160 }]);
});

test('only pages of the start-up are reported, and failed or missing reads leave no trace', () => {
  ['dashboard', 'sales:assets', 'goals', 'agencies', 'settings'].forEach(load);
  assert.deepEqual(reported, ['dashboard', 'sales:assets', 'goals']);
  // A failed read stores no timing, so its page stays due.
  timer.dataFailed(timer.startDataLoad('keywords'), new Error('no answer'));
  timer.dataReceived(null);
  assert.equal(timer.dataRendered(undefined), undefined);
  assert.ok(timer.shouldRefresh('keywords'));
});
