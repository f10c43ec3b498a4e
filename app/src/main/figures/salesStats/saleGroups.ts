/*
 * Sorts downloads into groups that share file traits, sale terms, value band and medium, so that
 * statistics can be added up by group instead of by sale. The traits come from the item and the
 * rest from the sale itself. No filter takes part, so one grouping, held through data.keep, serves
 * every query on the same data.
 */
import type { Database } from 'better-sqlite3';
import { createSpelling } from '../../../shared/saleTerms.ts';
import type { SalesStatsMedia } from '../../../shared/salesStats.ts';
import { getSaleTerms, groupRows, type SalesData } from '../../database/salesData/index.ts';
import { SALE_VALUE_ORDER, saleValueBand } from './bands.ts';
import { countryCode } from './countries.ts';
import { type ItemTraits, readItemTraits } from './itemTraits.ts';
import { getSalesStatsKind } from './media.ts';

/** Downloads that are alike in everything that the statistics tell apart. */
export interface SaleGroup extends Omit<ItemTraits, 'isVideo' | 'isGenerated'> {
  kind: SalesStatsMedia;
  productType: string;
  licenseType: string;
  /** The buyer's, as two letters. */
  country: string | null;
  saleValue: string;
}

/** The group of each sale: `groups[place[sale]]`, which is null for what is no download or brought nothing. */
export interface SaleGroups {
  place: Int32Array;
  groups: (SaleGroup | null)[];
}

export function getSaleGroups(db: Database, data: SalesData): SaleGroups {
  return data.keep(getSaleGroups, () => groupSales(db, data));
}

function groupSales(db: Database, data: SalesData): SaleGroups {
  const { count, amount, item, kind, kinds, media, mediaWords } = data.sales;
  const { place: traitsOf, traits } = readItemTraits(db, data);
  const { terms, place: termsOf } = getSaleTerms(db, data);
  const spell = createSpelling();
  const products = terms.map(({ product_type: name }) => spell(name));
  const licenses = terms.map(({ license_type: name }) => spell(name));
  const download = kinds.indexOf('download');
  const saysVideo = mediaWords.map(words => words?.includes('video') ?? false);
  const getTraits = (sale: number) => traits[traitsOf[item[sale]!]!]!;
  // The words of the sale count only where the item's file leaves the medium open.
  const isVideo = (sale: number) => getTraits(sale).isVideo ?? saysVideo[media[sale]!]!;

  const keys = new Int32Array(count);
  for (let sale = 0; sale < count; sale += 1) {
    // Skipped sales keep the key 0, which no download can have because real keys start at 1. The
    // negated comparison also skips an amount that is NaN.
    if (kind[sale] !== download || !(amount[sale]! > 0)) continue;
    const alike = traitsOf[item[sale]!]! * terms.length + termsOf[sale]!;
    // With 10 terms and, say, 5 bands, traits 2 and terms 3 give 23, band 1 makes it 116, and a
    // video ends at 1 + 232 + 1 = 234. The largest key has to fit into 32 bits.
    keys[sale] = 1 + (alike * SALE_VALUE_ORDER.length + saleValueBand(amount[sale]!)) * 2 + Number(isVideo(sale));
  }
  // The country needs no place in the key, since it follows from the agency and the terms, which
  // are both in it.
  const { place, values: groups } = groupRows(keys, (sale): SaleGroup | null => {
    if (keys[sale] === 0) return null;
    const { isVideo: _, isGenerated, ...others } = getTraits(sale);
    return {
      ...others,
      kind: getSalesStatsKind(isVideo(sale), isGenerated),
      productType: products[termsOf[sale]!]!,
      licenseType: licenses[termsOf[sale]!]!,
      country: countryCode(others.agency, terms[termsOf[sale]!]!),
      saleValue: SALE_VALUE_ORDER[saleValueBand(amount[sale]!)]!,
    };
  });
  return { place, groups };
}
