import type { Database } from 'better-sqlite3';

import { info } from '../../../platform/logger.ts';
import { addDays } from '../../../shared/calendar.ts';
import { prepareOnce } from '../normalization/preparedStatements.ts';
import type {
  BalanceValue, DateRange, EarningsSyncState, RawEarningsTransaction, SalesList, StoredSales,
} from '../records.ts';
import { getEarliestRawAssetCreationDate } from './assetsStore.ts';
import { getDatabase } from './connection.ts';
import { createEarningsTransactionKey, getTransactionSaleDate, isStructure, parseJson } from './helpers.ts';
import { getReadStretches } from './salesStretches.ts';
import { inTransaction } from './transaction.ts';

// A record that is saved again is pending for the normaliser when it or its date differs. Meanwhile the sale keeps its
// normalised day unless the record has changed: the date given here is in UTC, where the last hours of a month can lie in
// the next one. SQLite takes every right-hand side from the row as it was.
const SAVE_TRANSACTION = `
  INSERT INTO earnings (agency_id, transaction_key, sale_date, raw_json, first_seen_at, last_seen_at)
  VALUES (@agencyId, @transactionKey, @saleDate, @rawJson, @now, @now)
  ON CONFLICT (agency_id, transaction_key) DO UPDATE SET
    normalization_version = CASE
      WHEN raw_json = excluded.raw_json AND sale_date IS excluded.sale_date THEN normalization_version
    END,
    sale_date = CASE WHEN raw_json = excluded.raw_json THEN sale_date ELSE excluded.sale_date END,
    raw_json = excluded.raw_json,
    last_seen_at = excluded.last_seen_at,
    missing_since = NULL`;

// Lists of adjustments or payments go back for years, and these are few among all sales. Their keys tell them.
const KEYS = { adjustments: 'adjustment-*', payments: 'other-payment:*' };

// A site's table can have another amount than all of its sales together.
const SELECT_STORED = `
  SELECT raw_json ->> 'license' AS license, raw_json ->> 'sourceAssetId' AS file, COUNT(*) AS count,
    SUM(COALESCE(raw_json ->> 'tableEarnings', raw_json ->> 'earnings')) AS earnings, SUM(raw_json ->> 'earnings') AS listed
  FROM earnings WHERE agency_id = @agencyId AND json_valid(raw_json)`;
const GET_STORED = `${SELECT_STORED} AND sale_date >= @startDate AND sale_date < @nextDay GROUP BY 1, 2`;
const HAS_STORED = 'SELECT 1 FROM earnings WHERE agency_id = @agencyId AND sale_date >= @startDate AND sale_date < @nextDay LIMIT 1';
// With the plus, SQLite takes the index of the keys, and not that of the days.
const GET_STORED_OF_LIST = `
  ${SELECT_STORED} AND transaction_key GLOB @keys AND +sale_date >= @startDate AND +sale_date < @nextDay GROUP BY 1, 2`;

const SAVE_BALANCE = `
  INSERT INTO balance_snapshots (agency_id, amount, currency_code, label, raw_json, scraped_at)
  VALUES (@agencyId, @amount, @currencyCode, @label, @rawJson, @now)`;

export async function getEarningsSyncState(agencyId: string): Promise<EarningsSyncState> {
  const db = getDatabase();
  db.prepare(`
    INSERT INTO earnings_sync_state (agency_id, initial_import_complete) VALUES (?, 0)
    ON CONFLICT DO NOTHING`).run(agencyId);
  const state = db.prepare<[string], { initial_import_complete: number; last_earnings_sync: string | null }>(`
    SELECT initial_import_complete, last_earnings_sync FROM earnings_sync_state WHERE agency_id = ?`).get(agencyId)!;
  const latestSaleDate = db.prepare<[string], string | null>('SELECT MAX(sale_date) FROM earnings WHERE agency_id = ?')
    .pluck().get(agencyId)!;
  const initialImportComplete = state.initial_import_complete === 1;
  return {
    initialImportComplete,
    earliestAssetCreationDate: initialImportComplete ? null : await getEarliestRawAssetCreationDate(db, agencyId),
    latestSaleDate,
    lastEarningsSync: state.last_earnings_sync,
    readStretches: initialImportComplete ? [] : getReadStretches(db, agencyId),
  };
}

export function saveEarnings(agencyId: string, transactions: readonly RawEarningsTransaction[]): void {
  if (!Array.isArray(transactions) || transactions.length === 0) return;
  const db = getDatabase();
  const save = db.prepare(SAVE_TRANSACTION);
  const now = new Date().toISOString();
  inTransaction(db, () => {
    for (const transaction of transactions) {
      save.run({
        agencyId,
        transactionKey: createEarningsTransactionKey(transaction),
        saleDate: getTransactionSaleDate(transaction),
        rawJson: JSON.stringify(transaction),
        now,
      });
    }
  });
  info(`[database] Saved ${transactions.length} raw ${agencyId} earnings transactions.`);
}

/** The stored record of the transaction, as it was last read. */
export function findEarning(agencyId: string, transaction: RawEarningsTransaction): RawEarningsTransaction | null {
  const stored = prepareOnce(getDatabase(), 'SELECT raw_json FROM earnings WHERE agency_id = ? AND transaction_key = ?');
  const record = parseJson(stored.pluck().get(agencyId, createEarningsTransactionKey(transaction)));
  return isStructure(record) ? record : null;
}

export function hasStoredSales(db: Database, agencyId: string, { startDate, endDate }: DateRange): boolean {
  return db.prepare<[object], 1>(HAS_STORED).get({ agencyId, startDate, nextDay: addDays(endDate, 1) }) !== undefined;
}

/** What is stored of some days, by licence and file as the reader gave them; with `list`, only of this one. */
export function getStoredSales(
  db: Database, agencyId: string, { startDate, endDate }: DateRange, list?: Exclude<SalesList, 'sales'>,
): StoredSales[] {
  const days = { agencyId, startDate, nextDay: addDays(endDate, 1) };
  if (!list) return db.prepare<[object], StoredSales>(GET_STORED).all(days);
  return db.prepare<[object], StoredSales>(GET_STORED_OF_LIST).all({ ...days, keys: getKeys(agencyId, list) });
}

/** As a pattern. */
export function getKeys(agencyId: string, list: Exclude<SalesList, 'sales'>): string {
  return `source:${agencyId}-${KEYS[list]}`;
}

export function saveBalanceSnapshot(agencyId: string, balance: BalanceValue | null | undefined): void {
  if (balance === null || balance === undefined) return;
  getDatabase().prepare(SAVE_BALANCE).run({
    agencyId,
    ...readBalance(balance),
    rawJson: JSON.stringify(balance),
    now: new Date().toISOString(),
  });
}

export function markInitialEarningsImportComplete(agencyId: string): void {
  getDatabase().prepare('UPDATE earnings_sync_state SET initial_import_complete = 1 WHERE agency_id = ?').run(agencyId);
  info(`[database] ${agencyId} initial earnings import complete.`);
}

/** The agency's next read of sales is a first import again. It goes on behind what the last one has read. */
export function reopenEarningsImport(agencyId: string): void {
  getDatabase().prepare('UPDATE earnings_sync_state SET initial_import_complete = 0 WHERE agency_id = ?').run(agencyId);
}

export function markEarningsSyncComplete(agencyId: string, readUntil = new Date().toISOString()): void {
  getDatabase()
    .prepare('UPDATE earnings_sync_state SET last_earnings_sync = ? WHERE agency_id = ?')
    .run(readUntil, agencyId);
}

function readBalance(balance: BalanceValue) {
  if (typeof balance === 'object') {
    return {
      amount: balance.amount ?? null,
      currencyCode: balance.currencyCode ?? balance.currency_code ?? null,
      label: balance.label ?? null,
    };
  }
  const amount = typeof balance === 'number' && Number.isFinite(balance) ? balance : null;
  return { amount, currencyCode: null, label: String(balance) };
}
