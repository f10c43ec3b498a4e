import { t } from '../shell/translations.ts';
import { formatNumber } from './formats.ts';

/** A text that counts something. That for a single one has the same key with "One" behind it. */
export function writeCount(key: string, count: number, values: Record<string, string> = {}): string {
  return t(count === 1 ? `${key}One` : key, { count: formatNumber(count), ...values });
}
