/**
 * Rows of `earnings` that somebody paid for. Refunds, taxes and payouts count in the totals, but they are no sales;
 * agencies without transaction types report sales only.
 */
export const IS_SALE = `
  earnings_usd > 0
  AND LOWER(COALESCE(transaction_type, '')) NOT IN (
    'adjustment', 'refund', 'withholding', 'tax', 'payment', 'payout'
  )`;
