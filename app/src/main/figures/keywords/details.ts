/*
 * Describes one keyword within the selected items: its own figures, their split by agency, medium
 * and upload year, and the keywords that occur beside it. `createKeywordTest` narrows the
 * selection to the items that carry the keyword, and the breakdowns and related keywords are
 * worked out from those alone. Only the portfolio average goes back to the whole selection, as a
 * yardstick for the keyword.
 */
import { AGENCY_NAMES, type AgencyId } from '../../../shared/agencies.ts';
import { getYear, toMonth } from '../../../shared/calendar.ts';
import { KEYWORD_KINDS, type KeywordBreakdownRow, type KeywordDetails } from '../../../shared/keywords.ts';
import { round } from '../../common/numbers.ts';
import { NONE } from '../../database/salesData/index.ts';
import type { KeywordItems } from './items.ts';
import { pickItems, type SoldItems } from './selection.ts';
import { aggregate, finishFigures, finishMetric } from './totals.ts';

const MOST_RELATED = 15;

/** Null when none of the items has the keyword. */
export function describeKeyword(
  source: KeywordItems, agencies: readonly string[], selected: SoldItems, keyword: number,
): KeywordDetails | null {
  const isMatching = createKeywordTest(source, keyword);
  const own = pickItems(selected, entry => isMatching(selected.items[entry]!));
  if (own.items.length === 0) return null;
  // Sums cover only the items with this keyword, so the figures of a related keyword are those of
  // the items that carry both, not of all its items.
  const totals = aggregate(source, own);
  const { agency, kind, uploadDay } = source;
  const getAgency = (item: number) => agencies[agency[item]!]!;
  // `NONE` is no day and has to be caught before the calendar functions see it.
  const getUploadYear = (item: number) => (uploadDay[item] === NONE ? 'unknown' : String(getYear(toMonth(uploadDay[item]!))));
  return {
    metric: finishMetric(source, totals, keyword),
    byAgency: groupRows(own, getAgency, id => AGENCY_NAMES[id as AgencyId] ?? id).sort(byEarnings),
    byMedia: groupRows(own, item => KEYWORD_KINDS[kind[item]!]!).sort(byEarnings),
    byUploadYear: groupRows(own, getUploadYear, year => (year === 'unknown' ? 'Unknown' : year))
      .sort((one, other) => other.label.localeCompare(one.label)),
    related: totals.met
      .filter(other => other !== keyword)
      .map(other => finishMetric(source, totals, other))
      .sort(byEarnings)
      .slice(0, MOST_RELATED),
    portfolioAverage: round(addUp(selected.earnings) / (addUp(selected.days) || 1), 6),
  };
}

/** Whether an item has the keyword. */
export function createKeywordTest({ lists }: KeywordItems, keyword: number): (item: number) => boolean {
  // An item owns the places from its own start up to, but not including, the start of the next
  // item. Equal starts mean that it has no keywords.
  const { starts, spellings, keywordOf } = lists;
  return item => {
    for (let place = starts[item]!; place < starts[item + 1]!; place += 1) {
      if (keywordOf[spellings[place]!] === keyword) return true;
    }
    return false;
  };
}

/**
 * The arrays of `SoldItems` run in step: `entry` is the place in all of them, while `item` is the
 * number that `getKey` needs.
 */
function groupRows(
  { items, downloads, earnings, days }: SoldItems, getKey: (item: number) => string, getLabel = (key: string) => key,
): KeywordBreakdownRow[] {
  const groups = new Map<string, { assets: number; soldAssets: number; downloads: number; earnings: number; assetDays: number }>();
  items.forEach((item, entry) => {
    const key = getKey(item);
    const group = groups.get(key) ?? { assets: 0, soldAssets: 0, downloads: 0, earnings: 0, assetDays: 0 };
    groups.set(key, group);
    group.assets += 1;
    // An item counts once here however often it sold: downloads of 3, 0 and 1 make two sold
    // assets.
    group.soldAssets += downloads[entry]! > 0 ? 1 : 0;
    group.downloads += downloads[entry]!;
    group.earnings += earnings[entry]!;
    group.assetDays += days[entry]!;
  });
  return [...groups].map(([key, group]) => (
    { key, label: getLabel(key), ...finishFigures(group), assetDays: group.assetDays }));
}

function byEarnings(one: { earnings: number }, other: { earnings: number }): number {
  return other.earnings - one.earnings;
}

/**
 * Gives 0 for an empty list. For the portfolio average, zero days are then replaced by 1, so the
 * result is 0 and not NaN.
 */
function addUp(values: Float64Array | Int32Array): number {
  let sum = 0;
  for (const value of values) sum += value;
  return sum;
}
