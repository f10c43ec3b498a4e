import { readAmount, readCurrency } from '../../../../common/amounts.ts';
import { readFirst, type KeysByAgency, type RawRecord } from './generalHelpers.ts';

const AMOUNT_KEYS: KeysByAgency = {
  adobe: ['commissionAmount', 'commission.amount'],
  depositphotos: ['netEarned'],
  dreamstime: ['earned'],
  getty: ['earnings', 'sourceRow.Gross Royalty in USD'],
  pond5: ['your_payout'],
  shutterstock: ['earnings'],
};
const CURRENCY_KEYS: KeysByAgency = {
  adobe: ['currencyCode', 'commission.currency_code'],
  depositphotos: ['currencyCode'],
  dreamstime: ['currencyCode'],
  pond5: ['currencyCode'],
  shutterstock: ['currencyCode'],
};

/** The amount as the agency states it, in its own currency. */
export function getOriginalEarningsAmount(agencyId: string, raw: RawRecord): number | null {
  return parseMoney(readFirst(raw, AMOUNT_KEYS[agencyId]));
}

export function getOriginalCurrency(agencyId: string, raw: RawRecord): string | null {
  // The royalty is stated in US dollars, whatever currency the row names: it must not be converted once more.
  if (agencyId === 'getty') return 'USD';
  const code = normalizeCurrencyCode(readFirst(raw, CURRENCY_KEYS[agencyId]));
  // Pond5's statement names no currency: the sign in the payout is all there is.
  return agencyId === 'pond5' ? (code ?? currencyFromMoneyText(raw.your_payout)) : code;
}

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
