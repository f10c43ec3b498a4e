import { LOCALES } from '../../shared/application.ts';
import { getLanguage } from '../translations.ts';

/** 0 for what is no number. */
export function number(value: unknown): number {
  const converted = Number(value);
  return Number.isFinite(converted) ? converted : 0;
}

export function rounded(value: unknown, digits = 2): number {
  const factor = 10 ** digits;
  return Math.round((number(value) + Number.EPSILON) * factor) / factor;
}

/** Whether a value that was known before has now reached the threshold. */
export function crossed(previous: number | undefined, current: number, threshold: number): boolean {
  return previous !== undefined && previous < threshold && current >= threshold;
}

/** As the pages write it, with both decimals or none: 1,250 or 12.50. */
export function formatNumber(value: number): string {
  const decimals = Number.isInteger(value) ? 0 : 2;
  const options = { minimumFractionDigits: decimals, maximumFractionDigits: decimals };
  return value.toLocaleString(LOCALES[getLanguage()], options);
}
