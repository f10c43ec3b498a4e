import assert from 'node:assert/strict';
import { test } from 'node:test';

import type { RawEarningsTransaction } from '../../database/records.ts';
import { type StatementRow, getStatement, parseGettyDate, parseTsv, readStatements } from './statementRecords.ts';

const HEADER = [
  'Name', 'Contact ID', 'Contract ID', 'Contract Name', 'Invoice Number', 'Royalty Month', 'Sales Date', 'Asset Number',
  'Content Type', 'Gross Royalty in USD',
];

/** A statement with these values, in the order of the headings from the invoice on. */
function createStatement(...rows: string[][]): string {
  const lines = [HEADER, ...rows.map(row => ['Ada Example', '1', '2', 'Example Ltd', ...row])];
  return lines.map(line => line.join('\t')).join('\r\n');
}

for (const [text, rows] of [
  ['', []],
  ['a\tb', []],
  ['\uFEFFa\tb\r\n1\t2\r\n\t \r\n3', [{ a: '1', b: '2' }, { a: '3', b: '' }]],
  ['a\tb\n"x\ty"\tp"q""r"\trest\n"x\ny"\t1', [{ a: 'x\ty', b: 'pq"r' }, { a: 'x\ny', b: '1' }]],
  ['a\tb\n"Heron\t1\n2\t3\n"Gull\t4', [{ a: '"Heron', b: '1' }, { a: '2', b: '3' }, { a: '"Gull', b: '4' }]],
  ['a\tb\r1\t"never closed\t2\n3', [{ a: '1', b: '"never closed' }, { a: '3', b: '' }]],
] as [string, StatementRow[]][]) {
  test(`the table ${JSON.stringify(text)} has ${rows.length} row(s)`, () => assert.deepEqual(parseTsv(text), rows));
}

for (const [text, day] of [
  ['01-jul-2026', '2026-07-01'], ['1-mei-2026', '2026-05-01'], ['5-Sept.-2025', '2025-09-05'], ['1-MRT-2026', '2026-03-01'],
  ['01-Mrz-2026', '2026-03-01'], ['01-lip-2026', '2026-07-01'], ['01-фев-2026', '2026-02-01'], ['05-10-2026', null],
  ['01-Dez-2025', '2025-12-01'], ['1-ene-2026', '2026-01-01'], ['2025-10-01T00:00:00', '2025-10-01'], ['01/10/2025', null], ['2026-03', null], ['', null],
] as const) {
  test(`the statement date "${text}" is ${day}`, () => assert.equal(parseGettyDate(text), day));
}

test('every row is a sale of its own, also where an invoice names several items, and an item twice', () => {
  const row = (invoice: string, item: string) => [invoice, 'mar-2026', '05-mar-2026', item, 'PHOTO', '1.00'];
  const rows = [row('77', '900'), row('77', '1000'), row('77', '900'), row(' 78 ', '5'), row('', '5'), row('', '5')];
  const readIds = () => {
    return readStatements([createStatement(...rows)], 'standard', '2026-03').transactions.map(sale => String(sale.transactionId));
  };
  const ids = readIds();
  assert.deepEqual(ids.slice(0, 4), [
    'getty-standard-77', 'getty-standard-77-1000', 'getty-standard-77-900', 'getty-standard-78',
  ]);
  assert.match(ids[4]!, /^getty-standard-[\da-f]{64}$/);
  assert.equal(ids[5], `${ids[4]}-5`);
  assert.deepEqual(readIds(), ids);
});

test('an invoice can have thousands of royalties in several months: each of its ids is looked up once', () => {
  const stored = new Map<string, RawEarningsTransaction>();
  for (const [month, ids] of [['mar', ['', '-', '--2']], ['apr', ['--3', '--4', '--5']], ['mar', ['', '-', '--2']]] as const) {
    const asked: string[] = [];
    const rows = ['1.00', '2.00', '3.00'].map(amount => ['77', `${month}-2026`, `05-${month}-2026`, '', 'PHOTO', amount]);
    const { transactions } = readStatements([createStatement(...rows)], 'connect', month === 'mar' ? '2026-03' : '2026-04', id => {
      asked.push(id);
      return stored.get(id) ?? null;
    });
    for (const sale of transactions) stored.set(String(sale.transactionId), sale);
    assert.deepEqual(transactions.map(({ transactionId }) => transactionId), ids.map(id => `getty-connect-77${id}`));
    assert.deepEqual(asked, [...new Set(asked)]);
  }
});

test('the statements of two contracts share an invoice, and a statement of both counts nothing twice', () => {
  const createRow = (item: string): string[] => ['77', 'mar-2026', '05-mar-2026', item, 'PHOTO', '1.00'];
  const photos = createStatement(createRow('900'), createRow('900'));
  const videos = createStatement(createRow('1000')).replace('\t2\tExample Ltd', '\t3\tExample Ltd');
  const both = photos + videos.slice(videos.indexOf('\r\n'));
  for (const statements of [[photos, videos], [both, both], [photos, both]]) {
    assert.deepEqual(readStatements(statements, 'standard', '2026-03').transactions.map(({ transactionId }) => transactionId), [
      'getty-standard-77', 'getty-standard-77-900', 'getty-standard-77-1000',
    ]);
  }
});

test('a shared invoice keeps its sales when the statement of one contract is not at hand', () => {
  const createRow = (item: string): string[] => ['77', 'mar-2026', '05-mar-2026', item, 'PHOTO', '1.00'];
  const videos = createStatement(createRow('900'));
  const photos = createStatement(createRow('1000')).replace('\t2\tExample Ltd', '\t3\tExample Ltd');
  const read = (texts: string[], stored: RawEarningsTransaction[] = []) => {
    return readStatements(texts, 'standard', '2026-03', id => stored.find(sale => sale.transactionId === id) ?? null).transactions;
  };
  const both = read([videos, photos]);
  for (const [index, text] of [videos, photos].entries()) assert.deepEqual(read([text], both), [both[index]]);
});

test('an invoice that comes again in another month is a sale of its own, unless it is the same row, however often both are read', () => {
  const stored = new Map<string, RawEarningsTransaction>();
  const read = (month: string, royaltyMonth: string, amount: string): void => {
    const statement = createStatement(['77', royaltyMonth, '05-jul-2026', '9', 'PHOTO', amount]);
    for (const sale of readStatements([statement], 'standard', month, id => stored.get(id) ?? null).transactions) {
      stored.set(String(sale.transactionId), sale);
    }
  };
  for (const [month, royaltyMonth, amount] of [
    ['2026-05', 'may-2026', '5'], ['2026-08', 'aug-2026', '-5'], ['2026-05', 'mei-2026', '4'], ['2026-08', 'may-2026', '-4'],
    ['2026-09', 'may-2026', '-4'],
  ] as const) read(month, royaltyMonth, amount);
  assert.deepEqual([...stored].map(([id, { earnings }]) => [id, earnings]), [
    ['getty-standard-77', 4], ['getty-standard-77-9', -4],
  ]);
});

test('a royalty counts without the numbers of its contract and invoice', () => {
  for (const [channel, item] of [['standard', '9'], ['connect', '']] as const) {
    const statement = createStatement(['', 'mar-2026', '05-mar-2026', item, 'PHOTO', '1.00']).replace('\t2\tExample', '\t\tExample');
    const total = `\r\nTotal${'\t'.repeat(5)}mar-2026${'\t'.repeat(4)}1.00`;
    const { transactions, lost } = readStatements([statement + total], channel, '2026-03');
    assert.deepEqual([transactions.length, lost], [1, []], channel);
  }
});

test('rows without a column of amounts are lost', () => {
  const statement = createStatement(['1', 'mar-2026', '05-mar-2026', '9', 'PHOTO', '1.00']);
  for (const [channel, item] of [['standard', '9'], ['connect', '__getty_connect_photo__']] as const) {
    assert.deepEqual(readStatements([statement.replace('Gross Royalty in USD', 'Royalty')], channel, '2026-03').lost, [item]);
  }
});

test('a sale without a readable month is that of its statement, and stored once', () => {
  const statement = createStatement(['1', 'mar-2026', '05-feb-2026', '9', 'PHOTO', '1.00']);
  const [stored] = readStatements([statement], 'standard', '2026-03').transactions;
  for (const changed of [statement.replace('Royalty Month', 'Month'), statement.replace('mar-2026', '2026-03')]) {
    const [sale] = readStatements([changed], 'standard', '2026-03', id => (id === stored!.transactionId ? stored! : null)).transactions;
    assert.deepEqual([sale!.transactionId, getStatement(sale!)], [stored!.transactionId, '2026-03']);
  }
});

test('a row that can’t be read is lost when it has an amount; a sum is none', () => {
  const statement = createStatement(
    ['1', 'mar-2026', 'soon', '9', 'PHOTO', '1.00'], ['2', 'mar-2026', '05-mar-2026', '9', 'PHOTO', ''],
    ['3', 'mrt.-2026', '', '9', 'ILLUSTRATION', '-1.5'],
  ) + `\r\nTotal${'\t'.repeat(9)}0.5`;
  const standard = readStatements([statement], 'standard', '2026-03');
  assert.deepEqual([standard.transactions.length, standard.lost], [0, ['9', '9']]);
  const { transactions: [royalty, other] } = readStatements([statement], 'connect', '2026-03');
  assert.deepEqual([royalty!.saleDate, royalty!.sourceAssetId], ['2026-03-01', '__getty_connect_photo__']);
  assert.deepEqual([other!.earnings, other!.assetType, other!.sourceAssetId], [-1.5, null, '__getty_connect_video__']);
});
