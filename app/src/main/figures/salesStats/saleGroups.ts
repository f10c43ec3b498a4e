import type { Database } from 'better-sqlite3';
import { createSpelling } from '../../../shared/saleTerms.ts';
import type { SalesStatsMedia } from '../../../shared/salesStats.ts';
import { getSaleTerms, groupRows, type SalesData } from '../../database/salesData/index.ts';
import { SALE_VALUE_ORDER, saleValueBand } from './bands.ts';
import { countryCode } from './countries.ts';
import { type ItemLook, readItemLooks } from './itemLooks.ts';
import { assetKind } from './media.ts';

/** Downloads that are alike in everything that the statistics tell apart. */
export interface SaleGroup extends Omit<ItemLook, 'isVideo' | 'isGenerated'> {
  kind: SalesStatsMedia;
  productType: string;
  licenseType: string;
  /** The buyer's, as two letters. */
  country: string | null;
  saleValue: string;
}

/** The group of each sale: `kinds[place[sale]]`. What is no download, or brought nothing, is in one that is null. */
export interface SaleGroups {
  place: Int32Array;
  kinds: (SaleGroup | null)[];
}

export function getSaleGroups(db: Database, data: SalesData): SaleGroups {
  return data.keep(getSaleGroups, () => groupSales(db, data));
}

function groupSales(db: Database, data: SalesData): SaleGroups {
  const { count, amount, item, kind, kinds, media, mediaWords } = data.sales;
  const looks = readItemLooks(db, data);
  const { terms, place: termsOf } = getSaleTerms(db, data);
  const spell = createSpelling();
  const products = terms.map(({ product_type: name }) => spell(name));
  const licenses = terms.map(({ license_type: name }) => spell(name));
  const download = kinds.indexOf('download');
  const saysVideo = mediaWords.map(words => words?.includes('video') ?? false);
  const getLook = (sale: number) => looks.kinds[looks.place[item[sale]!]!]!;
  const isVideo = (sale: number) => getLook(sale).isVideo ?? saysVideo[media[sale]!]!;

  const keys = new Int32Array(count);
  for (let sale = 0; sale < count; sale += 1) {
    if (kind[sale] !== download || !(amount[sale]! > 0)) continue;
    const alike = looks.place[item[sale]!]! * terms.length + termsOf[sale]!;
    keys[sale] = 1 + (alike * SALE_VALUE_ORDER.length + saleValueBand(amount[sale]!)) * 2 + Number(isVideo(sale));
  }
  return groupRows(keys, sale => {
    if (keys[sale] === 0) return null;
    const { isVideo: _, isGenerated, ...look } = getLook(sale);
    return {
      ...look,
      kind: assetKind(isVideo(sale), isGenerated),
      productType: products[termsOf[sale]!]!,
      licenseType: licenses[termsOf[sale]!]!,
      country: countryCode(look.agency, terms[termsOf[sale]!]!),
      saleValue: SALE_VALUE_ORDER[saleValueBand(amount[sale]!)]!,
    };
  });
}
