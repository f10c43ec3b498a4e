import { info, warn } from '../../../platform/logger.ts';
import { addDays } from '../../../shared/calendar.ts';
import { readAmount, readCurrency } from '../../common/amounts.ts';
import { systemClock } from '../../common/clock.ts';
import type { DateRange, RawEarningsTransaction, UnreadPeriod } from '../../database/records.ts';
import { openPage } from '../pages/openPage.ts';
import { createSettledLook } from '../pages/pageLoading.ts';
import { lookInPage } from '../pages/pageScript.ts';
import type { PageTools } from '../pages/pageTools.ts';
import type { ScrapePage } from '../pages/scrapeWindow.ts';
import { readSiteDate } from '../pages/siteDates.ts';
import type { EarningsReadOptions } from '../readers.ts';
import { placeUndated } from '../sales/unreadSales.ts';
import { getOneYearWindowStart, getYearBefore } from './earningsRanges.ts';
import { site } from './page.ts';

/** The page fills its table after it has loaded. */
const ROWS_SETTLED_MS = 500;
const NO_ROWS_SETTLED_MS = 5000;
const TABLE_TIMEOUT_MS = 30_000;

/** What payments have as their licence: the product types of `normalizePaymentType`. */
export const PAYMENT_LICENSES = ['ai_training', 'free_collection', 'other_payment'];

interface PaymentRow {
  dateText: string;
  paymentType: string;
  amountText: string;
}

interface PaymentTable {
  language: string;
  rows: PaymentRow[];
}

export interface OtherPayments {
  payments: RawEarningsTransaction[];
  /** The rows of the range that could not be read. */
  unreadPeriods: UnreadPeriod[];
}

interface PaymentType {
  /** Stands for the item that such a payment doesn't have. */
  assetId: string;
  productType: string;
  title: string;
}

/**
 * The payments that belong to no item, as transactions: always those of a year, which come on one page like those of a week.
 * So what was booked late, or could not be read before, is still found.
 */
export async function loadOtherPaymentsRange(
  scrapeWindow: ScrapePage, range: DateRange, known: readonly UnreadPeriod[] = [], clock = systemClock,
): Promise<OtherPayments> {
  const { endDate } = range;
  const [startDate] = [range.startDate, getOneYearWindowStart(endDate)].sort();
  info(`[adobe] Loading other payments: ${startDate} → ${endDate}`);
  const table = await openPage(scrapeWindow, site, {
    step: 'other payments',
    address: `/insights/other-payments?start_date=${startDate}&end_date=${endDate}&time_range=day`,
    find: createSettledLook(
      () => lookInPage(scrapeWindow, readTable),
      ({ rows }) => (rows.length > 0 ? ROWS_SETTLED_MS : NO_ROWS_SETTLED_MS),
      clock,
    ),
    timeoutMs: TABLE_TIMEOUT_MS,
    failure: 'Adobe Stock other payments: the table did not load to its end.',
    clock,
  });
  const result = buildOtherPayments(table, range, known);
  info(`[adobe] Other payments range returned ${result.payments.length} payment(s).`);
  return result;
}

/** The payments of each year of which something is stored. */
export async function loadAllPayments(
  scrapeWindow: ScrapePage, today: string, known: readonly UnreadPeriod[],
  getStoredSales: NonNullable<EarningsReadOptions['getStoredSales']>, clock = systemClock,
): Promise<OtherPayments> {
  const all: OtherPayments = { payments: [], unreadPeriods: [] };
  let year = getYearBefore(addDays(today, 1));
  do {
    const { payments, unreadPeriods } = await loadOtherPaymentsRange(scrapeWindow, year, known, clock);
    all.payments.push(...payments);
    all.unreadPeriods.push(...unreadPeriods);
    year = getYearBefore(year.startDate);
  } while (getStoredSales(year).length > 0);
  return all;
}

/** Runs in the page. Null while the page is not the site's own: an error page must not pass for a time without payments. */
function readTable(page: PageTools): PaymentTable | null {
  if (!('__react_context__' in globalThis) && !document.querySelector('[data-t]')) return null;
  const read = (row: Element, name: string): string => {
    return page.text(`[data-t="insights-other-payments-${name}"]`, row) ?? '';
  };
  const rows = Array.from(document.querySelectorAll('[data-t="insights-other-payments-table-row"]'), row => ({
    dateText: read(row, 'table-row-date'),
    paymentType: read(row, 'transaction-type'),
    amountText: read(row, 'table-row-amount'),
  }));
  return {
    language: document.documentElement.lang || navigator.language,
    // Rows without a text hold the place of others that are still to come.
    rows: rows.filter(({ dateText, paymentType, amountText }) => dateText + paymentType + amountText !== ''),
  };
}

/** `known`: what could not be read before. */
export function buildOtherPayments(
  { rows, language }: PaymentTable, { startDate, endDate }: DateRange, known: readonly UnreadPeriod[] = [],
): OtherPayments {
  // Payments can be alike in everything; counted in table order, each keeps its key in every read.
  const occurrences = new Map<string, number>();
  const unreadPeriods: UnreadPeriod[] = [];
  const payments = rows.flatMap((row, index) => {
    const { dateText, paymentType, amountText } = row;
    const saleDate = readSiteDate(dateText, language);
    const amount = readAmount(amountText, 'unknown');
    const currencyCode = readCurrency(amountText);
    if (saleDate === null || amount === null || currencyCode === null) {
      warn('[adobe] Skipping malformed other-payment row:', { index, ...row, saleDate, amount, currencyCode });
      const day = saleDate?.slice(0, 'YYYY-MM-DD'.length);
      if (!day) unreadPeriods.push(placeUndated(dateText, known, endDate));
      else if (day >= startDate) unreadPeriods.push({ period: day, shown: amountText });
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
  return { payments, unreadPeriods };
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
