/*
 * Reads the newest sales with positive earnings and turns each row into what the dashboard shows.
 * The query first picks the ids within the limit, then joins the full sale and its item, so the
 * raw records of other sales are not fetched. The outer query sorts again because a join promises
 * no order. Each shown field then takes the first source that has a value, and payments without an
 * item get a name and picture of their own.
 */
import type { DashboardSale } from '../../../shared/dashboard.ts';
import { numberValue } from '../../common/numbers.ts';
import { firstText, parseRecord, toRecord } from '../../database/assetDb/helpers.ts';
import { getPaymentName, getPaymentPresentation, IS_SALE, type SaleKind } from '../../database/saleKinds.ts';
import type { DashboardContext } from './context.ts';

/**
 * The item_ columns are null when the sale has no stored item, as the join keeps such sales.
 */
interface SaleRow {
  id: number;
  agency_id: string;
  asset_id: string | null;
  sale_date: string;
  earnings_usd: number;
  asset_type: string | null;
  original_filename: string | null;
  product_type: string | null;
  sale_kind: SaleKind;
  raw_json: string;
  item_type: string | null;
  item_title: string | null;
  item_filename: string | null;
  item_thumbnail_url: string | null;
  item_duration: number | null;
}

const DEFAULT_LIMIT = 5;
const MAX_LIMIT = 100;
/**
 * Shared with no other figure: a sale that earned 0 is left out here, though it can count as a
 * download elsewhere.
 */
const IS_EARNING = `earnings_usd > 0 AND ${IS_SALE}`;

// By the agencies' days, which are shown. A time is UTC, or was read on this computer's clock: it can lie on another day.
const SELECT_LATEST = `
  WITH latest AS (
    SELECT id FROM earnings
    WHERE ${IS_EARNING} AND sale_date > ''
    ORDER BY sale_date DESC, sale_timestamp DESC, id DESC
    LIMIT @limit
  )
  SELECT
    sale.id, sale.agency_id, sale.asset_id, sale.sale_date, sale.earnings_usd, sale.asset_type,
    sale.original_filename, sale.product_type, sale.sale_kind, sale.raw_json,
    item.asset_type AS item_type, item.title AS item_title, item.original_filename AS item_filename,
    item.thumbnail_url AS item_thumbnail_url, item.duration_seconds AS item_duration
  FROM latest
  JOIN earnings sale ON sale.id = latest.id
  LEFT JOIN assets item ON item.id = sale.asset_row_id
  ORDER BY sale.sale_date DESC, sale.sale_timestamp DESC, sale.id DESC`;

/** The newest sales of all agencies; a limit that is no number counts as none. */
export function getLatestSales({ db }: DashboardContext, limit: number | string = DEFAULT_LIMIT): DashboardSale[] {
  // parseInt reads "20 sales" as 20 and 7.9 as 7. Both NaN and 0 are falsy and give the default.
  const wanted = Number.parseInt(String(limit), 10) || DEFAULT_LIMIT;
  // A negative LIMIT means no limit in SQLite, so the lower bound matters: -3 becomes 1.
  const rows = db.prepare<[object], SaleRow>(SELECT_LATEST).all({ limit: Math.min(Math.max(wanted, 1), MAX_LIMIT) });
  return rows.map(buildDashboardSale);
}

/** What the sale itself does not tell comes from its item, and then from the agency's own record of the sale. */
function buildDashboardSale(row: SaleRow): DashboardSale {
  const raw = parseRecord(row.raw_json);
  const source = toRecord(raw.sourceRow);
  const isPayment = row.sale_kind !== 'download';
  const payment = getPaymentPresentation(row.sale_kind);
  const title = firstText(row.item_title, raw.title, source.title, row.item_filename);
  // A payment's fixed title goes before any stored one. In the merged object the row's columns win
  // over raw fields of the same name.
  const paymentTitle = payment?.title ?? title ?? getPaymentName({ ...raw, ...row });
  return {
    id: row.id,
    title: (isPayment ? paymentTitle : title) ?? firstText(row.asset_id) ?? 'Untitled asset',
    agency: row.agency_id,
    amount: numberValue(row.earnings_usd),
    soldAt: String(raw.saleDate ?? raw.created ?? row.sale_date),
    thumbnail: payment?.thumbnailUrl ?? firstText(row.item_thumbnail_url, raw.thumbnailUrl, source.thumbnailUrl),
    originalFilename: firstText(
      row.original_filename, row.item_filename, raw.originalFilename, source.originalFilename, row.asset_id,
    ) ?? payment?.key ?? null,
    mediaType: payment?.mediaType ?? firstText(
      row.asset_type, row.item_type, raw.assetType, raw.mediaType, (row.item_duration ?? 0) > 0 ? 'video' : null,
    ),
    isSyntheticPayout: isPayment,
  };
}
