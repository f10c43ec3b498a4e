/** How the amounts and counts that people read become numbers: one rule for each way of writing them. */

/** Which of point and comma begins the decimals. */
type DecimalMark =
  /**
   * Always the point: "1,234.50", and "0.250" is a quarter. A comma that can't separate thousands ("12,50") shows that the
   * site writes in another way than we know: such a text is not read, as 12.50 could become 1250.
   */
  | 'point'
  /** The last mark in the number, be it a point or a comma: "12,5" and "12.5", and "0,250" is a quarter. */
  | 'last'
  /**
   * It depends on the account's language, which we don't know: "1,234.50" or "1.234,50". A mark that stands several times,
   * or once with three digits behind it ("3.350 €"), separates thousands.
   */
  | 'unknown';

/** A minus sign or an opening bracket right before the number or its currency: not the hyphen of "Pre-tax 12.50". */
const MINUS = /[-−–(]\s*(?:[A-Z]{1,3}\s?)?\p{Sc}?\s*$/u;

/** What a number with a decimal point can't have: a comma without three digits behind it, or a mark behind the point. */
const NOT_WITH_POINT = /,(?!\d{3}(?!\d))|\..*[.,]/;

const NUMBER = /\d{1,3}(?:[\s'’]\d{3}(?!\d))+(?:[.,]\d+)?|\d+(?:[.,]\d+)*|[.,]\d+/;

/** Programs write tiny amounts as "9.5E-05". */
const EXPONENT = /^e[-+]?\d{1,2}\b/i;

/** The first number in the text, negative after a minus sign or an opening parenthesis; null when it can't be read. */
export function readAmount(text: string, decimalMark: DecimalMark): number | null {
  const match = NUMBER.exec(text);
  if (!match) return null;
  const digits = match[0].replace(/[\s'’]/g, '');
  if (decimalMark === 'point' && NOT_WITH_POINT.test(digits)) return null;
  const end = findDecimals(digits, decimalMark);
  const [whole, decimals] = [digits.slice(0, end), digits.slice(end)].map(part => part.replace(/\D/g, ''));
  const [exponent = ''] = EXPONENT.exec(text.slice(match.index + match[0].length)) ?? [];
  const amount = Number(`${whole}.${decimals}${exponent}`);
  return MINUS.test(text.slice(0, match.index)) ? -amount : amount;
}

/** The currencies that agencies pay in. A dollar sign of another country ("CA$") is none of them. */
export function readCurrency(text: string): string | null {
  if (/USD|US\$|(?<![a-z])\$/i.test(text)) return 'USD';
  if (/€|EUR/i.test(text)) return 'EUR';
  return /£|GBP/i.test(text) ? 'GBP' : null;
}

/** The currency that an amount names, as its code. Null where it names none, or one by a sign that several have, such as "kr". */
export function readNamedCurrency(text: string): string | null {
  const [code] = /(?<!\p{L})[A-Z]{3}(?!\p{L})/u.exec(text) ?? [];
  if (code) return code;
  if (/(?<!\p{L})(?:JP)?[¥￥]|円/u.test(text)) return 'JPY';
  return /zł/i.test(text) ? 'PLN' : readCurrency(text);
}

/** The currency of a balance, as its code. A text without any currency means dollars; null for a sign that tells none. */
export function readBalanceCurrency(text: string): string | null {
  return readNamedCurrency(text) ?? (/\p{Sc}|(?<!\p{L})\p{L}{1,3}(?!\p{L})/u.test(text) ? null : 'USD');
}

/**
 * The first whole number in the text, whatever separates its thousands; null when there is none. It uses nothing from
 * around it, so that it can run in a page too.
 */
export function readCount(text: string): number | null {
  const [digits] = /\d+(?:[.,'’\s]\d{3}(?!\d))*/.exec(text) ?? [];
  return digits === undefined ? null : Number(digits.replace(/\D/g, ''));
}

/** Where the decimals begin; the end of the digits when there are none. */
function findDecimals(digits: string, decimalMark: DecimalMark): number {
  const first = decimalMark === 'point' ? digits.indexOf('.') : digits.search(/[.,]\d*$/);
  const separatesThousands = decimalMark === 'unknown' && isThousandsMark(digits, first);
  return first === -1 || separatesThousands ? digits.length : first;
}

function isThousandsMark(digits: string, position: number): boolean {
  const before = digits.slice(0, position);
  if (before.includes(digits[position]!)) return true;
  // "1,234" but not "0,125"; after another separator it can only be the decimal mark.
  return digits.length - position === 4 && /^0*[1-9]\d*$/.test(before);
}
