import { normalizeDateOnly, normalizeTimestamp } from '../../assets/normalizer/dates.ts';

export { normalizeDateOnly };

/** The moment of a sale, only where the agency tells a time of day: a bare day must not become a made-up midnight. */
export function normalizeExplicitTimestamp(value: unknown): string | null {
  return typeof value === 'string' && /[T ]\d{2}:\d{2}/.test(value) ? normalizeTimestamp(value) : null;
}
