/*
 * Adds up what sold items brought for each of their keywords, then turns the sums into figures.
 * `aggregate` walks the entries once and adds an item in full to every keyword in its list, so the
 * keywords together can come to more than the items did. Its columns are indexed by keyword
 * number, and `finishMetric` reads one place from them. Sums stay unrounded until `finishFigures`
 * forms the ratios.
 */
import type { KeywordFigures, KeywordMetric } from '../../../shared/keywords.ts';
import { round } from '../../common/numbers.ts';
import type { KeywordItems } from './items.ts';
import type { SoldItems } from './selection.ts';

/** Sums by keyword. */
export interface KeywordTotals {
  /** The keywords of the items, in the order in which they first came. */
  met: number[];
  /** As the first item spells it: a place in the lists' texts. */
  spelling: Int32Array;
  assets: Int32Array;
  soldAssets: Int32Array;
  downloads: Int32Array;
  earnings: Float64Array;
  /**
   * The days of the items added up: one with 30 days and one with 10 give 40.
   */
  assetDays: Float64Array;
  /** A bit for each agency, and for each kind. */
  agencies: Int32Array;
  kinds: Int32Array;
}

interface Sums {
  assets: number;
  soldAssets: number;
  downloads: number;
  earnings: number;
  assetDays: number;
}

export function aggregate({ lists, agency, kind }: KeywordItems, sold: SoldItems): KeywordTotals {
  const { starts, spellings, keywordOf, keys } = lists;
  const count = keys.length;
  const totals: KeywordTotals = {
    met: [], spelling: new Int32Array(count), assets: new Int32Array(count), soldAssets: new Int32Array(count),
    downloads: new Int32Array(count), earnings: new Float64Array(count), assetDays: new Float64Array(count),
    agencies: new Int32Array(count), kinds: new Int32Array(count),
  };
  const { met, spelling, assets, soldAssets, downloads, earnings, assetDays, agencies, kinds } = totals;
  for (let entry = 0; entry < sold.items.length; entry += 1) {
    const item = sold.items[entry]!;
    const [itemDownloads, itemEarnings, itemDays] = [sold.downloads[entry]!, sold.earnings[entry]!, sold.days[entry]!];
    // Agency 2 gives the bit 4. A shift wraps after 32 places, so indexes must stay below 32 to
    // remain distinct.
    const [agencyBit, kindBit] = [1 << agency[item]!, 1 << kind[item]!];
    for (let place = starts[item]!; place < starts[item + 1]!; place += 1) {
      const keyword = keywordOf[spellings[place]!]!;
      // Zero assets marks a keyword not met before, so this test must come before the count goes
      // up.
      if (assets[keyword] === 0) {
        met.push(keyword);
        spelling[keyword] = spellings[place]!;
      }
      assets[keyword]! += 1;
      assetDays[keyword]! += itemDays;
      agencies[keyword]! |= agencyBit;
      kinds[keyword]! |= kindBit;
      // Unsold items still count in assets and days, hence the place of this test. No earnings are
      // lost, as the selection adds downloads and earnings together.
      if (itemDownloads === 0) continue;
      soldAssets[keyword]! += 1;
      downloads[keyword]! += itemDownloads;
      earnings[keyword]! += itemEarnings;
    }
  }
  return totals;
}

/**
 * Expects a keyword from `met`; for others the spelling is still 0, which points to an unrelated
 * text.
 */
export function finishMetric({ lists }: KeywordItems, totals: KeywordTotals, keyword: number): KeywordMetric {
  return {
    keyword: lists.texts[totals.spelling[keyword]!]!,
    ...finishFigures({
      assets: totals.assets[keyword]!,
      soldAssets: totals.soldAssets[keyword]!,
      downloads: totals.downloads[keyword]!,
      earnings: totals.earnings[keyword]!,
      assetDays: totals.assetDays[keyword]!,
    }),
    agencies: countBits(totals.agencies[keyword]!),
    mediaTypes: countBits(totals.kinds[keyword]!),
  };
}

/**
 * A divisor of 0 becomes 1, so empty sums give 0 instead of NaN. With 3 of 8 assets sold,
 * `soldPercent` is 37.5.
 */
export function finishFigures({ assets, soldAssets, downloads, earnings, assetDays }: Sums): KeywordFigures {
  return {
    assets,
    soldAssets,
    soldPercent: round((soldAssets / (assets || 1)) * 100, 1),
    downloads,
    earnings: round(earnings),
    rpd: round(earnings / (downloads || 1)),
    earningsPerAssetDay: round(earnings / (assetDays || 1), 6),
  };
}

/**
 * Each step clears the lowest set bit: 13 becomes 12, 8 and 0, which makes 3.
 */
export function countBits(bits: number): number {
  let count = 0;
  for (let rest = bits; rest !== 0; rest &= rest - 1) count += 1;
  return count;
}
