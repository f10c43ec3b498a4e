/*
 * Reads Pond5's price; the currency is taken from the price text, not from the amount's field, so
 * an amount can stand without a currency.
 */
import { currencyFromMoneyText } from '../../earnings/normalizer/money.ts';
import { toNumber, toTextValue, type RawRecord } from './generalHelpers.ts';

export interface Price {
  price_amount: number | null;
  price_currency: string | null;
  price_text: string | null;
}

export function getPond5Price(raw: RawRecord): Price {
  const text = toTextValue(raw.priceText);
  return {
    price_amount: toNumber(raw.price),
    price_currency: currencyFromMoneyText(text),
    price_text: text,
  };
}
