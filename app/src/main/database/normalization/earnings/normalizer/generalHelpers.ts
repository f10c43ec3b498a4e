import { parseRawJson as parseRecord, type RawRecord } from '../../assets/normalizer/generalHelpers.ts';

export { hasOwn, nullIfEmpty, type RawRecord } from '../../assets/normalizer/generalHelpers.ts';

export function parseRawJson(rawJson: unknown): RawRecord {
  return parseRecord(rawJson, 'earnings');
}
