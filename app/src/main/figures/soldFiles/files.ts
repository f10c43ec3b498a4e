import type { Database } from 'better-sqlite3';
import { createMatchKey } from '../../database/matchKey.ts';
import { getPaymentName, getPaymentPresentation, type SaleKind } from '../../database/saleKinds.ts';
import {
  createFileKeys, filterRows, getFiles, getSaleIndex, getSaleOrder, NONE, type SalesData,
} from '../../database/salesData/index.ts';

/** Which file each sale belongs to. Every kind of payment of the account stands among the files as one of its own. */
export interface SoldFiles {
  /** The dated sales of all agencies, oldest first; those of one time in the order in which they were stored. */
  sales: Int32Array;
  /** All files are numbers below it. */
  count: number;
  /** The file of each sale, or `NONE` for what is no sale. */
  ofSale: Int32Array;
  /** By which pages know a file. */
  getKey(file: number): string;
  findFile(key: string): number;
}

interface PaymentRow {
  agency_id: string;
  sale_kind: SaleKind;
  asset_id: string | null;
  original_filename: string | null;
  description: string | null;
  product_type: string | null;
  /** As a JSON list. */
  ids: string;
}

const SELECT_PAYMENTS = `
  SELECT
    agency_id, sale_kind, asset_id, original_filename, raw_json ->> 'description' AS description, product_type,
    json_group_array(id) AS ids
  FROM earnings
  WHERE id IN (SELECT value FROM json_each(?))
  GROUP BY agency_id, sale_kind, asset_id, original_filename, description, product_type`;

export function getSoldFiles(db: Database, data: SalesData): SoldFiles {
  return data.keep(getSoldFiles, () => findSoldFiles(db, data));
}

/** Those of the sales that belong to one of the files, by file, in their order. */
export function pickSales(files: SoldFiles, sales: Int32Array, wanted: readonly number[]): Map<number, number[]> {
  const isWanted = new Uint8Array(files.count);
  for (const file of wanted) isWanted[file] = 1;
  const picked = new Map<number, number[]>(wanted.map(file => [file, []]));
  for (let index = 0; index < sales.length; index += 1) {
    const sale = sales[index]!;
    const file = files.ofSale[sale]!;
    if (isWanted[file] === 1) picked.get(file)!.push(sale);
  }
  return picked;
}

/** The sales that tell how popular a file is. */
export function dropRefunds({ sales }: SalesData, ownSales: readonly number[]): number[] {
  return ownSales.filter(sale => sales.amount[sale]! >= 0);
}

function findSoldFiles(db: Database, data: SalesData): SoldFiles {
  const { kind, kinds, item } = data.sales;
  const noSale = kinds.indexOf('noSale');
  const { ofItem, count } = getFiles(data);
  const ofSale = new Int32Array(data.sales.count).fill(NONE);
  const sales = filterRows(getSaleOrder(db, data), sale => kind[sale] !== noSale);
  const payments: number[] = [];
  for (const sale of sales) {
    if (item[sale] === NONE) payments.push(sale);
    else ofSale[sale] = ofItem[item[sale]!]!;
  }
  const salesOfPayments = findPayments(db, data, payments);
  const paymentKeys = [...salesOfPayments.keys()];
  paymentKeys.forEach((key, payment) => {
    for (const sale of salesOfPayments.get(key)!) ofSale[sale] = count + payment;
  });
  const { getKey, findFile } = createFileKeys(db, data);
  return {
    sales,
    count: count + paymentKeys.length,
    ofSale,
    getKey: file => (file < count ? getKey(file) : paymentKeys[file - count]!),
    findFile: key => (salesOfPayments.has(key) ? count + paymentKeys.indexOf(key) : findFile(key)),
  };
}

/** The sales of each kind of payment, by its key. Agencies that pay for the same thing share one. */
function findPayments(db: Database, data: SalesData, sales: readonly number[]): Map<string, number[]> {
  const ids = JSON.stringify(sales.map(sale => data.sales.id[sale]));
  const getMatchKey = createMatchKey(getFiles(data).repeated);
  const saleOf = getSaleIndex(data);
  const payments = new Map<string, number[]>();
  for (const { ids: ownIds, ...row } of db.prepare<[string], PaymentRow>(SELECT_PAYMENTS).iterate(ids)) {
    const presentation = getPaymentPresentation(row.sale_kind);
    // What was paid for a file stands apart from payments for others, and from the sales of the file: none has such a key.
    const key = presentation ? `${presentation.key}${getMatchKey(row) ?? ''}` : `${row.agency_id}-${getPaymentName(row)}`;
    const ownSales = (JSON.parse(ownIds) as number[]).map(saleOf);
    payments.set(key, [...payments.get(key) ?? [], ...ownSales]);
  }
  return payments;
}
