import { getDatabase } from '../../database/assetDatabase.ts';
import { isStructure, parseJson } from '../../database/assetDb/helpers.ts';
import { readInSlices } from '../../database/assetDb/slices.ts';
import type { RawEarningsTransaction } from '../../database/records.ts';
import { nameStatement } from './statementRecords.ts';

const STORED_SALES = `
  SELECT id, raw_json FROM earnings WHERE agency_id = 'getty' AND id > @after ORDER BY id LIMIT @limit`;

/**
 * The rows of stored sales that their statements have no longer: the site can take a statement back, and issue it again with
 * other invoices. Only statements that were read whole count, given by month and channel, and only those with a sale.
 */
export async function findReplacedSales(
  wholeStatements: readonly string[], transactions: readonly RawEarningsTransaction[],
): Promise<number[]> {
  const isWhole = (name: string): boolean => wholeStatements.some(whole => name.startsWith(whole));
  const names = new Set(transactions.map(nameStatement).filter(isWhole));
  const ids = new Set(transactions.map(({ transactionId }) => transactionId));
  const replaced: number[] = [];
  if (names.size === 0) return replaced;
  for await (const rows of readInSlices<{ id: number; raw_json: string }>(getDatabase(), STORED_SALES)) {
    for (const { id, raw_json: rawJson } of rows) {
      const sale = parseJson(rawJson);
      if (isStructure(sale) && !ids.has(sale.transactionId) && names.has(nameStatement(sale))) replaced.push(id);
    }
  }
  return replaced;
}
