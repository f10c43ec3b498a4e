/*
 * Narrows a list of sales to those with a known file, a wanted agency and a wanted kind of media,
 * keeping their order for callers that look for first sales.
 */
import { FILE_MEDIA } from '../../../shared/hotSales.ts';
import { filterRows, NONE, type SalesData } from '../../database/salesData/index.ts';
import { matchesKind } from '../salesStats/media.ts';
import type { NamedFiles } from './namedFiles.ts';
import type { HotSalesSelection } from './query.ts';

/** Those of the sales that belong to a file of the portfolio and pass the filters. */
export function filterSales(
  data: SalesData, { ofSale, media }: NamedFiles, sales: Int32Array, selection: HotSalesSelection,
): Int32Array {
  // Agencies and media are judged once each, so that a sale needs only lookups by place.
  const isWantedAgency = data.agencies.map(agency => selection.agency === 'all' || selection.agency === agency);
  const isWantedMedia = FILE_MEDIA.map(own => matchesKind(own, selection.media));
  const { agency } = data.sales;
  return filterRows(sales, sale => (
    ofSale[sale] !== NONE && isWantedAgency[agency[sale]!]! && isWantedMedia[media[ofSale[sale]!]!]!));
}
