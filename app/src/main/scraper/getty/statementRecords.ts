import { createHash } from 'node:crypto';

import { toCalendarDay } from '../../../shared/calendar.ts';
import { parseCsv } from '../../common/csv.ts';
import { toRecord } from '../../database/assetDb/helpers.ts';
import type { RawAssetRecord, RawEarningsTransaction } from '../../database/records.ts';
import { readMonthName } from '../pages/siteDates.ts';
import type { EarningsReadOptions } from '../readers.ts';
import type { Channel } from './exportPage.ts';

/** A row of a statement: texts by the headings of its columns. */
export type StatementRow = Record<string, string>;

type FindStored = NonNullable<EarningsReadOptions['findStored']>;

interface Statement {
  transactions: RawEarningsTransaction[];
  /** How many rows gave no transaction, and how many of these have an amount: they are `lost`. */
  unreadable: number;
  lost: number;
}

/** The site writes the months of its statements in the contributor's language. */
const MONTH_LANGUAGES = ['en', 'nl', 'de', 'es', 'fr', 'it', 'pt'];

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

const byNumber = new Intl.Collator('en', { numeric: true });

/**
 * The sales of a month, whose invoices can stand on the statements of several contracts. None counts twice where a
 * statement has the rows of another one, too.
 */
export function readStatements(
  texts: readonly string[], channel: Channel, findStored: FindStored = () => null,
): Statement {
  const createTransaction = channel === 'standard' ? createStandardTransaction : createConnectTransaction;
  const rows: StatementRow[] = [];
  for (const text of texts) {
    const known = new Set(rows.map(row => JSON.stringify(row)));
    // A line without a contract and an invoice is no sale but a sum.
    const sales = parseTsv(text).filter(row => row['Contract ID']?.trim() || row['Invoice Number']?.trim());
    for (const row of sales) if (!known.has(JSON.stringify(row))) rows.push(row);
  }
  const transactions: RawEarningsTransaction[] = [];
  let lost = 0;
  for (const row of rows) {
    const transaction = createTransaction(row);
    if (transaction) transactions.push(transaction);
    else if (row['Gross Royalty in USD']?.trim()) lost += 1;
  }
  const sales = keepApart(transactions, findStored).map(sale => addMonth(sale, findStored));
  return { transactions: sales, unreadable: rows.length - transactions.length, lost };
}

export function parseTsv(text: string): StatementRow[] {
  return parseCsv(text, '\t').rows;
}

/** The statement on which a sale stands: its month, its channel and its contract. */
function nameStatement(sale: RawEarningsTransaction): string {
  return `${getStatement(sale)} ${sale.earningsChannel} ${toRecord(sale.sourceRow)['Contract ID']}`;
}

/** A sale of one of the contributor's items; null when its amount or its day can't be read. */
export function createStandardTransaction(row: StatementRow): RawEarningsTransaction | null {
  const earnings = parseNumber(row['Gross Royalty in USD']);
  const saleDate = parseGettyDate(row['Sales Date']);
  if (earnings === null || saleDate === null) return null;
  const productType = row['Product Type'] || null;
  return {
    ...readSharedColumns(row, 'standard'),
    saleDate,
    sourceAssetId: row['Asset Number']?.trim() || null,
    license: productType,
    productType,
    earnings,
    alternateAssetNumber: row['Alternate Asset Number'] || null,
    sourceStatementType: 'monthly',
    syntheticAsset: false,
  };
}

/** A royalty that belongs to its statement's month: its invoice can be much older. */
export function createConnectTransaction(row: StatementRow): RawEarningsTransaction | null {
  const earnings = parseNumber(row['Gross Royalty in USD']);
  const saleDate = parseRoyaltyMonth(row['Royalty Month']);
  if (earnings === null || saleDate === null) return null;
  const isPhoto = normalizeContentType(row['Content Type']) === 'photo';
  const productType = row['Product Type'] || 'Getty Connect';
  return {
    ...readSharedColumns(row, 'connect'),
    saleDate,
    sourceAssetId: isPhoto ? '__getty_connect_photo__' : '__getty_connect_video__',
    license: productType,
    productType,
    earnings,
    invoiceDate: parseGettyDate(row['Invoice Date']),
    usageDate: parseGettyDate(row['Usage Date']),
    sourceConnectAssetNumber: row['Asset Number'] || null,
    sourceStatementType: 'connect',
    syntheticAsset: true,
  };
}

function readSharedColumns(row: StatementRow, channel: Channel) {
  // These two columns name the contributor: they are not stored.
  const { Name: _, 'Contract Name': __, ...sourceRow } = row;
  return {
    transactionId: createTransactionId(row, channel),
    transactionType: 'sale',
    earningsChannel: channel,
    assetType: normalizeContentType(row['Content Type']),
    currencyCode: row.Currency || 'USD',
    licenseFeeUsd: parseNumber(row['License Fee in USD']),
    royaltyRate: parseNumber(row['Royalty Rate']),
    royaltyMonth: row['Royalty Month'] || null,
    royaltyPayDate: row['Royalty Pay Date'] || null,
    invoiceNumber: row['Invoice Number'] || null,
    collection: row.Collection || null,
    salesTerritory: row['Sales Territory'] || null,
    sourceRow,
  };
}

/** The same whenever the statement is read. */
export function createTransactionId(row: StatementRow, channel: Channel): string {
  const invoice = row['Invoice Number']?.trim();
  if (invoice) return `getty-${channel}-${invoice}`;
  const identity = [
    channel, row['Contract ID'], row['Royalty Month'], row['Sales Date'] ?? row['Invoice Date'], row['Asset Number'],
    row['Product Type'], row['Sales Territory'],
  ];
  return `getty-${channel}-${createHash('sha256').update(identity.join('|')).digest('hex')}`;
}

/**
 * One invoice can name several items, and an item several times: every row is a sale of its own. The lowest item keeps
 * the invoice's id, unless a sale of another contract has it, whose statement of this month is not at hand.
 */
function keepApart(transactions: RawEarningsTransaction[], findStored: FindStored): RawEarningsTransaction[] {
  const names = new Set(transactions.map(nameStatement));
  const firstItems = new Map<unknown, string>();
  for (const transaction of transactions) {
    const item = getAssetNumber(transaction);
    const first = firstItems.get(transaction.transactionId) ?? item;
    firstItems.set(transaction.transactionId, byNumber.compare(item, first) < 0 ? item : first);
  }
  for (const transaction of transactions) {
    const stored = findStored(String(transaction.transactionId));
    const isOfMonth = stored && getStatement(stored) === getStatement(transaction);
    if (isOfMonth && !names.has(nameStatement(stored))) firstItems.delete(transaction.transactionId);
  }
  const counts = new Map<string, number>();
  return transactions.map(transaction => {
    const item = getAssetNumber(transaction);
    const isFirst = item === firstItems.get(transaction.transactionId);
    const id = isFirst ? String(transaction.transactionId) : `${transaction.transactionId}-${item}`;
    const count = (counts.get(id) ?? 0) + 1;
    counts.set(id, count);
    return { ...transaction, transactionId: count > 1 ? `${id}-${count}` : id };
  });
}

/** An invoice can come again in a later month, with a refund: that is no new version of its sale. */
function addMonth(transaction: RawEarningsTransaction, findStored: FindStored): RawEarningsTransaction {
  const id = String(transaction.transactionId);
  const [month, storedMonth] = [transaction, findStored(id)].map(getStatement);
  const isOther = month && storedMonth && month !== storedMonth;
  return isOther ? { ...transaction, transactionId: `${id}-${month}` } : transaction;
}

/** The month of the statement on which a sale stands, YYYY-MM: the sale itself can be older. */
export function getStatement(sale: RawEarningsTransaction | null): string | null {
  return parseRoyaltyMonth(sale?.royaltyMonth as string)?.slice(0, 'YYYY-MM'.length) ?? null;
}

function getAssetNumber({ sourceRow }: RawEarningsTransaction): string {
  return (sourceRow as StatementRow)['Asset Number']?.trim() ?? '';
}

/** Point or comma begins the decimals; where both stand, the last one. */
export function parseNumber(value = ''): number | null {
  const text = value.trim();
  const isCommaLast = text.lastIndexOf(',') > text.lastIndexOf('.');
  const hasThousands = text.includes(',') && text.includes('.');
  const digits = hasThousands ? text.replaceAll(isCommaLast ? '.' : ',', '') : text;
  const number = Number(digits.replace(',', '.'));
  return text !== '' && Number.isFinite(number) ? number : null;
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
