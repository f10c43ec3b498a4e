import { parseJson } from '../../database/assetDb/helpers.ts';

/** Some agencies write that they have no value. */
const NO_VALUE = /^\s*(?:null|undefined)?\s*$/i;

/** Zero is a value. */
function isPresent(value: unknown): boolean {
  return value !== null && value !== undefined && !NO_VALUE.test(String(value));
}

export function firstValue<Value>(...values: Value[]): NonNullable<Value> | null {
  return (values.find(isPresent) as NonNullable<Value> | undefined) ?? null;
}

export function hasExportValue(value: unknown): boolean {
  if (Array.isArray(value)) return value.length > 0;
  return typeof value === 'object' ? value !== null : isPresent(value);
}

/** The value of a stored JSON text; a text that is none stands for itself. */
export function parseStored(text: string | null): unknown {
  const value = parseJson(text);
  return value === null && text !== 'null' ? text : value;
}
