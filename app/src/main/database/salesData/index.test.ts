/*
 * Stores small sets of records in a test database and compares the columns read back with values
 * worked out by hand. The tests share this one database and run in order, so later ones count on
 * what earlier ones stored: titles, amounts and agencies from the first test are still there in
 * the last. After a change the data is fetched anew with `getSalesData` or `getPortfolioData`,
 * because an object fetched earlier keeps its old figures. A new record in an early test can thus
 * alter the results of those below.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { toDayText } from '../../../shared/calendar.ts';
import { markAssetsGone } from '../assetDatabase.ts';
import { openTestDatabase } from '../assetDb/testDatabase.ts';
import { loadRepeatedNames } from '../matchKey.ts';
import { storeRecords } from '../testStore.ts';
import {
  createFileKeys, getFiles, getPortfolioData, getSalesData, getSaleOrder, getSaleTerms, getSaleTimes, loadColumns, NONE,
} from './index.ts';

const db = openTestDatabase();

/**
 * Each sale made here has an amount of 2, which lets a later test find its own sale by the amount
 * 40. A null id leaves only the name to tell the item.
 */
const sale = (transactionId: string, id: string | null, originalName: string | null, saleDate = '2026-03-05') =>
  ({ transactionId, id, originalName, saleDate, commissionAmount: 2, currencyCode: 'USD' });

test('a sale belongs to an item even when the store has none, and files join the items of agencies', async () => {
  // This first read also leaves empty data behind for the connection, so the reads below succeed
  // only if storing records changes the figures version.
  assert.equal(getSalesData(db).sales.count, 0);
  await storeRecords('adobe', {
    items: [
      { id: 1, originalName: 'Beach.jpg', creationDate: '2025-01-02' },
      { id: 2, originalName: '1.jpg', creationDate: '2025-01-03' },
      { id: 3, originalName: '1.jpg', creationDate: '2025-01-04' },
      { id: 4, title: 'without a name' },
      { id: '__adobe_other_payment__', title: 'Referral' },
    ],
    sales: [
      sale('a', '1', null), sale('b', '3', null), sale('c', '9', 'beach.JPG'), sale('d', '9', 'beach.JPG'),
      sale('e', null, 'Gone.jpg'), sale('f', null, 'Gone.jpg'),
      sale('i', '__adobe_other_payment__', 'Referral'), sale('j', '8', '1.jpg', 'unknown day'),
      { ...sale('k', '1', null), license: 'free_collection' },
    ],
  });
  await storeRecords('shutterstock', { items: [{ id: 1, originalFilename: 'beach.jpg' }] });

  const data = getSalesData(db);
  assert.equal(getSalesData(db), data, 'kept while nothing changes');
  const { sales, items } = data;
  // Stored are four items at adobe and one at shutterstock; the made-up payment item is left out.
  // Behind them come three sold ones: id 9 for c and d, the name Gone.jpg for e and f, and id 8
  // for j, so 5 + 3 = 8.
  assert.deepEqual([items.storedCount, items.count], [5, 8]);
  const { source_transaction_id: keys } = loadColumns(db, data, 'earnings', ['source_transaction_id']);
  const files = getFiles(data);
  // Rows are looked up by transaction id, so that the checks don't depend on the order in which
  // sales are read.
  const sold = new Map(Array.from(sales.id, (_, row) => {
    const item = sales.item[row]!;
    return [keys.texts[keys.place[row]!]!.replace('source:', ''), {
      item,
      file: item === NONE ? NONE : files.ofItem[item]!,
      day: sales.day[row] === NONE ? null : toDayText(sales.day[row]!),
    }] as const;
  }));
  const get = (key: string) => sold.get(key)!;

  assert.equal(get('a').file, files.names.indexOf('beach.jpg'));
  // The shutterstock item was stored last and so has the last place before the sold items that
  // aren't stored.
  assert.equal(get('a').file, files.ofItem[items.storedCount - 1], 'the same file at another agency');
  assert.equal(get('c').file, get('a').file, 'an item that is gone is still the same file');
  assert.equal(get('c').item, get('d').item);
  // Id 9 isn't stored, but adobe has just one stored item named beach.jpg, id 1, which therefore
  // stands for it.
  assert.equal(files.atAgency[get('c').item], get('a').item);
  // There are three names, so b, whose item is at place 2, has file 3 + 2 = 5. The item of j lies
  // at place 5 or later, which makes its file 8 or more.
  assert.notEqual(get('b').file, get('j').file, 'a name that the agency has twice joins nothing');
  assert.equal(get('e').file, get('f').file);
  // The payment i and the free download k belong to no item, and a day that can't be read becomes
  // `NONE`, here null.
  assert.deepEqual([get('i').item, get('k').item, get('j').day, get('a').day], [NONE, NONE, null, '2026-03-05']);
  assert.deepEqual(loadRepeatedNames(db), new Set(['1.jpg']));

  // The number of a file without a usable name shifts when names are added, as it starts from
  // `names.length`. So keys are checked in both directions: from file to key, and back to the same
  // file.
  const { getKey, findFile } = createFileKeys(db, data);
  for (const [transaction, key] of [
    ['a', 'beach.jpg'], ['b', 'item:adobe:3'], ['e', 'gone.jpg'], ['j', 'item:adobe:8'],
  ] as const) {
    assert.equal(getKey(get(transaction).file), key);
    assert.equal(findFile(key), get(transaction).file, key);
  }
  // Places follow the ids from 0, so place 3 is adobe's item 4, the one without a name.
  const nameless = files.ofItem[3]!;
  assert.deepEqual([getKey(nameless), findFile('adobe:4')], ['adobe:4', nameless]);
  // A repeated name, an unknown name, an empty text and an id that no item has all lead to no
  // file.
  assert.deepEqual(['1.jpg', 'never.jpg', '', 'item:adobe:99'].map(findFile), [NONE, NONE, NONE, NONE]);
});

test('further columns hold what the store holds, and nothing where it has nothing', async () => {
  await storeRecords('pond5', {
    items: [{ sourceId: 7, originalName: 'rain.mov', durationSeconds: 12.5 }],
    sales: [{ receipt_id: 'p', item_id: 7, saleDate: '2026-03-06', your_payout: '$40', receipt_type: 'Sale' }],
  });
  const data = getSalesData(db);
  const { duration_seconds, title } = loadColumns(db, data, 'assets', ['duration_seconds', 'title']);
  // The strict `deepEqual` takes NaN as equal to NaN, so this does check that the first item has
  // no duration.
  assert.deepEqual([duration_seconds.at(data.items.storedCount - 1), duration_seconds[0]], [12.5, Number.NaN]);
  // The title Referral is missing here because its item is left out of the portfolio.
  assert.deepEqual(title.texts, ['without a name']);
  const { product_type } = loadColumns(db, data, 'earnings', ['product_type']);
  const row = data.sales.amount.indexOf(40);
  assert.equal(product_type.texts[product_type.place[row]!], 'Sale');
  const { place, terms } = getSaleTerms(db, data);
  assert.deepEqual(terms[place[row]!], {
    product_type: 'Sale', license_type: null, country_code: null, sales_territory: null,
  });
});

test('a sale stays in the month that its agency names, whatever the time zone of its time', async () => {
  const dates = ['2026-06-01T00:30:00+13:00', '2026-06-30T12:00:00Z', '2026-06-30T23:30:00-08:00', '2026-07-01'];
  await storeRecords('adobe', { sales: dates.map((date, index) => sale(`zone ${index}`, '1', null, date)) });
  const data = getSalesData(db);
  const times = getSaleTimes(db, data);
  const inOrder = [...getSaleOrder(db, data).slice(-4)].map(row => new Date(times[row]!).toISOString().slice(0, 16));
  // In UTC the first time is 11:30 on 31 May and the third 07:30 on 1 July. Both are moved to the
  // nearest edge of the day their agency names: 00:00 on 1 June and the last millisecond of 30
  // June.
  assert.deepEqual(inOrder, ['2026-06-01T00:00', '2026-06-30T12:00', '2026-06-30T23:59', '2026-07-01T00:00']);
});

test('an item that its agency no longer lists keeps its mark when it is normalised again, until it is met again', async () => {
  const items = [{ id: 1, title: 'Rain' }, { id: 2, title: 'Snow' }];
  await storeRecords('dreamstime', { items });
  const getListed = () => {
    const { items: { isListed, storedCount }, agencies } = getSalesData(db);
    return Array.from(isListed.subarray(0, storedCount))
      .filter((_, item) => agencies[getSalesData(db).items.agency[item]!] === 'dreamstime');
  };
  assert.deepEqual(getListed(), [1, 1]);
  markAssetsGone('dreamstime', ['2']);
  // This needs the mark to change the figures version; otherwise the kept data would still say [1,
  // 1].
  assert.deepEqual(getListed(), [1, 0]);
  db.exec("UPDATE assets SET normalization_version = NULL WHERE agency_id = 'dreamstime'");
  await storeRecords('dreamstime', {});
  assert.deepEqual(getListed(), [1, 0]);
  await storeRecords('dreamstime', { items });
  assert.deepEqual(getListed(), [1, 1]);
});

test('new sales leave the portfolio as it was read, new items and agencies do not', async () => {
  const portfolio = getPortfolioData(db);
  await storeRecords('adobe', { sales: [sale('new', '1', null)] });
  const { count } = getSalesData(db).sales;
  // The very same object must come back, not an equal one: a sale at a known agency gives no
  // reason to read the items again.
  assert.equal(getPortfolioData(db), portfolio);
  await storeRecords('depositphotos', {
    sales: [{ transactionId: 'first', saleDate: '2026-03-05', netEarned: 2, currencyCode: 'USD' }],
  });
  assert.equal(getSalesData(db).sales.count, count + 1);
  // The new agency sorts in before dreamstime, whose place moves from 1 to 2. Items hold their
  // agency by place, so the portfolio has to be read again although no item was added.
  assert.deepEqual(getSalesData(db).agencies, [...portfolio.agencies, 'depositphotos'].sort());
  await storeRecords('pond5', { items: [{ sourceId: 'new', originalName: 'new.jpg' }] });
  // Sold items that aren't stored are added to the sales data only, so the portfolio grows by just
  // the one pond5 item.
  assert.equal(getPortfolioData(db).items.count, portfolio.items.count + 1);
});
