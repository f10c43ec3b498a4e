import assert from 'node:assert/strict';
import { test } from 'node:test';

import { createTestClock } from '../../common/testClock.ts';
import { createDrawnLook, createSettledLook, DRAWN_TIMEOUT_MS, pollPage } from './pageLoading.ts';
import { createTestPage, toAnswers } from './testPage.ts';

test('polling ends with the first find or with the time, and looks once more after a long sleep', async () => {
  let time = 0;
  const clock = { now: () => time, sleep: async (ms: number) => { time += ms; } };
  assert.equal(await pollPage(async () => (time >= 500 ? 'found' : null), { timeoutMs: 1000, clock }), 'found');
  assert.equal(time, 500);
  assert.equal(await pollPage(async () => false, { timeoutMs: 1000, clock }), null);
  assert.equal(time, 1500);
  const busyClock = { now: () => time, sleep: async () => { time += 60_000; } };
  const findLate = async () => (time > 60_000 ? 'found' : null);
  assert.equal(await pollPage(findLate, { timeoutMs: 1000, clock: busyClock }), 'found');
  const putBackClock = { now: () => time, sleep: async () => { time -= 3_600_000; } };
  assert.equal(await pollPage(async () => null, { timeoutMs: 1000, clock: putBackClock }), null);
});

test('a page has not settled while the computer slept', async () => {
  let time = 0;
  const pauses = [1000, 8 * 3_600_000, 1000, 1000];
  const clock = { now: () => time, sleep: async () => { time += pauses.shift()!; } };
  const look = createSettledLook(async () => 'no sales yet', () => 2000, clock);
  assert.equal(await pollPage(look, { timeoutMs: 6000, clock }), 'no sales yet');
  assert.deepEqual(pauses, []);
});

for (const [answeredAfterMs, shown] of [[4000, 'sales'], [12_000, 'sales'], [Infinity, 'zeros']] as const) {
  test(`a page that waits ${answeredAfterMs} ms for its answers is read with ${shown}`, async () => {
    const clock = createTestClock();
    const answeredAt = clock.now() + answeredAfterMs;
    const isAnswered = () => clock.now() >= answeredAt;
    const page = createTestPage(() => ({}), {});
    page.getAnswers = async () => toAnswers([200, isAnswered() ? 200 : null]);
    // It takes its time to draw them.
    const find = async () => (clock.now() >= answeredAt + 2000 ? 'sales' : 'zeros');
    const look = createDrawnLook(page, find, clock, { getSettledMs: view => (view === 'zeros' ? 10_000 : 0) });
    assert.equal(await pollPage(look, { timeoutMs: 30_000, clock }), shown);
  });
}

test('a page that begins to ask late is read with all that it gets', async () => {
  const clock = createTestClock(0);
  const page = createTestPage(() => ({}), {});
  page.getAnswers = async () => {
    const [answer] = toAnswers([clock.now() < 4000 ? null : 200]);
    // A long answer over a slow connection.
    return clock.now() < 1400 ? [] : [{ ...answer!, size: Math.min(clock.now(), 7000) }];
  };
  const look = createDrawnLook(page, async () => (clock.now() < 7500 ? 'yesterday' : 'today'), clock);
  assert.equal(await pollPage(look, { timeoutMs: 30_000, clock }), 'today');
});

test('a page that is loaded anew, as there was another in its place, is waited for again', async () => {
  const clock = createTestClock(0);
  const page = createTestPage(() => ({}), {});
  page.getAnswers = async () => toAnswers(clock.now() < 20_000 ? [] : [clock.now() < 24_000 ? null : 200]);
  const look = createDrawnLook(page, async () => (clock.now() < 20_000 ? null : clock.now() < 24_500 ? 'yesterday' : 'today'), clock);
  assert.equal(await pollPage(look, { timeoutMs: 40_000, clock }), 'today');
});

test('a page that never stops waiting is read, also one that is slow, or that changes now and then', async () => {
  for (const show of [(ms: number) => ms >= 27_000 && 'sales', (ms: number) => `${Math.floor(ms / 15_000)} sales`]) {
    const clock = createTestClock(0);
    const page = createTestPage(() => ({}), {});
    page.getAnswers = async () => toAnswers([200, null]);
    assert.match(String(await pollPage(createDrawnLook(page, async () => show(clock.now()), clock), { timeoutMs: DRAWN_TIMEOUT_MS, clock })), /sales/);
  }
});

for (const [everyMs, answerMs] of [[3000, 600], [11_000, 9000]] as const) {
  test(`a page that asks for news every ${everyMs} ms, and waits for them for ${answerMs} ms, has settled all the same`, async () => {
    const clock = createTestClock(0);
    const page = createTestPage(() => ({}), {});
    page.getAnswers = async () => toAnswers([200, clock.now() % everyMs < answerMs ? null : 200]);
    assert.equal(await pollPage(createDrawnLook(page, async () => 'no sales', clock, { getSettledMs: () => 10_000 }), { timeoutMs: 30_000, clock }), 'no sales');
  });
}

test('a page that tells the time every second has settled all the same', async () => {
  const clock = createTestClock(0);
  const page = createTestPage(() => ({}), {});
  page.getAnswers = async () => Array.from({ length: Math.floor(clock.now() / 1000) + 1 }, (_, second) => (
    { asked: `/alive {"time":${Date.parse('2026-03-05') + second * 1000}}`, canAsk: false, status: 204, size: 0 }));
  await pollPage(createDrawnLook(page, async () => 'sales', clock), { timeoutMs: DRAWN_TIMEOUT_MS, clock });
  assert.ok(clock.now() < 5000, `${clock.now()} ms`);
});

test('a page waits for other sites, too, but not for each report of its visitor', async () => {
  const read = async (getAnswers: (ms: number) => [status: number | null, size: number][]) => {
    const clock = createTestClock(0);
    const page = createTestPage(() => ({}), {});
    page.getAnswers = async () => getAnswers(clock.now())
      .map(([status, size]) => ({ asked: 'https://other.test/all ', canAsk: true, isElsewhere: true, status, size }));
    const look = createDrawnLook(page, async () => (clock.now() < 12_500 ? 'yesterday' : 'today'), clock);
    const shown = await pollPage(look, { timeoutMs: 50_000, clock });
    return { shown, isSoon: clock.now() < 7000 };
  };
  const everySecond = (ms: number): [number | null, number][] => (
    Array.from({ length: Math.floor(ms / 1000) + 1 }, (_, second) => [ms - second * 1000 < 700 ? null : 200, 2]));
  assert.deepEqual(await read(everySecond), { shown: 'yesterday', isSoon: true }, 'it is told each second');
  for (const sizes of [[2], [500], [2, 2, 2, 500]]) {
    const known = sizes.map((size): [number, number] => [200, size]);
    assert.deepEqual(await read(ms => [...known, [ms < 12_000 ? null : 200, 500]]), { shown: 'today', isSoon: false }, `${sizes} bytes came before`);
  }
});
