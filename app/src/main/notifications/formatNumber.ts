import { LOCALES } from '../../shared/application.ts';
import { getLanguage } from '../common/translations.ts';

/** As the pages write it, with both decimals or none: 1,250 or 12.50. */
export function formatNumber(value: number): string {
  const decimals = Number.isInteger(value) ? 0 : 2;
  const options = { minimumFractionDigits: decimals, maximumFractionDigits: decimals };
  return value.toLocaleString(LOCALES[getLanguage()], options);
}
