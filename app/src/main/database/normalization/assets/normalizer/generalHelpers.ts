import { toRecord, type RawRecord } from '../../../assetDb/helpers.ts';

export { readFirst, type RawRecord } from '../../../assetDb/helpers.ts';

const DECIMAL_NUMBER = /^[+-]?(\d+\.?\d*|\.\d+)(e[+-]?\d+)?$/i;

export function hasOwn(record: object | null | undefined, key: string): boolean {
  return record !== null && record !== undefined && Object.hasOwn(record, key);
}

export function nullIfEmpty(value: unknown): unknown {
  if (value === null || value === undefined) return null;
  return typeof value === 'string' && value.trim() === '' ? null : value;
}

/** For text columns: the text as it stands, a number as its text, null for what is blank, a list or a record. */
export function toTextValue(value: unknown): string | null {
  const present = nullIfEmpty(value);
  return present === null || typeof present === 'object' ? null : String(present);
}

/** For comparing words of an agency's vocabulary; empty when there is none. */
export function toWord(value: unknown): string {
  return (toTextValue(value) ?? '').trim().toLowerCase();
}

export function toNumber(value: unknown): number | null {
  const isNumberText = typeof value === 'string' && DECIMAL_NUMBER.test(value.trim());
  const number = isNumberText ? Number(value) : value;
  return typeof number === 'number' && Number.isFinite(number) ? number : null;
}

/** A fraction is cut off. */
export function toInteger(value: unknown): number | null {
  const number = toNumber(value);
  return number === null ? null : Math.trunc(number);
}

export function toNullableBoolean(value: unknown): boolean | null {
  if (value === true || value === 1 || value === '1') return true;
  if (value === false || value === 0 || value === '0') return false;
  if (typeof value !== 'string') return null;
  const word = value.trim().toLowerCase();
  if (['true', 'yes', 'y'].includes(word)) return true;
  return ['false', 'no', 'n'].includes(word) ? false : null;
}

export function arrayToJsonText(list: unknown[]): string {
  return JSON.stringify(list);
}

/** The agency's record of an item or a transaction; only a text that is no JSON fails. */
export function parseRawJson(rawJson: unknown, subject = 'asset'): RawRecord {
  if (typeof rawJson !== 'string') return toRecord(rawJson);
  try {
    return toRecord(JSON.parse(rawJson));
  } catch (error) {
    throw new Error(`Could not parse ${subject} raw_json: ${(error as Error).message}`, { cause: error });
  }
}
