import { parseRawJson as parseRecord, type RawRecord } from '../../assets/normalizer/generalHelpers.ts';

export {
  hasOwn,
  nullIfEmpty,
  readFirst,
  toWord,
  type RawRecord,
} from '../../assets/normalizer/generalHelpers.ts';

/** The agency's record of a transaction; only a text that is no JSON fails. */
export function parseRawJson(rawJson: unknown): RawRecord {
  return parseRecord(rawJson, 'earnings');
}
