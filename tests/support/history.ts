/*
 * Writes a contributor's whole history through the application's own store functions, and checks
 * the stored rows against where they came from. Saving goes agency by agency, from generated
 * records to raw rows, and normalizes all of them together at the end. One group of checks
 * compares totals with the contributor's accounts, the other compares single rows with the
 * records. Both read the process's one database, so it has to be open on the right folder before
 * anything here is called.
 */
import assert from 'node:assert/strict';

import { notePortfolioCheck } from '../../app/src/main/agencyManager/scanSchedule.ts';
import {
  getAssetSyncState, getDatabase, getEarningsSyncState, markAssetSyncComplete, markEarningsSyncComplete,
  markInitialEarningsImportComplete, markInitialImportComplete, saveAccountSummarySnapshot, saveAssets,
  saveBalanceSnapshot, saveEarnings, savePortfolioSnapshot,
} from '../../app/src/main/database/assetDatabase.ts';
import { createEarningsTransactionKey } from '../../app/src/main/database/assetDb/helpers.ts';
import { saveBatchFingerprints } from '../../app/src/main/database/assetDb/submissionBatches.ts';
import { saveSubmissions } from '../../app/src/main/database/assetDb/submissionsStore.ts';
import { normalizePendingAssets } from '../../app/src/main/database/normalization/assets/index.ts';
import { normalizePendingEarnings } from '../../app/src/main/database/normalization/earnings/index.ts';
import { getLatestBalancesByAgency } from '../../app/src/main/figures/dashboard/balances.ts';
import { AGENCY_ORDER, type AgencyId } from '../../app/src/shared/agencies.ts';
import { type Contributor, getStage } from '../sites/contributor.ts';
import { getEuroRate } from '../sites/rates.ts';
import { type AgencyRecords, createRecords } from '../sites/records.ts';
import type { SiteFacts } from '../sites/records/values.ts';

type GetOrigin = (agencyId: AgencyId, host: string) => string;

const getExampleOrigin: GetOrigin = (agencyId, host) => `https://${host.toLowerCase()}.${agencyId}.example`;

/** Fills the application's own database as if every agency had just been read. Doing it again adds no row. */
export async function saveHistory(contributor: Contributor, getOrigin = getExampleOrigin): Promise<void> {
  // `console.log` is replaced for the whole process, so other code that logs during the save is
  // silent too.
  const { log } = console;
  // The store tells of every batch.
  console.log = () => {};
  try {
    // Without the `await`, `finally` would bring the log back while the saving still went on.
    await saveAll(contributor, getOrigin);
  } finally {
    console.log = log;
  }
}

/** Compares what is stored of the agency with its own books: what is for sale, and every cent. */
export function assertBooked(agencyId: AgencyId, { getAccount, now }: Contributor): void {
  // Gives the first column of the first row; each statement has one placeholder, for the agency.
  const read = (sql: string): unknown => getDatabase().prepare(sql).pluck().get(agencyId);
  const { items, sales, payments, payouts, balance } = getAccount(agencyId);
  // Getty's statement of a month comes out in the middle of the next one.
  const [thisMonth] = new Date(now).toISOString().split(/-\d\dT/);
  // For a `now` of 2026-02-20 `thisMonth` is "2026-02", so Getty's sales and payments of February
  // are not expected yet, while those of January are.
  const booked = [...sales, ...payments]
    .filter(({ time }) => agencyId !== 'getty' || !new Date(time).toISOString().startsWith(thisMonth!));
  // Each amount is rounded to cents before it is added, so that fractions such as those of 0.1 +
  // 0.2 cannot pile up.
  const cents = booked.reduce((sum, { amount }) => sum + Math.round(amount * 100), 0);

  // Rows whose id begins with two underscores are not items for sale. An underscore is a wildcard
  // in LIKE, hence the escapes.
  const countItems = "SELECT COUNT(*) FROM assets WHERE agency_id = ? AND source_id NOT LIKE '\\_\\_%' ESCAPE '\\'";
  assert.equal(read(countItems), items.filter(item => getStage(item, now) === 'online').length, agencyId);
  const rows = booked.length + (agencyId === 'pond5' ? payouts.length : 0);
  assert.equal(read('SELECT COUNT(*) FROM earnings WHERE agency_id = ?'), rows, agencyId);
  // Payouts of pond5 count as rows above but are not in `cents`, so their rows must add nothing to
  // this sum. An agency without any row would give null here, not 0.
  assert.equal(read('SELECT ROUND(SUM(earnings_amount_original) * 100) FROM earnings WHERE agency_id = ?'), cents, agencyId);
  const isBalanceTold = agencyId !== 'getty' && agencyId !== 'pond5';
  if (isBalanceTold) assert.equal(getLatestBalancesByAgency({ db: getDatabase() }).get(agencyId)!.amount, balance, agencyId);
  for (const table of ['assets', 'earnings']) {
    // No row may be left that normalization has not marked with its version.
    assert.equal(read(`SELECT COUNT(*) FROM ${table} WHERE agency_id = ? AND normalization_version IS NULL`), 0, agencyId);
  }
}

/** Compares what a refresh has stored from the site with the agency's records: a later save of either adds no row. */
export function assertStoredAsRecorded(agencyId: AgencyId, site: SiteFacts): void {
  const { assets, accountAssets = [], submissions } = createRecords(agencyId, site);
  assertStored(
    agencyId,
    'SELECT source_id, raw_json FROM assets WHERE agency_id = ?',
    [...assets, ...accountAssets].map(asset => [String(asset.sourceId ?? asset.id), asset]),
  );
  assertSalesAsRecorded(agencyId, site);
  // The two columns are packed into JSON text, because `assertStored` parses the second column of
  // whatever it selects.
  assertStored(
    agencyId,
    'SELECT source_id, json_array(status, file_name) FROM agency_submissions WHERE agency_id = ?',
    submissions.map(({ sourceId, status, fileName }) => [sourceId, [status, fileName]]),
  );
}

/**
 * Stored sales are found by the key that the store's own helper derives from a transaction, not by
 * their position.
 */
export function assertSalesAsRecorded(agencyId: AgencyId, site: SiteFacts): void {
  assertStored(
    agencyId,
    'SELECT transaction_key, raw_json FROM earnings WHERE agency_id = ?',
    createRecords(agencyId, site).transactions
      .map(transaction => [createEarningsTransactionKey(transaction), transaction]),
  );
}

function assertStored(agencyId: AgencyId, sql: string, expected: [id: string, record: unknown][]): void {
  const rows = getDatabase().prepare<[string], [string, string]>(sql).raw().all(agencyId);
  const stored = rows.map(([id, rawJson]) => [id, JSON.parse(rawJson)]);
  // Objects keyed by id make the order of rows irrelevant, but two expected records with one id
  // would count as one. The round trip through JSON drops undefined fields, as storing the record
  // as text does.
  assert.deepEqual(Object.fromEntries(stored), JSON.parse(JSON.stringify(Object.fromEntries(expected))));
}

async function saveAll(contributor: Contributor, getOrigin: GetOrigin): Promise<void> {
  const db = getDatabase();
  // After a power cut it can be written again.
  db.pragma('synchronous = OFF');
  for (const agencyId of AGENCY_ORDER) {
    const site = { contributor, getOrigin: (host: string) => getOrigin(agencyId, host), isGenerous: true };
    await saveRecords(agencyId, createRecords(agencyId, site));
  }
  // Runs once, after the raw rows of all agencies are there; `assertBooked` fails for rows that
  // are left out.
  await normalizePendingAssets(db);
  // The rate comes from the same table of rates as the test sites use and is dated with the very
  // day asked for, so the result does not depend on a rate service.
  await normalizePendingEarnings(db, {
    fxProvider: async ({ date }) => ({ rateDate: date, rateToUsd: getEuroRate(date), source: 'frankfurter' }),
  });
}

/** In the order of a refresh. */
async function saveRecords(agencyId: AgencyId, records: AgencyRecords): Promise<void> {
  saveAccountSummarySnapshot(agencyId, records.accountSummary);
  savePortfolioSnapshot(agencyId, records.portfolio);

  // Asking makes the row that the marks below change.
  getAssetSyncState(agencyId);
  saveSubmissions(getDatabase(), agencyId, records.submissions);
  saveBatchFingerprints(getDatabase(), agencyId, records.batches ?? []);
  // Files and the account's own entries go into the same table in one call.
  saveAssets(agencyId, [...records.assets, ...(records.accountAssets ?? [])]);
  // The marks follow the rows, so a save that throws leaves this agency's import unmarked.
  markInitialImportComplete(agencyId);
  markAssetSyncComplete(agencyId);
  notePortfolioCheck(getDatabase(), agencyId, records.portfolio.total ?? null);

  // The earnings repeat the order of the assets: first the state, then the rows, and the marks
  // last.
  await getEarningsSyncState(agencyId);
  saveEarnings(agencyId, records.transactions);
  saveBalanceSnapshot(agencyId, records.balance);
  markInitialEarningsImportComplete(agencyId);
  markEarningsSyncComplete(agencyId);
}
