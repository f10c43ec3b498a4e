import { parseJson, readFirst, toRecord, toText } from './assetDb/helpers.ts';

/**
 * The keywords of an item, as its column holds them: a list as the agency gave it, some with a record for each keyword,
 * or a text with commas.
 */
export function parseKeywords(stored: string | null): string[] {
  const value = parseJson(stored);
  const list = Array.isArray(value) ? value : value === null ? (stored ?? '').split(',') : [];
  return list.map(readKeyword).filter(keyword => keyword !== '');
}

function readKeyword(value: unknown): string {
  return toText(typeof value === 'object' ? readFirst(toRecord(value), ['name', 'text', 'value']) : value);
}
