import { addresses } from '../../addresses.ts';
import { info, warn } from '../../logger.ts';
import { type Clock, systemClock } from '../clock.ts';
import { pollPage } from '../pageLoading.ts';
import type { DateRange, RawEarningsTransaction } from '../records.ts';
import type { ScrapePage } from '../scrapeWindow.ts';
import { loadPage, requireSameHost } from './page.ts';

const STEP = 'other payments';
/** The page fills its table after it has loaded, and says nowhere that it is done. */
const ROWS_SETTLED_MS = 500;
const NO_ROWS_SETTLED_MS = 5000;
const TABLE_TIMEOUT_MS = 30_000;
const TABLE_INTERVAL_MS = 100;

const READ_TABLE = `(() => {
  const read = (row, name) => row.querySelector('[data-t="' + name + '"]')?.textContent.trim() ?? '';
  return {
    status: performance.getEntriesByType('navigation')[0]?.responseStatus ?? 0,
    language: document.documentElement.lang || navigator.language,
    rows: Array.from(document.querySelectorAll('[data-t="insights-other-payments-table-row"]'), row => ({
      dateText: read(row, 'insights-other-payments-table-row-date'),
      paymentType: read(row, 'insights-other-payments-transaction-type'),
      amountText: read(row, 'insights-other-payments-table-row-amount'),
    })),
  };
})()`;

interface PaymentRow {
  dateText: string;
  paymentType: string;
  amountText: string;
}

interface PaymentTable {
  /** The HTTP status of the page. */
  status: number;
  language: string;
  rows: PaymentRow[];
}

interface PaymentType {
  /** Stands for the item that such a payment doesn't have. */
  assetId: string;
  productType: string;
  title: string;
}

/** The payments that belong to no item, as transactions. */
export async function loadOtherPaymentsRange(
  scrapeWindow: ScrapePage, { startDate, endDate }: DateRange, clock = systemClock,
): Promise<RawEarningsTransaction[]> {
  const page = `${addresses.agencies.adobe.contributor}/insights/other-payments`;
  const url = `${page}?start_date=${startDate}&end_date=${endDate}&time_range=day`;
  info(`[adobe] Loading other payments: ${startDate} → ${endDate}`);
  await loadPage(scrapeWindow, url, STEP);
  const table = await readSettledTable(scrapeWindow, clock);
  requireSameHost(scrapeWindow, url, STEP);
  if (table.status >= 400) throw new Error(`Adobe Stock ${STEP}: the site answered with status ${table.status}.`);
  const payments = buildOtherPayments(table);
  info(`[adobe] Other payments range returned ${payments.length} payment(s).`);
  return payments;
}

async function readSettledTable(scrapeWindow: ScrapePage, clock: Clock): Promise<PaymentTable> {
  let lastText = '';
  let unchangedSince = clock.now();
  const look = async (): Promise<PaymentTable | null> => {
    const table = await scrapeWindow.runScript<PaymentTable>(READ_TABLE);
    const text = JSON.stringify(table.rows);
    if (text !== lastText) unchangedSince = clock.now();
    lastText = text;
    const settledMs = table.rows.length > 0 ? ROWS_SETTLED_MS : NO_ROWS_SETTLED_MS;
    return clock.now() - unchangedSince >= settledMs ? table : null;
  };
  const table = await pollPage(look, { ...clock, timeoutMs: TABLE_TIMEOUT_MS, intervalMs: TABLE_INTERVAL_MS });
  if (!table) throw new Error(`Adobe Stock ${STEP}: the table did not stop changing.`);
  return table;
}

export function buildOtherPayments({ rows, language }: Omit<PaymentTable, 'status'>): RawEarningsTransaction[] {
  // Payments can be alike in everything; counted in table order, each keeps its key in every read.
  const occurrences = new Map<string, number>();
  return rows.flatMap((row, index) => {
    const { dateText, paymentType, amountText } = row;
    const saleDate = readDate(dateText, language);
    const amount = readAmount(amountText);
    const currencyCode = readCurrency(amountText);
    if (saleDate === null || amount === null || currencyCode === null) {
      warn('[adobe] Skipping malformed other-payment row:', { index, ...row, saleDate, amount, currencyCode });
      return [];
    }
    const { assetId, productType, title } = normalizePaymentType(paymentType);
    const signature = [saleDate, productType, amount, currencyCode].join('|');
    const occurrence = (occurrences.get(signature) ?? 0) + 1;
    occurrences.set(signature, occurrence);
    return {
      transactionKey: `adobe-other-payment:${signature}:${occurrence}`,
      id: assetId,
      saleDate,
      transactionType: productType,
      productType,
      license: productType,
      originalName: title,
      commissionAmount: amount,
      commission: { amount, currency_code: currencyCode },
      currencyCode,
      adobeOtherPayment: true,
      adobePaymentLabel: paymentType,
      adobeAmountLabel: amountText,
      adobeDateLabel: dateText,
    };
  });
}

export function normalizePaymentType(value = ''): PaymentType {
  const label = value.trim();
  const words = label.toLowerCase();
  if (words.includes('firefly')) {
    const title = 'Firefly Contributor Bonus';
    return { assetId: '__adobe_firefly_contributor_bonus__', productType: 'ai_training', title };
  }
  if (words.includes('free collection')) {
    return { assetId: '__adobe_free_collection_payout__', productType: 'free_collection', title: 'Free collection payout' };
  }
  return { assetId: '__adobe_other_payment__', productType: 'other_payment', title: label || 'Adobe other payment' };
}

/** Reads an amount in any of the account's number formats: "US$1,234.56", "1.234,56 €", "(US$2.00)". */
export function readAmount(text: string): number | null {
  const isNegative = /^\D*[-−(]/.test(text);
  const digits = text.replace(/[^\d.,]/g, '');
  const decimalMark = findDecimalMark(digits);
  const [whole = '', fraction = ''] = decimalMark ? digits.split(decimalMark) : [digits];
  const amount = Number.parseFloat(`${whole.replace(/[.,]/g, '')}.${fraction}`);
  if (!Number.isFinite(amount)) return null;
  return isNegative ? -amount : amount;
}

/** The last separator, unless it marks thousands. */
function findDecimalMark(digits: string): string | null {
  const [, before = '', mark = null, after = ''] = /^(.*)([.,])(\d*)$/.exec(digits) ?? [];
  if (mark === null || before.includes(mark)) return null;
  // "1,234" but not "0,125"; after another separator it can only be the decimal mark.
  const marksThousands = after.length === 3 && /^0*[1-9]\d*$/.test(before);
  return marksThousands ? null : mark;
}

export function readCurrency(text: string): string | null {
  if (/US\$|USD/i.test(text)) return 'USD';
  if (/€|EUR/i.test(text)) return 'EUR';
  return /£|GBP/i.test(text) ? 'GBP' : null;
}

/** The written date and time taken as UTC: the payment keeps its day wherever the computer stands. */
export function readDate(text: string, language: string): string | null {
  const parts = /(\d{1,4})\D(\d{1,2})\D(\d{1,4})(?:\D+(\d{1,2})\D(\d{1,2})(?:\D(\d{1,2}))?)?/.exec(text);
  if (!parts) return null;
  const [a, b, c, hour, minute, second] = parts.slice(1).map(part => Number(part ?? 0));
  const [month, day] = parts[1].length === 4 ? [b, c] : orderMonthAndDay(a, b, language);
  const year = parts[1].length === 4 ? a : c < 100 ? 2000 + c : c;
  const date = new Date(Date.UTC(year, month - 1, day, hour, minute, second));
  return Number.isNaN(date.getTime()) ? null : date.toISOString();
}

function orderMonthAndDay(a: number, b: number, language: string): [month: number, day: number] {
  if (a > 12) return [b, a];
  if (b > 12) return [a, b];
  return /^en-us(-|$)/i.test(language) ? [a, b] : [b, a];
}
