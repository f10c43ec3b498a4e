/*
 * Reads what is shown of single sales, which callers name by their position in the columns of
 * `SalesData`. `readSoldSales` turns positions into row ids, fetches the rows with one statement,
 * has `buildSoldSale` merge each of them, and returns them in the order asked for. The merging
 * prefers the first source that has text among the payment's presentation, the stored columns, the
 * joined item and the raw record, in an order that differs by field.
 */
import type { Database } from 'better-sqlite3';
import { firstText, parseRecord, readFirst } from '../../database/assetDb/helpers.ts';
import { getPaymentName, getPaymentPresentation } from '../../database/saleKinds.ts';
import { getSaleIndex, NONE, type SalesData } from '../../database/salesData/index.ts';
import { getMediaClass } from '../sales/filtering.ts';

/** What is shown of one sale: its own record says most, its item what that leaves out. */
export interface SoldSale {
  /**
   * The row's id in `earnings`, not the position in `SalesData`.
   */
  id: number;
  agencyId: string;
  assetId: string | null;
  /** As the agency writes it. */
  date: string;
  title: string;
  /**
   * Empty if no source has a name, never null, so that it can be searched and shown as it is.
   */
  originalFilename: string;
  thumbnailUrl: string | null;
  publicUrl: string | null;
  mediaType: string;
  /** Whether it is a payment of the account. */
  isPayment: boolean;
  assetType: string | null;
  transactionType: string | null;
  productType: string | null;
  licenseType: string | null;
  countryCode: string | null;
  salesTerritory: string | null;
  rightsUsage: string | null;
}

type Row = Record<
  'agency_id' | 'sale_date' | 'asset_id' | 'original_filename' | 'asset_type' | 'transaction_type' | 'product_type'
  | 'license_type' | 'country_code' | 'sales_territory' | 'rights_usage' | 'raw_json'
  | 'item_title' | 'item_filename' | 'item_type' | 'item_thumbnail_url' | 'item_public_url',
  string | null
> & { id: number };

/**
 * The ids arrive as one JSON array, so a long list still needs just one bound parameter. The left
 * join keeps sales that have no stored item; their `item_` columns are null.
 */
const SELECT_SALES = `
  SELECT
    sale.id, sale.agency_id, sale.sale_date, sale.asset_id, sale.original_filename, sale.asset_type,
    sale.transaction_type, sale.product_type, sale.license_type, sale.country_code, sale.sales_territory,
    sale.rights_usage, sale.raw_json,
    item.title AS item_title, item.original_filename AS item_filename, item.asset_type AS item_type,
    item.thumbnail_url AS item_thumbnail_url, item.public_url AS item_public_url
  FROM earnings sale
  LEFT JOIN assets item ON item.id = sale.asset_row_id
  WHERE sale.id IN (SELECT value FROM json_each(?))`;

/** The media type of payments without one of their own, such as referrals and prizes. */
const OTHER_PAYMENT = 'synthetic-other';

/** In the order of the given sales. */
export function readSoldSales(db: Database, data: SalesData, sales: Iterable<number>): SoldSale[] {
  const ids = Array.from(sales, sale => data.sales.id[sale]!);
  const rows = db.prepare<[string], Row>(SELECT_SALES).all(JSON.stringify(ids));
  const saleOf = getSaleIndex(data);
  // SQL promises no order for `IN`, hence the map by id. `saleOf` leads from a row id back to the
  // position, which the columns of `data` need.
  const byId = new Map(rows.map(row => [row.id, buildSoldSale(data, saleOf(row.id), row)]));
  // Relies on `data` matching the table: each sale in it must still have its row.
  return ids.map(id => byId.get(id)!);
}

function buildSoldSale(data: SalesData, sale: number, row: Row): SoldSale {
  const raw = parseRecord(row.raw_json);
  const payment = getPaymentPresentation(data.sales.kinds[data.sales.kind[sale]!]!);
  // A sale that points to no item counts as a payment, whatever its other columns say.
  const isPayment = data.sales.item[sale] === NONE;
  // The last resort joins agency and asset id, as in `adobe-123`. The search builds the same name
  // in its own SQL, so both have to change together.
  const originalFilename = firstText(
    row.original_filename, row.item_filename, raw.originalFilename, raw.filename, raw.file_name, payment?.key,
    row.asset_id && `${row.agency_id}-${row.asset_id}`,
  ) ?? '';
  const fromRaw = (key: string) => firstText(readFirst(raw, [`sourceRow.${key}`]), raw[key]);
  // A payment without any title gets a name made from its record, in which the columns of `row`
  // override raw values of the same key. A file without one is called by its file name.
  return {
    id: row.id,
    agencyId: row.agency_id!,
    assetId: row.asset_id,
    date: firstText(raw.saleDate, raw.created, row.sale_date)!,
    title: firstText(payment?.title, row.item_title) ?? fromRaw('title')
      ?? (isPayment ? getPaymentName({ ...raw, ...row }) : originalFilename) ?? '',
    originalFilename,
    thumbnailUrl: firstText(payment?.thumbnailUrl, row.item_thumbnail_url) ?? fromRaw('thumbnailUrl'),
    publicUrl: firstText(row.item_public_url) ?? fromRaw('publicUrl'),
    mediaType: isPayment ? payment?.mediaType ?? OTHER_PAYMENT : getMediaClass(data, sale),
    isPayment,
    assetType: firstText(payment?.mediaType, row.item_type, row.asset_type),
    transactionType: row.transaction_type,
    productType: row.product_type,
    licenseType: row.license_type,
    countryCode: row.country_code,
    salesTerritory: row.sales_territory,
    rightsUsage: row.rights_usage,
  };
}
