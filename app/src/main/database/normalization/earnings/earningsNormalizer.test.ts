import assert from 'node:assert/strict';
import { test } from 'node:test';
import { normalizeEarningsTransaction, type EarningsRow, type SoldAsset } from './earningsNormalizer.ts';
import { normalizeExplicitTimestamp } from './normalizer/dates.ts';
import { currencyFromMoneyText, normalizeCurrencyCode, parseMoney } from './normalizer/money.ts';

/** What each agency's records have for an amount. */
const PRICED = { commissionAmount: 1, netEarned: 1, earned: 1, earnings: 1, your_payout: '$1.00', currencyCode: 'USD' };

function normalize(agencyId: string, raw: object, asset?: SoldAsset, row: Partial<EarningsRow> = {}) {
  const stored = { id: 7, agency_id: agencyId, transaction_key: 'source:k1', raw_json: JSON.stringify(raw), ...row };
  return normalizeEarningsTransaction(stored, asset);
}

const normalizePriced: typeof normalize = (agencyId, raw, ...stored) => normalize(agencyId, { ...PRICED, ...raw }, ...stored);

const NOTHING = {
  fx_rate_to_usd: null, earnings_usd: null, country_code: null, sales_territory: null, rights_usage: null,
  asset_row_id: null, sale_kind: 'download',
};

test('each agency\'s sale record fills the same columns', () => {
  const adobe = {
    id: 512, saleDate: '2025-03-01T10:15:00Z', commission: { amount: '0.99', currency_code: 'eur' },
    transactionType: 'subscription', license: 'standard', originalName: '17Z_beach.jpg', assetType: 1,
  };
  assert.deepEqual(normalize('adobe', adobe), {
    ...NOTHING, source_transaction_id: 'source:k1', sale_date: '2025-03-01', sale_timestamp: '2025-03-01T10:15:00.000Z',
    asset_id: '512', original_filename: 'beach.jpg', asset_type: 'image', earnings_amount_original: 0.99,
    currency_original: 'EUR', transaction_type: null, product_type: 'subscription', license_type: 'standard',
    media_words: 'photo',
  });

  const depositphotos = {
    sourceAssetId: '88', saleDate: '2025-03-01', file_name: 'Depositphotos_88_beach.mov', method: 'Subscription',
    netEarned: 0.3, currencyCode: 'USD', size: 'XL',
  };
  assert.deepEqual(normalize('depositphotos', depositphotos), {
    ...NOTHING, source_transaction_id: 'source:k1', sale_date: '2025-03-01', sale_timestamp: null,
    asset_id: '88', original_filename: 'beach.mov', asset_type: 'video', earnings_amount_original: 0.3,
    currency_original: 'USD', transaction_type: 'sale', product_type: 'Subscription', license_type: null, media_words: 'video',
  });

  const dreamstime = {
    sourceAssetId: '99', saleDate: '2025-03-01', earned: 2, licenseType: 'Credits', size: 'TIFF', currencyCode: 'USD',
    title: 'beach.jpg',
  };
  assert.deepEqual(normalize('dreamstime', dreamstime), {
    ...NOTHING, source_transaction_id: 'source:k1', sale_date: '2025-03-01', sale_timestamp: null,
    asset_id: '99', original_filename: null, asset_type: null, earnings_amount_original: 2,
    currency_original: 'USD', transaction_type: 'sale', product_type: 'Credits', license_type: 'TIFF', media_words: null,
  });

  const getty = {
    transactionId: 'g-1', transactionType: 'sale', saleDate: '2025-03-01', assetType: 'Film', license: 'RF',
    productType: 'Premium Access', currencyCode: 'EUR',
    sourceRow: {
      'Asset Number': 123, 'Gross Royalty in USD': '1,234.56', 'Sale Region': ' us sales',
      'Sales Territory': 'Americas', 'Rights Usage': 'Web',
    },
  };
  assert.deepEqual(normalize('getty', getty), {
    fx_rate_to_usd: null, earnings_usd: null, asset_row_id: null, source_transaction_id: 'g-1', sale_date: '2025-03-01',
    sale_timestamp: null, asset_id: '123', original_filename: null, asset_type: 'video',
    earnings_amount_original: 1234.56, currency_original: 'USD', transaction_type: 'sale',
    product_type: 'Premium Access', license_type: 'RF', country_code: 'US', sales_territory: 'Americas',
    rights_usage: 'Web', sale_kind: 'download', media_words: 'video',
  });

  const pond5 = {
    receipt_id: 'r-5', item_id: 44, saleDate: '2025-03-01', receipt_type: 'Sale', your_payout: '€2.00',
    file_name: 'Waves', originalName: 'waves.wav',
  };
  assert.deepEqual(normalize('pond5', pond5), {
    ...NOTHING, source_transaction_id: 'r-5', sale_date: '2025-03-01', sale_timestamp: null, asset_id: '44',
    original_filename: 'Waves', asset_type: 'audio', earnings_amount_original: 2, currency_original: 'EUR',
    transaction_type: 'sale', product_type: 'Sale', license_type: null, media_words: null,
  });

  const shutterstock = {
    transactionId: 's-6', transactionType: 'adjustment', saleDate: '2025-03-01', assetType: 'photo',
    license: 'adjustment', productType: 'Adjustment', earnings: -1.25, currencyCode: 'USD',
  };
  assert.deepEqual(normalize('shutterstock', shutterstock), {
    ...NOTHING, source_transaction_id: 's-6', sale_date: '2025-03-01', sale_timestamp: null, asset_id: null,
    original_filename: null, asset_type: 'image', earnings_amount_original: -1.25, currency_original: 'USD',
    transaction_type: 'adjustment', product_type: 'Adjustment', license_type: 'adjustment',
    sale_kind: 'noSale', media_words: 'photo',
  });
});

test('the stored item\'s name and type come before the record\'s', () => {
  const raw = { id: 1, originalName: 'IMG_1.jpg', assetType: 1 };
  const fromItem = normalizePriced('adobe', raw, { original_filename: '17Z_clip.mov', asset_type: 'video' });
  assert.equal(fromItem.original_filename, 'clip.mov');
  assert.equal(fromItem.asset_type, 'video');
  assert.equal(normalizePriced('adobe', raw, { original_filename: ' ' }).original_filename, 'IMG_1.jpg');
  assert.equal(normalizePriced('adobe', { originalName: 'logo.eps', assetType: '4' }).asset_type, 'video');
});

test('the transaction types tell sales from payouts and other rows', () => {
  for (const [agencyId, raw, type] of [
    ['depositphotos', { sourceAssetId: null }, 'other'],
    ['dreamstime', {}, 'other'],
    ['pond5', { receipt_type: ' PayDay payout', item_id: 4 }, 'payout'],
    ['pond5', { file_name: 'a.mov' }, 'sale'],
    ['pond5', { receipt_type: 'Bonus' }, null],
  ] as const) {
    assert.equal(normalizePriced(agencyId, raw).transaction_type, type, `${agencyId} ${JSON.stringify(raw)}`);
  }
});

test('the day of a sale comes from the record, else from the stored row', () => {
  const stored = { sale_date: '2025-03-01T00:30:00.000Z' };
  const fromRow = normalizePriced('adobe', {}, undefined, stored);
  assert.deepEqual([fromRow.sale_date, fromRow.sale_timestamp], ['2025-03-01', '2025-03-01T00:30:00.000Z']);
  // A blank text is what the agency says; only an absent one lets the next source in.
  const blank = normalizePriced('adobe', { saleDate: '', created: '2025-01-01' }, undefined, stored);
  assert.deepEqual([blank.sale_date, blank.sale_timestamp], [null, null]);
  assert.equal(normalizePriced('adobe', { created: 1700000000000 }).sale_date, '2023-11-14');
});

test('a date in words keeps its day in every time zone', () => {
  const zone = process.env.TZ;
  try {
    for (const TZ of ['Pacific/Auckland', 'America/Los_Angeles']) {
      process.env.TZ = TZ;
      assert.equal(normalizePriced('adobe', { saleDate: 'Mar 5, 2024' }).sale_date, '2024-03-05', TZ);
      assert.equal(normalizePriced('pond5', { saleDate: 'Mar 5, 2024 23:30' }).sale_date, '2024-03-05', TZ);
    }
    assert.equal(normalizeExplicitTimestamp('2025-03-01 23:30'), '2025-03-02T07:30:00.000Z');
  } finally {
    if (zone === undefined) delete process.env.TZ;
    else process.env.TZ = zone;
  }
  assert.equal(normalizeExplicitTimestamp('2025-03-01'), null);
});

test('money texts and currency codes', () => {
  for (const [text, amount] of [
    ['$8.73', 8.73], ['€4.20', 4.2], ['1,234.56', 1234.56], ['-$1.25', -1.25], ['.5', 0.5],
    ['1.234,56', null], ['12,50', null], ['none', null], ['', null], [Infinity, null], [0, 0],
  ] as const) {
    assert.equal(parseMoney(text), amount, String(text));
  }
  assert.deepEqual(['usd', ' eur ', 'US$', '€', null].map(normalizeCurrencyCode), ['USD', 'EUR', null, null, null]);
  assert.deepEqual(['A$3', '£3', '3', 3].map(currencyFromMoneyText), ['USD', 'GBP', null, null]);
});

test('a row that cannot be read says why', () => {
  assert.throws(() => normalizeEarningsTransaction(null), /requires an earnings database row\.$/);
  assert.throws(() => normalize('', {}), /^Error: Earnings row 7 has no agency_id\.$/);
  assert.throws(() => normalize('adobe', {}, undefined, { raw_json: '{' }), /: Could not parse earnings raw_json: /);
  assert.throws(() => normalize('pond5', { your_payout: '1.50' }), /currency for earnings row 7\.$/);
});

test('a sale needs an amount, and what has one must be readable; only a payout can be without', () => {
  const unreadable = /^Error: Could not read the amount "(.*)" of earnings row 7\.$/;
  for (const [agencyId, raw, form] of [
    ['adobe', { commissionAmount: '12,50', currencyCode: 'USD' }, '99,99'],
    ['adobe', { id: 5 }, ''],
    ['shutterstock', { earnings: null, transactionType: 'sale' }, ''],
    ['shutterstock', { earnings: '-1,5', transactionType: 'adjustment' }, '-9,9'],
    ['pond5', { your_payout: ' ', receipt_type: 'Clip', item_id: '3' }, ''],
    ['pond5', { your_payout: 'soon', receipt_type: 'payday' }, 'soon'],
  ] as const) {
    assert.throws(() => normalize(agencyId, raw), error => unreadable.exec(String(error))?.[1] === form, JSON.stringify(raw));
  }
  assert.equal(normalize('pond5', { your_payout: '', receipt_type: 'payday' }).earnings_amount_original, null);
});
