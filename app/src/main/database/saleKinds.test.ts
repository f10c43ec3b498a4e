import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openTestDatabase } from './assetDb/testDatabase.ts';
import { normalizePendingAssets } from './normalization/assets/index.ts';
import { normalizePendingEarnings } from './normalization/earnings/index.ts';
import { IS_DOWNLOAD, IS_SALE, type SaleKind } from './saleKinds.ts';

const TRANSACTIONS: [agency: string, transaction: object, kind: SaleKind | null][] = [
  ['adobe', { id: 5, originalName: 'AI training course.jpg', commissionAmount: 1, currencyCode: 'USD' }, 'download'],
  ['adobe', { id: '__adobe_free_collection_payout__', commissionAmount: 5, currencyCode: 'USD' }, 'freeCollection'],
  ['adobe', { id: '__adobe_other_payment__', originalName: 'Referral', commissionAmount: 5, currencyCode: 'USD' }, 'otherPayment'],
  ['shutterstock', { sourceAssetId: '__shutterstock_prize__', transactionType: 'sale', earnings: 9, currencyCode: 'USD' }, 'otherPayment'],
  ['shutterstock', { transactionType: ' Adjustment', earnings: -9, currencyCode: 'USD' }, 'noSale'],
  ['getty', { sourceAssetId: '__getty_connect_video__', transactionType: 'sale', earnings: 2 }, 'gettyConnectVideo'],
  ['pond5', { receipt_type: 'Oneoff', item_id: null, your_payout: '$40' }, 'pond5Oneoff'],
  ['pond5', { receipt_type: 'Payday', your_payout: '$40' }, 'noSale'],
  ['pond5', { receipt_type: 'referral', your_payout: '$9' }, 'otherPayment'],
  ['depositphotos', { description: 'Contest', method: 'Bonus', netEarned: 5, currencyCode: 'USD' }, 'otherPayment'],
  ['dreamstime', { sourceAssetId: '7', licenseType: 'Credits', earned: 1, currencyCode: 'USD' }, 'download'],
  ['dreamstime', { sourceAssetId: '7', licenseType: 'Credits', earned: -1, currencyCode: 'USD' }, 'download'],
  ['dreamstime', { earned: 'a sum without a currency 1' }, null],
];

test('what a transaction counts as is stored once', async () => {
  const db = openTestDatabase();
  const insert = db.prepare(`
    INSERT INTO earnings (agency_id, transaction_key, sale_date, raw_json, first_seen_at, last_seen_at)
    VALUES (?, ?, '2026-01-01', ?, '', '')`);
  TRANSACTIONS.forEach(([agency, raw], index) => insert.run(agency, String(index), JSON.stringify(raw)));
  db.exec(`
    INSERT INTO assets (agency_id, source_id, raw_json, first_seen_at, last_seen_at)
    VALUES ('adobe', '5', '{"originalName":"5.jpg","assetType":"Vectors","isGenTech":"yes"}', '', '')`);
  const logger = { log() {}, error() {} };
  await normalizePendingAssets(db, { logger });
  await normalizePendingEarnings(db, { logger });

  const kinds = TRANSACTIONS.map(([, , kind]) => kind);
  assert.deepEqual(db.prepare('SELECT sale_kind FROM earnings ORDER BY id').pluck().all(), kinds);
  assert.deepEqual(db.prepare('SELECT media_words FROM assets').pluck().all(), ['vector photo generated']);

  const count = (rule: string) => db.prepare(`SELECT COUNT(*) FROM earnings WHERE ${rule}`).pluck().get();
  assert.equal(count(IS_SALE), kinds.filter(kind => kind && kind !== 'noSale').length);
  assert.equal(count(IS_DOWNLOAD), kinds.filter(kind => kind === 'download').length - 1, 'without the refund');
});
