import { parseDateText } from '../../../assetDb/helpers.ts';

const LEADING_DAY = /^\d{4}-\d{2}-\d{2}/;
const ZONE = /\d\s*z\b|\b(?:ut|utc|gmt|[ecmp][sd]t)\b|:\d{2}\S*(?:\s*[ap]m)?\s*[+-]\d/i;

/** The calendar day (YYYY-MM-DD) that a text names, wherever the computer stands; of an instant, its day in UTC. */
export function normalizeDateOnly(value: unknown): string | null {
  if (typeof value === 'string' && LEADING_DAY.test(value)) return value.slice(0, 10);
  const hasNoZone = typeof value === 'string' && !ZONE.test(value);
  return normalizeTimestamp(hasNoZone ? `${value} UTC` : value)?.slice(0, 10) ?? null;
}

/** An instant as UTC ISO 8601 text with milliseconds; a text without a zone is local time, a bare ISO day is UTC. */
export function normalizeTimestamp(value: unknown): string | null {
  const time = typeof value === 'string' ? parseDateText(value) : value;
  if (typeof time !== 'number') return null;
  const instant = new Date(time);
  if (Number.isNaN(instant.getTime())) return null;
  const text = instant.toISOString();
  // Years beyond 9999 have a longer form, which would not sort with the others.
  return text.length === 24 ? text : null;
}
