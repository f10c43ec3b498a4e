import { KEYWORD_FIELDS } from '../../shared/keywords.ts';
import { parseJson, readFirst, toRecord, toText } from './assetDb/helpers.ts';

/** SQL for how many keywords an item has, null without a list. An index holds it, so that no list is read for it. */
export const KEYWORD_COUNT = `
  CASE WHEN json_valid(keywords) AND json_type(keywords) = 'array' THEN json_array_length(keywords) END`;

/**
 * The keywords of an item, as its column holds them: a list as the agency gave it, some with a record for each keyword,
 * or a text with commas.
 */
export function parseKeywords(stored: string | null): string[] {
  const value = parseJson(stored);
  const list = Array.isArray(value) ? value : value === null ? (stored ?? '').split(',') : [];
  return list.map(readKeyword).filter(keyword => keyword !== '');
}

/** The keyword as a text; empty for a value that holds none. */
export function readKeyword(value: unknown): string {
  return toText(typeof value === 'object' ? readFirst(toRecord(value), KEYWORD_FIELDS) : value);
}
