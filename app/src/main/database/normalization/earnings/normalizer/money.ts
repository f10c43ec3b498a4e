import { readAmount, readCurrency } from '../../../../common/amounts.ts';

/** Reads "$1,234.56" as 1234.56: a comma only ever separates thousands. */
export function parseMoney(value: unknown): number | null {
  if (typeof value === 'number') return Number.isFinite(value) ? value : null;
  return readAmount(String(value ?? ''), 'point');
}

export function normalizeCurrencyCode(value: unknown): string | null {
  const code = String(value ?? '').trim().toUpperCase();
  return /^[A-Z]{3}$/.test(code) ? code : null;
}

/** Where only the sign tells the currency, every dollar is a US dollar. */
export function currencyFromMoneyText(value: unknown): string | null {
  if (typeof value !== 'string') return null;
  return value.includes('$') ? 'USD' : readCurrency(value);
}
