import { readAmount } from '../../common/amounts.ts';
import { parseJson, toRecord } from '../../database/assetDb/helpers.ts';

/** Reads "$3,350.35" and "3.350,35 €" as 3350.35, and a text without an amount as 0. */
export function parseMoneyValue(value: unknown): number {
  // A bare number was stored as one: only a text for people separates thousands.
  const amount = Number(value);
  return Number.isFinite(amount) ? amount : readAmount(String(value), 'unknown') ?? 0;
}

/** The record that a JSON text holds; an empty one when it holds none. */
export function parseRawJson(text: unknown): Record<string, unknown> {
  return toRecord(parseJson(text));
}
