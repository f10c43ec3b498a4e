import { firstText } from './assetDb/helpers.ts';
import { type PaymentName, PRESENTATIONS, type SyntheticSalePresentation } from './paymentPresentations.ts';
import { getSyntheticSalePresentation, type SyntheticSaleRow } from './syntheticSales.ts';

/** Lines of an agency's statement that no buyer paid for. Without a type a line is a sale. */
export const NON_SALE_TRANSACTION_TYPES: ReadonlySet<string> = new Set([
  'adjustment', 'refund', 'withholding', 'tax', 'payment', 'payout',
]);

/** Revenue of the whole account, which belongs to no item: earnings, but never a download. */
type AccountPayment = PaymentName | 'otherPayment';

/**
 * What a stored transaction is. The normaliser decides it once, and `earnings.sale_kind` keeps it: every figure goes by
 * that column. A transaction that was never normalised has none and counts nowhere yet.
 */
export type SaleKind = 'download' | AccountPayment | 'noSale';

/** SQL for rows of `earnings` that are revenue: downloads and account payments. */
export const IS_SALE = "sale_kind <> 'noSale'";
/** SQL for rows of `earnings` that are the sale of an item. Only an amount below zero tells some refunds from sales. */
export const IS_DOWNLOAD = "(sale_kind = 'download' AND COALESCE(earnings_usd, 0) >= 0)";

export function getSaleKind(transaction: SyntheticSaleRow & { transaction_type?: unknown }): SaleKind {
  const type = String(transaction.transaction_type ?? '').trim().toLowerCase();
  if (NON_SALE_TRANSACTION_TYPES.has(type)) return 'noSale';
  const presentation = getSyntheticSalePresentation(transaction);
  if (presentation) return PAYMENT_OF_KEY.get(presentation.key)!;
  return isOfItem(transaction) ? 'download' : 'otherPayment';
}

/** How a payment of the account is shown; null for downloads and for payments that only their agency names. */
export function getPaymentPresentation(kind: SaleKind): SyntheticSalePresentation | null {
  return kind in PRESENTATIONS ? PRESENTATIONS[kind as PaymentName] : null;
}

/** What a payment without a title is called: by its file, as its agency describes it, or by its kind. */
export function getPaymentName(
  payment: { original_filename: string | null; description?: unknown; product_type: string | null },
): string | null {
  return firstText(payment.original_filename, payment.description, payment.product_type);
}

/** Payments of the account, such as referrals and prizes, name a made-up item, or neither an item nor a file. */
function isOfItem({ asset_id, original_filename }: SyntheticSaleRow): boolean {
  const itemId = String(asset_id ?? '').trim();
  return itemId === '' ? Boolean(original_filename) : !itemId.startsWith('__');
}

const PAYMENT_OF_KEY = new Map(
  Object.entries(PRESENTATIONS).map(([name, { key }]) => [key as string, name as PaymentName]),
);
