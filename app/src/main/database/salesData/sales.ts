import type { Database } from 'better-sqlite3';
import { toDayNumber } from '../../../shared/calendar.ts';
import type { SaleKind } from '../saleKinds.ts';
import { createIndex, getPlace, NONE } from './columns.ts';
import type { Items } from './items.ts';

/** Every normalised transaction, by its day. Payouts and taxes are among them, for figures that add up all money. */
export interface Sales {
  count: number;
  /** `earnings.id`. */
  id: Int32Array;
  /** The agency's own day, in days since the beginning of 1970, or `NONE`. */
  day: Int32Array;
  /** Place in the list of agencies. */
  agency: Uint8Array;
  /** Place in `kinds`. */
  kind: Uint8Array;
  kinds: SaleKind[];
  /** In US dollars. Below zero it is a refund, which lowers the earnings and is no download. */
  amount: Float64Array;
  /** The sold item, or `NONE` for what belongs to no item. */
  item: Int32Array;
  /** Place in `mediaWords`. */
  media: Uint8Array;
  mediaWords: (string | null)[];
}

type SaleGroup = [
  day: string | null, agency: string, kind: SaleKind, mediaWords: string | null,
  ids: string, assetRowIds: string, amounts: string,
];

const COUNT_SALES = 'SELECT COUNT(*) FROM earnings WHERE sale_kind IS NOT NULL';

// One index holds all of these columns, in this order.
const SELECT_SALES = `
  SELECT
    sale_date, agency_id, sale_kind, media_words,
    json_group_array(id), json_group_array(asset_row_id), json_group_array(earnings_usd)
  FROM earnings
  WHERE sale_kind IS NOT NULL
  GROUP BY sale_date, agency_id, sale_kind, media_words`;

export function readSales(db: Database, agencies: readonly string[], items: Items): Sales {
  const count = db.prepare<[], number>(COUNT_SALES).pluck().get()!;
  const sales: Sales = {
    count,
    id: new Int32Array(count),
    day: new Int32Array(count),
    agency: new Uint8Array(count),
    kind: new Uint8Array(count),
    kinds: [],
    amount: new Float64Array(count),
    item: new Int32Array(count),
    media: new Uint8Array(count),
    mediaWords: [],
  };
  let start = 0;
  const groups = db.prepare<[], SaleGroup>(SELECT_SALES).raw().iterate();
  for (const [day, agency, kind, words, ids, assetRowIds, amounts] of groups) {
    const groupIds = JSON.parse(ids) as number[];
    const end = start + groupIds.length;
    sales.id.set(groupIds, start);
    sales.item.set(JSON.parse(assetRowIds) as number[], start);
    sales.amount.set(JSON.parse(amounts) as number[], start);
    sales.day.fill(toDayNumber(day) ?? NONE, start, end);
    sales.agency.fill(agencies.indexOf(agency), start, end);
    sales.kind.fill(getPlace(sales.kinds, kind), start, end);
    sales.media.fill(getPlace(sales.mediaWords, words), start, end);
    start = end;
  }
  const placeOf = createIndex(items.id);
  const download = sales.kinds.indexOf('download');
  // Some payments of the account name an item, too: nobody has downloaded it.
  sales.item.forEach((assetRowId, sale) => {
    sales.item[sale] = sales.kind[sale] === download ? placeOf(assetRowId) : NONE;
  });
  return sales;
}
