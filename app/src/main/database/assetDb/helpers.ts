import { createHash } from 'node:crypto';

/** What an agency's reader gave; the keys are the agency's or the reader's own. */
export type RawRecord = Record<string, unknown>;

const EXPLICIT_ID_FIELDS = [
  'transactionKey', 'transaction_key', 'sourceTransactionId', 'source_transaction_id', 'transactionId',
  'transaction_id', 'saleId', 'sale_id', 'orderId', 'order_id',
];
const SOURCE_ASSET_ID_FIELDS = ['sourceAssetId', 'source_asset_id', 'assetId', 'asset_id', 'itemId', 'item_id', 'id'];
const IDENTITY_DATE_FIELDS = ['saleDate', 'sale_date', 'transactionDate', 'transaction_date', 'date'];
const SALE_DATE_FIELDS = [...IDENTITY_DATE_FIELDS, 'createdAt', 'created_at'];
const IDENTITY_FIELDS = [
  ['id'],
  SOURCE_ASSET_ID_FIELDS,
  IDENTITY_DATE_FIELDS,
  ['transactionType', 'transaction_type', 'type'],
  ['license', 'licenseType', 'license_type'],
  ['originalName', 'original_name', 'filename'],
];
const UPLOAD_DATE_FIELDS = [
  'sourceCreatedAt', 'creationDate', 'dateUploaded', 'uploadDate', 'createdAt', 'created_at', 'uploadedDate', 'onlineDate',
];

const LATEST_CALENDAR_TIME = 8.64e15;

/** Milliseconds since 1970 in UTC of a date value as the agencies give them, or null. */
export function valueToTimestamp(value: unknown): number | null {
  if (typeof value === 'number') return numberToTimestamp(value);
  if (typeof value !== 'string') return null;
  const text = value.trim();
  if (/^\d+(\.\d+)?$/.test(text)) return numberToTimestamp(Number(text));
  return parseDateText(isBareDay(text) ? `${text} UTC` : text);
}

/** Milliseconds since 1970 in UTC of a date in words or numbers, or null. */
export function parseDateText(text: string): number | null {
  // The engine takes the first number for the month. But where points stand between them ("8.11.2025"), it is the day.
  const written = text.replace(/^(\d{1,2})\.\s*(0?\d|1[0-2])\.\s*(?=\d{4})/, '$2/$1/');
  // From a text with a single number, such as "Pending 3", the engine would make up a day of the year 2001.
  const time = /\d\D+\d/.test(text) ? Date.parse(written) : Number.NaN;
  return Number.isNaN(time) ? null : time;
}

export function getTransactionSaleDate(transaction: RawRecord): string | null {
  const value = readFirst(transaction, SALE_DATE_FIELDS);
  const time = valueToTimestamp(value);
  return time === null ? toText(value) || null : new Date(time).toISOString();
}

/** The identity of a transaction within its agency: the same when the transaction is read again. */
export function createEarningsTransactionKey(transaction: RawRecord): string {
  const explicitId = toText(readFirst(transaction, EXPLICIT_ID_FIELDS));
  if (explicitId) return `source:${explicitId}`;
  const identity = IDENTITY_FIELDS.map(fields => toText(readFirst(transaction, fields))).join('|');
  return createHash('sha256').update(identity).digest('hex');
}

export function getTransactionSourceAssetId(transaction: RawRecord): string {
  return toText(readFirst(transaction, SOURCE_ASSET_ID_FIELDS));
}

/** The upload date of a portfolio item as its record holds it, or null. */
export function getRawAssetSourceDate(asset: unknown): unknown {
  return readFirst(toRecord(asset), UPLOAD_DATE_FIELDS);
}

/** The value that a stored JSON text holds, or null when it holds none. */
export function parseJson(text: unknown): unknown {
  if (typeof text !== 'string') return null;
  try {
    return JSON.parse(text);
  } catch {
    return null;
  }
}

/** The record that a stored JSON text holds; an empty one when it holds none. */
export function parseRecord(text: unknown): RawRecord {
  return toRecord(parseJson(text));
}

/**
 * The first value that is neither null nor absent; `a.b` is the key b of the record under a.
 * A blank text is present and ends the search.
 */
export function readFirst(record: RawRecord, keys: readonly string[] = []): unknown {
  for (const key of keys) {
    const value = key.includes('.') ? readNested(record, key) : record[key];
    if (value !== null && value !== undefined) return value;
  }
  return null;
}

/** Trimmed text of a value of a raw record; empty when there is none. */
export function toText(value: unknown): string {
  if (value === null || value === undefined) return '';
  return (typeof value === 'object' ? JSON.stringify(value) : String(value)).trim();
}

/** The first value that is not blank. Raw records may hold numbers where a text is meant. */
export function firstText(...values: unknown[]): string | null {
  return values.map(toText).find(text => text !== '') ?? null;
}

/** The name of Adobe Stock's contributor is part of an address: "Ada%20Example". */
export function decodeName(name: string): string {
  try {
    return decodeURIComponent(name);
  } catch {
    return name;
  }
}

/**
 * A raw value for a column of any type. Bound as a number, 5 would reach a TEXT column as "5.0"; bound as text it
 * becomes a number again in a numeric column.
 */
export function toColumnValue(value: unknown): unknown {
  return Number.isFinite(value) ? String(value) : (value ?? null);
}

/** True for a record or a list. */
export function isStructure(value: unknown): value is RawRecord {
  return typeof value === 'object' && value !== null;
}

/** The value when it is a record or a list, else an empty record. */
export function toRecord(value: unknown): RawRecord {
  return isStructure(value) ? value : {};
}

function readNested(record: RawRecord, path: string): unknown {
  return path.split('.').reduce<unknown>((value, key) => toRecord(value)[key], record);
}

function numberToTimestamp(value: number): number | null {
  if (value > LATEST_CALENDAR_TIME) return null;
  if (value > 1e11) return value;
  return value > 1e9 ? value * 1000 : null;
}

/** "Mar 5, 2024" means that day everywhere, as 2024-03-05 does; read as local time it could become the day before. */
function isBareDay(text: string): boolean {
  return !text.includes(':') && !/^\d{4}-\d{2}/.test(text);
}
