import assert from 'node:assert/strict';
import { test } from 'node:test';
import BetterSqlite, { type Database } from 'better-sqlite3';
import { applySchema } from '../../assetDb/connection.ts';
import { normalizePendingAssets } from '../assets/index.ts';
import { getAssetForEarnings } from './earningsNormalizationRepository.ts';
import { FxRateRefusedError, type FxProvider } from './frankfurterFxProvider.ts';
import { migrateEarningsNormalization, normalizePendingEarnings } from './index.ts';

function openDatabase() {
  const db = new BetterSqlite(':memory:');
  applySchema(db);
  return db;
}

function addSale(db: Database, agencyId: string, key: string, raw: object | string, version: number | null = null) {
  db.prepare(`
    INSERT INTO earnings (agency_id, transaction_key, raw_json, first_seen_at, last_seen_at, normalization_version)
    VALUES (?, ?, ?, '', '', ?)`).run(agencyId, key, typeof raw === 'string' ? raw : JSON.stringify(raw), version);
}

function addEuroSales(db: Database, days: readonly string[]) {
  for (const day of days) addSale(db, 'adobe', day, { saleDate: day, commissionAmount: 2, currencyCode: 'EUR' });
}

function readSales(db: Database, columns: string) {
  return db.prepare(`SELECT ${columns} FROM earnings ORDER BY id`).raw().all();
}

function createLog() {
  const lines: string[] = [];
  return { lines, log: (text: string) => void lines.push(text), error: (text: string) => void lines.push(`! ${text}`) };
}

const noRates: FxProvider = () => Promise.reject(new Error('offline'));

test('the schema step adds what is missing, and only once', () => {
  const db = new BetterSqlite(':memory:');
  db.exec('CREATE TABLE earnings (id INTEGER PRIMARY KEY, agency_id TEXT, asset_id TEXT)');
  const { version, addedColumns } = migrateEarningsNormalization(db);
  assert.equal(version, 2);
  assert.equal(addedColumns.length, 19);
  assert.deepEqual(addedColumns.slice(0, 3), ['source_transaction_id', 'sale_date', 'sale_timestamp']);
  assert.deepEqual(migrateEarningsNormalization(db).addedColumns, []);
});

test('pending sales are linked to their items and valued in dollars; a bad one holds up no other', async () => {
  const db = openDatabase();
  db.exec(`
    INSERT INTO assets (agency_id, source_id, asset_id, original_filename, asset_type,
      raw_json, first_seen_at, last_seen_at)
    VALUES ('getty', '5', '5', 'beach.mov', 'video', '{}', '', '')`);
  addSale(db, 'getty', 'k1', { transactionId: 777, sourceAssetId: 5, earnings: 3, currencyCode: 'USD' });
  addSale(db, 'getty', 'k2', '{');
  addSale(db, 'getty', 'k3', { earnings: 3, currencyCode: 'USD', license: { name: 'RF' } });
  addSale(db, 'getty', 'k4', { sourceAssetId: 'gone', earnings: 0 }, 1);
  addSale(db, 'getty', 'k5', {}, 3);
  addSale(db, 'adobe', 'k6', {});
  const logger = createLog();

  const result = await normalizePendingEarnings(db, { agencyId: 'getty', logger });

  assert.deepEqual(result.failures.map(({ id, transaction_key }) => [id, transaction_key]), [[2, 'k2'], [3, 'k3']]);
  assert.match(result.failures[0]!.message, /^Could not parse earnings raw_json: /);
  const { failures, ...counts } = result;
  assert.deepEqual(counts, { requestedAgency: 'getty', version: 2, found: 4, normalized: 2, failed: 2 });
  assert.match(logger.lines[0]!, /^! \[database\] Earnings normalization failed for getty:k2: Could not parse /);
  assert.equal(logger.lines.at(-1), '[database] Earnings normalization complete for getty: 2 normalized, 2 failed.');
  const columns = 'normalization_version, source_transaction_id, asset_id, original_filename, asset_type, earnings_usd';
  assert.deepEqual(readSales(db, columns), [
    [2, '777', '5', 'beach.mov', 'video', 3],
    [null, null, null, null, null, null],
    [null, null, null, null, null, null],
    [2, 'k4', 'gone', null, null, 0],
    [3, null, null, null, null, null],
    [null, null, null, null, null, null],
  ]);
  assert.equal(getAssetForEarnings(db, 'adobe', 5), null);
});

test('a sale that was read before its item belongs to it as soon as it is there', async () => {
  const db = openDatabase();
  const logger = createLog();
  addSale(db, 'getty', 'k1', { sourceAssetId: 5, earnings: 3 });
  await normalizePendingEarnings(db, { logger });
  assert.deepEqual(readSales(db, 'asset_row_id'), [[null]]);
  db.exec(`
    INSERT INTO assets (agency_id, source_id, raw_json, first_seen_at, last_seen_at)
    VALUES ('adobe', '5', '{}', '', ''), ('getty', '5', '{}', '', '')`);
  await normalizePendingAssets(db, { logger });
  assert.deepEqual(readSales(db, 'asset_row_id'), [[2]]);
});

test('an amount in another currency becomes whole cents', async () => {
  const db = openDatabase();
  addEuroSales(db, ['2025-03-01']);
  addSale(db, 'shutterstock', 'third', { earnings: 0.1 / 3, currencyCode: 'USD' });
  const fxProvider: FxProvider = async ({ date }) => ({ rateDate: date, rateToUsd: 1.0837, source: 'test' });
  await normalizePendingEarnings(db, { fxProvider, logger: createLog() });
  assert.deepEqual(readSales(db, 'earnings_usd'), [[2.17], [0.1 / 3]]);
});

test('what several downloads brought together is divided into whole cents', async () => {
  const db = openDatabase();
  for (const occurrenceIndex of [1, 2, 3]) {
    const together = { aggregateEarnings: 0.35, aggregateDownloads: 3, occurrenceIndex };
    addSale(db, 'shutterstock', `k${occurrenceIndex}`, { earnings: 0.35 / 3, currencyCode: 'USD', ...together });
  }
  await normalizePendingEarnings(db, { logger: createLog() });
  assert.deepEqual(readSales(db, 'earnings_usd'), [[0.12], [0.11], [0.12]]);
});

test('without pending sales nothing happens', async () => {
  const db = openDatabase();
  const logger = createLog();
  assert.equal((await normalizePendingEarnings(db, { logger })).found, 0);
  await normalizePendingEarnings(db, { agencyId: 'adobe', logger });
  assert.deepEqual(logger.lines, [
    '[database] Earnings normalization: no pending transactions.',
    '[database] Earnings normalization: no pending transactions for adobe.',
  ]);
});

test('one request serves all sales of a day, and a sale without a rate waits for the next refresh', async () => {
  const db = openDatabase();
  addEuroSales(db, ['2025-03-01']);
  addSale(db, 'adobe', 'second', { saleDate: '2025-03-01', commissionAmount: 4, currencyCode: 'EUR' });
  const logger = createLog();
  const { failures } = await normalizePendingEarnings(db, { fxProvider: noRates, logger });
  assert.deepEqual(failures.map(({ isRateMissing }) => isRateMissing), [true, true]);
  assert.deepEqual(readSales(db, 'earnings_usd, normalization_version'), [[null, null], [null, null]]);

  const asked: string[] = [];
  const fxProvider: FxProvider = async ({ date }) => {
    assert.equal(db.inTransaction, false);
    asked.push(date);
    return { rateDate: date, rateToUsd: 1.5, source: 'test' };
  };
  assert.equal((await normalizePendingEarnings(db, { fxProvider, logger })).normalized, 2);
  assert.deepEqual(readSales(db, 'earnings_usd, fx_rate_to_usd'), [[3, 1.5], [6, 1.5]]);
  assert.deepEqual(asked, ['2025-03-01']);
});

test('a silent rate service is given up after three requests; an earlier rate of these days does all the same', async () => {
  const db = openDatabase();
  addEuroSales(db, ['2025-03-01', '2025-03-02', '2025-03-03', '2025-03-05', '2025-03-04']);
  db.exec(`INSERT INTO fx_rates VALUES ('2025-03-04', 'EUR', 1.1, NULL, '')`);
  let requests = 0;
  const fxProvider: FxProvider = request => {
    requests += 1;
    return noRates(request);
  };
  await normalizePendingEarnings(db, { fxProvider, logger: createLog() });
  assert.equal(requests, 3);
  assert.deepEqual(readSales(db, 'fx_rate_to_usd').flat(), [null, null, null, 1.1, 1.1]);
});

test('a service that has no rate for some days is asked for the others', async () => {
  const db = openDatabase();
  const days = ['2025-03-01', '2025-03-02', '2025-03-03', '2025-03-04', '2025-03-05'];
  addEuroSales(db, days);
  const fxProvider: FxProvider = async ({ date }) => {
    if (date !== '2025-03-05') throw new FxRateRefusedError('no rate');
    return { rateDate: date, rateToUsd: 1.1, source: 'test' };
  };
  const { normalized, failures } = await normalizePendingEarnings(db, { fxProvider, logger: createLog() });
  assert.equal(normalized, 1);
  // Nobody is told for ever that these wait for a rate.
  assert.ok(failures.every(({ isRateMissing }) => !isRateMissing));
});

test('a full disk ends the run and leaves the whole slice pending', async () => {
  const db = openDatabase();
  addEuroSales(db, ['2025-03-01', '2025-03-02']);
  db.exec(`
    CREATE TRIGGER full_disk BEFORE UPDATE ON earnings WHEN old.id = 2
    BEGIN SELECT RAISE(ROLLBACK, 'disk full'); END`);
  const fxProvider: FxProvider = async ({ date }) => ({ rateDate: date, rateToUsd: 1, source: 'test' });
  await assert.rejects(normalizePendingEarnings(db, { fxProvider, logger: createLog() }), /disk full/);
  assert.deepEqual(readSales(db, 'normalization_version'), [[null], [null]]);
});

test('other work gets its turn during a long run', async () => {
  const db = openDatabase();
  for (let sale = 0; sale < 3000; sale += 1) addSale(db, 'getty', `k${sale}`, { earnings: 1, currencyCode: 'USD' });
  let turns = 0;
  const timer = setInterval(() => (turns += 1), 1);
  const result = await normalizePendingEarnings(db, { logger: createLog() });
  clearInterval(timer);
  assert.equal(result.normalized, 3000);
  assert.ok(turns >= 3, `${turns} turns`);
});
