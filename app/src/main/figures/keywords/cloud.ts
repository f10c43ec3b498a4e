/*
 * Weighs keywords by recent sales and returns the first of three windows, week, month or year,
 * that yields a word. For each window `readSales` counts what the chosen items sold, and `weigh`
 * has `aggregate` turn the counts into sums by keyword and keeps the heaviest. A wider window is
 * read only when the narrower ones came out empty.
 */
import { getFirstDay, getWeekday, toMonth } from '../../../shared/calendar.ts';
import type { KeywordAnalysisResult, KeywordCloudItem } from '../../../shared/keywords.ts';
import { round } from '../../common/numbers.ts';
import type { KeywordItems } from './items.ts';
import type { KeywordSelection } from './query.ts';
import { pickItems, type SoldItems } from './selection.ts';
import { aggregate } from './totals.ts';

type Cloud = Pick<KeywordAnalysisResult, 'cloudPeriod' | 'cloud'>;

const MOST_WORDS = 70;

/** The keywords that sell now: in the week of the latest sale or, where nothing sold with keywords, its month or year. */
export function createCloud(
  source: KeywordItems, chosen: Int32Array, weightBy: KeywordSelection['cloudWeight'], latestDay: number,
): Cloud {
  const month = toMonth(latestDay);
  // Only first days are needed, since each window runs to the latest sale. `month % 12` is the
  // distance from January, so a remainder of 2 goes back two months.
  const windows = {
    week: latestDay - getWeekday(latestDay),
    month: getFirstDay(month),
    year: getFirstDay(month - (month % 12)),
  };
  for (const cloudPeriod of ['week', 'month', 'year'] as const) {
    const cloud = weigh(source, readSales(source, chosen, windows[cloudPeriod]), weightBy);
    if (cloud.length > 0) return { cloudPeriod, cloud };
  }
  return { cloudPeriod: 'year', cloud: [] };
}

function weigh(source: KeywordItems, sold: SoldItems, weightBy: KeywordSelection['cloudWeight']): KeywordCloudItem[] {
  const { met, spelling, downloads, earnings, soldAssets } = aggregate(source, sold);
  // The chosen sums set both the order and `weight`, which stays unrounded while `earnings` is
  // rounded.
  const weights = { sales: downloads, earnings, soldAssets }[weightBy];
  return met
    .sort((one, other) => weights[other]! - weights[one]!)
    .slice(0, MOST_WORDS)
    .map(keyword => ({
      keyword: source.lists.texts[spelling[keyword]!]!,
      sales: downloads[keyword]!,
      earnings: round(earnings[keyword]!),
      soldAssets: soldAssets[keyword]!,
      weight: weights[keyword]!,
    }));
}

/** The items that have sold since that day. Their latest sales stand last. */
function readSales({ saleStarts, saleDay, saleAmount }: KeywordItems, items: Int32Array, firstDay: number): SoldItems {
  const downloads = new Int32Array(items.length);
  const earnings = new Float64Array(items.length);
  for (let entry = 0; entry < items.length; entry += 1) {
    const first = saleStarts[items[entry]!]!;
    // Walking backwards lets the loop end at the first sale that is too old, without touching the
    // older ones.
    for (let sale = saleStarts[items[entry]! + 1]! - 1; sale >= first && saleDay[sale]! >= firstDay; sale -= 1) {
      downloads[entry]! += 1;
      earnings[entry]! += saleAmount[sale]!;
    }
  }
  // `days` only fills the shape here: `weigh` reads no figure that depends on it.
  return pickItems({ items, downloads, earnings, days: downloads }, entry => downloads[entry]! > 0);
}
