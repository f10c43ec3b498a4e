import { createHash } from 'node:crypto';

import { toCalendarDay } from '../../../shared/calendar.ts';
import { readAmount } from '../../common/amounts.ts';
import { parseCsv } from '../../common/csv.ts';
import { toRecord, toText } from '../../database/assetDb/helpers.ts';
import type { GettySale } from '../../database/normalization/agencies/getty.ts';
import type { RawAssetRecord, RawEarningsTransaction } from '../../database/records.ts';
import { readMonthName } from '../pages/siteDates.ts';
import type { EarningsReadOptions } from '../readers.ts';
import type { Channel } from './exportPage.ts';

/** A row of a statement: texts by the headings of its columns. */
export type StatementRow = Record<string, string>;

type FindStored = NonNullable<EarningsReadOptions['findStored']>;

/** The site writes the months of its statements in the contributor's language. */
const MONTH_LANGUAGES = ['en', 'nl', 'de', 'es', 'fr', 'it', 'pt', 'pl', 'ru', 'uk', 'sv', 'nb', 'hu', 'ro', 'tr'];

/** Every sale has one of these. A line without any is a sum. */
const SALE_COLUMNS = [
  'Contract ID', 'Invoice Number', 'Asset Number', 'Content Type', 'Sales Date', 'Invoice Date', 'Usage Date',
];

/** Records that stand for the items that royalties through Getty Connect don't name. */
export const connectSyntheticAssets: RawAssetRecord[] = (['Photo', 'Video'] as const).map(kind => {
  const type = kind.toLowerCase();
  const id = `__getty_connect_${type}__`;
  return {
    sourceId: id,
    id,
    title: `Getty Connect — ${kind}`,
    description: `Consolidated Getty Connect ${type} earnings`,
    assetType: type,
    mediaType: type,
    syntheticAsset: true,
    sourceType: 'connect',
  };
});

/**
 * The sales of a month (YYYY-MM), whose invoices can stand on the statements of several contracts. None counts twice where a
 * statement has the rows of another one, too.
 */
export function readStatements(texts: readonly string[], channel: Channel, month: string, findStored: FindStored = () => null) {
  const rows: StatementRow[] = [];
  for (const text of texts) {
    const known = new Set(rows.map(row => JSON.stringify(row)));
    const sales = parseTsv(text).filter(row => SALE_COLUMNS.some(column => row[column]?.trim()));
    for (const row of sales) if (!known.has(JSON.stringify(row))) rows.push(row);
  }
  const read = rows.map(row => createTransaction(row, channel, month));
  return {
    transactions: keepApart(read.filter(transaction => transaction !== null), findStored),
    // The items whose amounts are missing in the books. Without the column, nobody knows whether they have one.
    lost: rows.filter((row, index) => !read[index] && row['Gross Royalty in USD']?.trim() !== '').map(row => getItem(row, channel)),
  };
}

export function parseTsv(text: string): StatementRow[] {
  return parseCsv(text, '\t').rows;
}

/** Null when the row's amount or its day can't be read. */
function createTransaction(row: StatementRow, channel: Channel, month: string): GettySale | null {
  const isSale = channel === 'standard';
  const earnings = readNumber(row['Gross Royalty in USD']);
  // A royalty without an item belongs to its statement's month: its invoice can be much older.
  const saleDate = isSale ? parseGettyDate(row['Sales Date']) : parseRoyaltyMonth(row['Royalty Month']);
  if (earnings === null || saleDate === null) return null;
  const assetType = normalizeContentType(row['Content Type']);
  const productType = row['Product Type'] || (isSale ? null : 'Getty Connect');
  // These two columns name the contributor: they are not stored.
  const { Name: _, 'Contract Name': __, ...sourceRow } = row;
  return {
    transactionId: createTransactionId(row, channel),
    transactionType: 'sale',
    earningsChannel: channel,
    saleDate,
    sourceAssetId: getItem(row, channel),
    assetType,
    license: productType,
    productType,
    earnings,
    currencyCode: row.Currency || 'USD',
    licenseFeeUsd: readNumber(row['License Fee in USD']),
    royaltyRate: readNumber(row['Royalty Rate']),
    // It tells on which statement the sale stands. The column can name another month, as for late royalties, or be missing.
    royaltyMonth: parseRoyaltyMonth(row['Royalty Month'])?.startsWith(month) ? row['Royalty Month']! : month,
    royaltyPayDate: row['Royalty Pay Date'] || null,
    invoiceNumber: row['Invoice Number'] || null,
    collection: row.Collection || null,
    salesTerritory: row['Sales Territory'] || null,
    sourceRow,
    sourceStatementType: isSale ? 'monthly' : 'connect',
    syntheticAsset: !isSale,
    ...(isSale ? { alternateAssetNumber: row['Alternate Asset Number'] || null } : {
      sourceConnectAssetNumber: row['Asset Number'] || null,
      invoiceDate: parseGettyDate(row['Invoice Date']),
      usageDate: parseGettyDate(row['Usage Date']),
    }),
  };
}

/** Null when a sale names none. */
function getItem(row: StatementRow, channel: Channel): string | null {
  if (channel === 'standard') return row['Asset Number']?.trim() || null;
  return normalizeContentType(row['Content Type']) === 'photo' ? '__getty_connect_photo__' : '__getty_connect_video__';
}

/** The same whenever the statement is read. */
function createTransactionId(row: StatementRow, channel: Channel): string {
  const invoice = row['Invoice Number']?.trim();
  if (invoice) return `getty-${channel}-${invoice}`;
  const identity = [
    channel, row['Contract ID'], row['Royalty Month'], row['Sales Date'] ?? row['Invoice Date'], row['Asset Number'],
    row['Product Type'], row['Sales Territory'],
  ];
  return `getty-${channel}-${createHash('sha256').update(identity.join('|')).digest('hex')}`;
}

/**
 * One invoice can name several items, an item several times, and come again in later months, with a refund. Every row is a sale
 * of its own, and keeps the id under which it is stored, also when the other rows are not at hand. An invoice can have thousands
 * of royalties: each of its ids is looked up once.
 */
function keepApart(transactions: readonly RawEarningsTransaction[], findStored: FindStored): RawEarningsTransaction[] {
  const taken = new Set<string>();
  /** How many ids of an item were looked up, and those of them that are stored, by the names of their sales. */
  const lookedUp = new Map<string, number>();
  const stored = new Map<string, number[]>();
  return transactions.map(sale => {
    const invoiceId = String(sale.transactionId);
    const itemId = `${invoiceId}-${toText(toRecord(sale.sourceRow)['Asset Number'])}`;
    const createId = (count: number): string => [invoiceId, itemId][count] ?? `${itemId}-${count}`;
    const listNames = (each: RawEarningsTransaction): string[] => [nameTarget(each), nameRow(each)].map(name => `${itemId} ${name}`);
    const names = listNames(sale);
    const findOwn = (): number => Math.min(...names.map(name => {
      const counts = stored.get(name) ?? [];
      while (counts.length > 0 && taken.has(createId(counts[0]!))) counts.shift();
      return counts[0] ?? Infinity;
    }));
    let count = findOwn();
    while (count === Infinity) {
      const next = lookedUp.get(itemId) ?? 0;
      lookedUp.set(itemId, next + 1);
      if (taken.has(createId(next))) continue;
      const other = findStored(createId(next));
      for (const name of other ? listNames(other) : []) stored.set(name, [...stored.get(name) ?? [], next]);
      count = other ? findOwn() : next;
    }
    const transactionId = createId(count);
    taken.add(transactionId);
    return { ...sale, transactionId };
  });
}

/** The site can correct a row of a statement. Then the sale still has this name: its month, its contract and its item. */
function nameTarget(sale: RawEarningsTransaction): string {
  const { 'Contract ID': contract, 'Asset Number': item } = toRecord(sale.sourceRow);
  return [getStatement(sale), toText(contract), toText(item)].join(' ');
}

/** The site can list a late royalty on several statements. Then only this name stays. */
function nameRow({ sourceRow }: RawEarningsTransaction): string {
  // The site can also move its columns.
  return JSON.stringify(sourceRow, Object.keys(toRecord(sourceRow)).sort());
}

/** The month of the statement on which a sale stands, YYYY-MM: the sale itself can be older. */
export function getStatement(sale: RawEarningsTransaction | null): string | null {
  const month = toText(sale?.royaltyMonth);
  return /^\d{4}-\d\d$/.test(month) ? month : parseRoyaltyMonth(month)?.slice(0, 'YYYY-MM'.length) ?? null;
}

function readNumber(value = ''): number | null {
  return readAmount(value, 'last');
}

/** "01-jul-2026", or a date that begins as 2026-07-01. */
export function parseGettyDate(value = ''): string | null {
  const text = value.trim();
  if (/^\d{4}-\d\d-\d\d/.test(text)) return text.slice(0, 10);
  const [day, name = '', year, ...others] = text.split('-');
  const month = readMonthName(name.trim(), MONTH_LANGUAGES);
  return month && others.length === 0 ? toCalendarDay(Number(year), month, Number(day)) : null;
}

/** The first day of "jul-2026". */
export function parseRoyaltyMonth(value?: string | null): string | null {
  return parseGettyDate(`01-${value?.trim() ?? ''}`);
}

function normalizeContentType(value = ''): string | null {
  const type = value.trim().toLowerCase();
  return type === 'photo' || type === 'video' ? type : null;
}
