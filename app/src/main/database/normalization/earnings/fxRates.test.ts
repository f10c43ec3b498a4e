import assert from 'node:assert/strict';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { test, type TestContext } from 'node:test';
import BetterSqlite from 'better-sqlite3';
import { createTestClock } from '../../../common/testClock.ts';
import { applySchema } from '../../assetDb/connection.ts';
import { FxRateRefusedError, fetchFrankfurterRateToUsd } from './frankfurterFxProvider.ts';
import { getExactFxRate, getNearestPreviousFxRate, upsertFxRate } from './fxRateRepository.ts';
import { limitFxRequests, resolveFxRateToUsd } from './fxRateService.ts';

const EURO_DAY = { currencyCode: 'EUR', date: '2025-03-09' };

function openDatabase() {
  const db = new BetterSqlite(':memory:');
  applySchema(db);
  return db;
}

/** A stand-in for the rate service; an answer of null never comes. */
async function startService(t: TestContext, status: number, answer: string | null) {
  const requests: string[] = [];
  const server = createServer((request, response) => {
    requests.push(`${request.headers.accept} ${request.url}`);
    if (answer !== null) response.writeHead(status).end(answer);
  });
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve));
  t.after(() => {
    server.closeAllConnections();
    server.close();
  });
  return { requests, serviceAddress: `http://127.0.0.1:${(server.address() as AddressInfo).port}` };
}

test('the service is asked for the day, and names the day of its rate', async t => {
  const { requests, serviceAddress } = await startService(t, 200, '{"date":"2025-03-07","rate":"1.0825"}');
  const answer = await fetchFrankfurterRateToUsd({ ...EURO_DAY, currencyCode: ' EUR ' }, { serviceAddress });
  assert.deepEqual(answer, { rateDate: '2025-03-07', rateToUsd: 1.0825, source: 'frankfurter' });
  assert.deepEqual(requests, ['application/json /v2/rate/eur/usd?date=2025-03-09']);
});

test('dollars need no request, but the arguments are checked first', async () => {
  const nowhere = { serviceAddress: 'http://127.0.0.1:1' };
  const dollars = await fetchFrankfurterRateToUsd({ currencyCode: ' Usd ', date: '2025-03-09' }, nowhere);
  assert.deepEqual(dollars, { rateDate: '2025-03-09', rateToUsd: 1, source: 'identity-usd' });
  await assert.rejects(fetchFrankfurterRateToUsd({ currencyCode: 'USD', date: '' }), /requires sale date\.$/);
  await assert.rejects(fetchFrankfurterRateToUsd({ currencyCode: '', date: '' }), /requires currencyCode\.$/);
});

for (const [status, body, message, kind] of [
  [404, '{"message":"not found"}', 'FX request failed (404): not found', FxRateRefusedError],
  [404, '<html>', 'FX request failed (404)', Error],
  [502, '{"message":"down"}', 'FX request failed (502): down', Error],
  [200, '{}', 'FX provider returned invalid EUR/USD rate.', FxRateRefusedError],
  [200, '{"rate":0}', 'FX provider returned invalid EUR/USD rate.', FxRateRefusedError],
  [200, 'null', 'FX provider returned invalid EUR/USD rate.', FxRateRefusedError],
] as const) {
  test(`an answer ${status} ${body} is no rate`, async t => {
    const { serviceAddress } = await startService(t, status, body);
    await assert.rejects(fetchFrankfurterRateToUsd(EURO_DAY, { serviceAddress }), { message, constructor: kind });
  });
}

test('a service that never answers ends the request', async t => {
  const { serviceAddress } = await startService(t, 200, null);
  const request = fetchFrankfurterRateToUsd(EURO_DAY, { serviceAddress, timeoutMs: 50 });
  await assert.rejects(request, { name: 'TimeoutError' });
});

test('a busy service is asked again after a pause, and a slow one for half an hour', async t => {
  const busy = await startService(t, 429, '{}');
  const ready = await startService(t, 200, '{"rate":1.1}');
  const clock = createTestClock();
  const ask = limitFxRequests(
    request => fetchFrankfurterRateToUsd(request, clock.pauses.length < 2 ? busy : ready),
    clock,
  );
  assert.equal((await ask(EURO_DAY)).rateToUsd, 1.1);
  assert.deepEqual(clock.pauses, [30_000, 30_000]);
  await clock.sleep(30 * 60_000);
  await assert.rejects(ask({ ...EURO_DAY, date: '2025-03-10' }), /does not answer in time/);
});

test('an earlier rate counts for a week', () => {
  const db = openDatabase();
  upsertFxRate(db, { rateDate: '2025-02-27', currencyCode: 'EUR', rateToUsd: 1.04, source: 'frankfurter' });
  assert.equal(getNearestPreviousFxRate(db, '2025-03-06', 'EUR')?.rate_to_usd, 1.04);
  assert.equal(getNearestPreviousFxRate(db, '2025-03-07', 'EUR'), null);
  assert.equal(getNearestPreviousFxRate(db, '2025-02-28', 'EUR', 0), null);
  assert.equal(getNearestPreviousFxRate(db, '2025-02-26', 'EUR'), null);
  assert.equal(getNearestPreviousFxRate(db, '2025-03-99', 'EUR'), null);

  upsertFxRate(db, { rateDate: '2025-02-27', currencyCode: 'EUR', rateToUsd: 1.05 }, new Date(0));
  assert.deepEqual(db.prepare('SELECT * FROM fx_rates').raw().all(), [
    ['2025-02-27', 'EUR', 1.05, null, '1970-01-01T00:00:00.000Z'],
  ]);
});

test('a rate is sought in the cache, at the provider, and among the earlier ones', async () => {
  const db = openDatabase();
  const failing = { provider: () => Promise.reject(new Error('offline')) };
  const friday = { provider: () => Promise.resolve({ rateDate: '2025-03-07', rateToUsd: 1.08, source: 'test' }) };

  await assert.rejects(resolveFxRateToUsd(db, EURO_DAY, failing), /^Error: No EUR\/USD rate for 2025-03-09: offline$/);
  assert.equal(await resolveFxRateToUsd(db, EURO_DAY, friday), 1.08);
  assert.equal(getExactFxRate(db, '2025-03-09', 'EUR')?.source, 'test');
  assert.equal(await resolveFxRateToUsd(db, EURO_DAY, failing), 1.08);
  assert.equal(await resolveFxRateToUsd(db, { currencyCode: 'EUR', date: '2025-03-10' }, failing), 1.08);
  assert.equal(getExactFxRate(db, '2025-03-10', 'EUR'), null);
  await assert.rejects(resolveFxRateToUsd(db, { currencyCode: 'EUR', date: null }, friday), /without a sale date/);
});

test("until today's rate comes out, an earlier one stands in, for which a run asks once", async () => {
  const db = openDatabase();
  let day = { rateDate: '2025-03-07', rateToUsd: 1.08, source: 'test' };
  let requests = 0;
  const ask = (now: string) => {
    const provider = limitFxRequests(async () => {
      requests += 1;
      return day;
    });
    const resolve = () => resolveFxRateToUsd(db, { ...EURO_DAY, date: '2025-03-10' }, { provider, now: () => Date.parse(now) });
    return Promise.all([resolve(), resolve()]);
  };
  assert.deepEqual(await ask('2025-03-10T09:00Z'), [1.08, 1.08]);
  assert.equal(requests, 1);
  day = { rateDate: '2025-03-10', rateToUsd: 1.09, source: 'test' };
  assert.deepEqual(await ask('2025-03-10T18:00Z'), [1.09, 1.09]);
  assert.equal(getExactFxRate(db, '2025-03-07', 'EUR')?.rate_to_usd, 1.08);
});
