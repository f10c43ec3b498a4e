import assert from 'node:assert/strict';
import { after, test } from 'node:test';

import { createReadingThread } from '../../figures/thread/client.ts';
import { applySchema } from '../assetDb/connection.ts';
import { openTestDatabase } from '../assetDb/testDatabase.ts';
import { storeRecords } from '../testStore.ts';
import { completeFigures, hasFiguresToAdd } from './figuresMigration.ts';

const db = openTestDatabase();
const INDEXES = ['idx_earnings_figures', 'idx_assets_kind'];
const COLUMNS = { earnings: ['sale_kind', 'media_words', 'asset_row_id'], assets: ['media_words', 'file_key'] };

const sell = (id: number | string, more = {}) =>
  ({ transactionId: `${id}`, id, saleDate: '2026-03-05', commissionAmount: 2, currencyCode: 'USD', ...more });

/** What was stored before there were these columns. */
function makeOlder(): void {
  for (const index of INDEXES) db.exec(`DROP INDEX ${index}`);
  for (const [table, columns] of Object.entries(COLUMNS)) {
    for (const column of columns) db.exec(`ALTER TABLE ${table} DROP COLUMN ${column}`);
  }
  db.exec("DELETE FROM app_data_migrations WHERE id IN ('fill_sale_kinds_v1', 'fill_file_keys_v1')");
  applySchema(db);
}

function readColumns(): unknown[] {
  return Object.entries(COLUMNS).map(([table, columns]) =>
    db.prepare(`SELECT id, ${columns.join(', ')} FROM ${table} ORDER BY id`).all());
}

test('what an older version has not stored is added before the first answer, from wherever an ended start left off', async () => {
  await storeRecords('adobe', {
    items: [
      { id: 1, originalName: 'sea.jpg', isGenTech: true, contentType: 'photo' },
      { id: 2, originalName: 'trips/Rain.mov', media_type_id: 4 },
    ],
    sales: [
      sell(1, { license: 'vector' }), sell(2), sell(3), sell('__adobe_other_payment__'),
      sell(4, { license: 'free_collection' }),
    ],
  });
  const stored = readColumns();
  const countFilled = db.prepare<[], number>('SELECT COUNT(sale_kind) FROM earnings').pluck();

  makeOlder();
  assert.equal(countFilled.get(), 0, 'the start does not wait for it');
  assert.equal(hasFiguresToAdd(db), true);
  const { reading, end } = createReadingThread(db.name, {
    script: new URL('../../figures/thread/thread.ts', import.meta.url),
  });
  after(end);
  assert.equal((await reading.sales.getSalesAnalytics({ period: 'all' })).kpis.downloads, 3);
  assert.deepEqual(readColumns(), stored);
  assert.equal(hasFiguresToAdd(db), false);

  makeOlder();
  db.exec(`
    UPDATE earnings SET sale_kind = 'download', media_words = 'vector photo', asset_row_id = 1 WHERE id = 1;
    UPDATE assets SET media_words = 'photo generated' WHERE id = 1;`);
  completeFigures(db.name);
  assert.deepEqual(readColumns(), stored);
  const names = db.prepare<[], string>("SELECT name FROM sqlite_schema WHERE type = 'index'").pluck().all();
  assert.deepEqual(INDEXES.filter(index => !names.includes(index)), []);
});
