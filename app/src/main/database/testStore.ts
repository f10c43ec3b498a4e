import assert from 'node:assert/strict';
import { getDatabase, saveAssets, saveEarnings } from './assetDatabase.ts';
import { deleteDisownedRecords, disownRecords } from './assetDb/agencyRecords.ts';
import { normalizePendingAssets } from './normalization/assets/index.ts';
import { normalizePendingEarnings } from './normalization/earnings/index.ts';
import type { RawAssetRecord, RawEarningsTransaction } from './records.ts';

const silent = { log() {}, error() {} };

/** Stores records of an agency as a refresh does. A euro, and any other currency, is worth 1.25 dollars. */
export async function storeRecords(
  agencyId: string, { items = [], sales = [] }: { items?: RawAssetRecord[]; sales?: RawEarningsTransaction[] },
): Promise<void> {
  saveAssets(agencyId, items);
  saveEarnings(agencyId, sales);
  const fxProvider = async ({ date }: { date: string }) => ({ rateDate: date, rateToUsd: 1.25, source: 'test' });
  const normalized = [
    await normalizePendingAssets(getDatabase(), { logger: silent }),
    await normalizePendingEarnings(getDatabase(), { logger: silent, fxProvider }),
  ];
  assert.deepEqual(normalized.map(({ failed }) => failed), [0, 0]);
}

/** Deletes what is stored of an agency, as starting anew does. */
export async function deleteRecords(agencyId: string): Promise<void> {
  disownRecords(getDatabase(), agencyId);
  await deleteDisownedRecords(getDatabase(), agencyId, async () => {});
}
