import { info, warn } from '../../../platform/logger.ts';
import { readAmount, readNamedCurrency } from '../../common/amounts.ts';
import { systemClock } from '../../common/clock.ts';
import type { AdobeSale } from '../../database/normalization/agencies/adobe.ts';
import type { DateRange, RawEarningsTransaction } from '../../database/records.ts';
import { openPage } from '../pages/openPage.ts';
import { lookInPage } from '../pages/pageScript.ts';
import type { PageTools } from '../pages/pageTools.ts';
import type { ScrapePage } from '../pages/scrapeWindow.ts';
import { readSiteDate } from '../pages/siteDates.ts';
import type { LackingSales, SalesAnswer } from '../sales/answers.ts';
import { site } from './page.ts';

/** The site can draw the rows, or their texts, so long after its answers. */
const LATE_ROWS_MS = 5000;

type PaymentTable = NonNullable<ReturnType<typeof readTable>>;

/** The payments that belong to no item, as transactions. */
export async function loadOtherPaymentsRange(
  scrapeWindow: ScrapePage, { startDate, endDate }: DateRange, clock = systemClock,
): Promise<Pick<SalesAnswer, 'sales' | 'lacking'>> {
  const table = await openPage(scrapeWindow, site, {
    step: 'other payments',
    address: `/insights/other-payments?start_date=${startDate}&end_date=${endDate}&time_range=day`,
    find: () => lookInPage(scrapeWindow, readTable),
    isBlank: ({ rows }) => rows.length === 0,
    getSettledMs: ({ rows }) => (rows.length > 0 && rows.every(row => Object.values(row).every(Boolean)) ? 0 : LATE_ROWS_MS),
    failure: 'Adobe Stock other payments: the table did not load to its end.',
    clock,
  });
  info(`[adobe] Other payments ${startDate} → ${endDate}: ${table.rows.length} row(s)`);
  return buildOtherPayments(table, endDate);
}

/** Runs in the page. Null when there are cells without rows, or rows without some cells: they are still to come, or the page has changed. */
function readTable(page: PageTools) {
  const select = (name: string): string => `[data-t="insights-other-payments-${name}"]`;
  const read = (row: Element, name: string): string => page.shownText(select(name), row) ?? '';
  const rows = page.findAllShown(select('table-row'));
  const cells = ['table-row-date', 'transaction-type', 'table-row-amount'].map(name => [...document.querySelectorAll(select(name))]);
  // Without payments, there can be an empty row out of sight, to be copied for each.
  const hasOtherRows = rows.length === 0 && cells.every(column => column.some(({ textContent }) => textContent?.trim()));
  // A single payment can lack a cell, as while it is still to come.
  const lacksCells = rows.length > 1 && cells.some(column => column.length === 0);
  if (hasOtherRows || lacksCells) return null;
  return {
    language: document.documentElement.lang || navigator.language,
    rows: rows.map(row => ({
      dateText: read(row, 'table-row-date'),
      // Its capitals can be a matter of style.
      paymentType: page.text(select('transaction-type'), row) ?? '',
      amountText: read(row, 'table-row-amount'),
    })),
  };
}

export function buildOtherPayments({ rows, language: named }: PaymentTable, lastDay: string): Pick<SalesAnswer, 'sales' | 'lacking'> {
  // The agencies' windows ask for American English, and a page can call it just "en", or "en_US".
  const language = named.replace(/^en$/i, 'en-US').replaceAll('_', '-');
  // Payments can be alike in everything; counted in table order, each keeps its key in every read.
  const occurrences = new Map<string, number>();
  const sales: RawEarningsTransaction[] = [];
  const lacking: LackingSales[] = [];
  for (const row of rows) {
    const { dateText, paymentType, amountText } = row;
    const saleDate = readSiteDate(dateText, language);
    const amount = readAmount(amountText, 'unknown');
    const currencyCode = readNamedCurrency(amountText) ?? (isInKronor(amountText, language) ? 'SEK' : null);
    const { assetId, productType, title } = normalizePaymentType(paymentType);
    if (saleDate === null || amount === null || currencyCode === null) {
      warn('[adobe] Skipping malformed other-payment row:', row);
      const what = saleDate?.slice(0, 'YYYY-MM-DD'.length) ?? lastDay.slice(0, 'YYYY'.length);
      const reason = `a row can’t be read: ${dateText} ${amountText}`.replace(/\d/g, '9');
      // A payment that is still to come has a word in place of its date, or no amount.
      if (amountText && !/^\D+$/.test(dateText)) lacking.push({ what, ...(saleDate === null && { file: assetId }), reason });
      continue;
    }
    const signature = [saleDate, productType, amount, currencyCode].join('|');
    const occurrence = (occurrences.get(signature) ?? 0) + 1;
    occurrences.set(signature, occurrence);
    sales.push({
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
    } satisfies AdobeSale);
  }
  return { sales, lacking };
}

/** Several countries have a "kr". A page means that of its own language. */
function isInKronor(amountText: string, language: string): boolean {
  return /^sv\b/i.test(language) && /\bkr\b/i.test(amountText);
}

/** They stand where sales have their licence. */
export const PAYMENT_TYPES = ['ai_training', 'free_collection', 'other_payment'];

/** `assetId` stands for the item that such a payment doesn't have. */
export function normalizePaymentType(value = ''): { assetId: string; productType: string; title: string } {
  const label = value.trim();
  if (/firefly/i.test(label)) {
    return { assetId: '__adobe_firefly_contributor_bonus__', productType: 'ai_training', title: 'Firefly Contributor Bonus' };
  }
  if (/free collection/i.test(label)) {
    return { assetId: '__adobe_free_collection_payout__', productType: 'free_collection', title: 'Free collection payout' };
  }
  return { assetId: '__adobe_other_payment__', productType: 'other_payment', title: label || 'Adobe other payment' };
}
