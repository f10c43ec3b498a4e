import { toNumber, toTextValue, type RawRecord } from './generalHelpers.ts';

export interface Price {
  price_amount: number | null;
  price_currency: string | null;
  price_text: string | null;
}

const CURRENCY_SIGNS = [
  ['$', 'USD'],
  ['€', 'EUR'],
  ['£', 'GBP'],
] as const;

export function getPond5Price(raw: RawRecord): Price {
  const text = toTextValue(raw.priceText);
  return {
    price_amount: toNumber(raw.price),
    price_currency: CURRENCY_SIGNS.find(([sign]) => text?.includes(sign))?.[1] ?? null,
    price_text: text,
  };
}
