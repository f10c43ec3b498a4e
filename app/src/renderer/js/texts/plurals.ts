import { t } from '../shell/translations.ts';
import { formatNumber } from './formats.ts';

/** The text for a single one has the same key with "One" behind it. */
export function keyFor(key: string, count: number): string {
  return count === 1 ? `${key}One` : key;
}

/** A text that counts something. */
export function writeCount(key: string, count: number, values: Record<string, string> = {}): string {
  return t(keyFor(key, count), { count: formatNumber(count), ...values });
}
