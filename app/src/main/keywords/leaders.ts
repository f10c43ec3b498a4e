import type { KeywordMonths, MonthlyLeaderRow } from '../../shared/keywords.ts';
import { NONE } from '../database/salesData/index.ts';
import { getYear, toMonth } from '../health/calendar.ts';
import { round } from '../salesStats/rounding.ts';
import type { KeywordItems } from './items.ts';
import { countBits } from './totals.ts';

const MONTHS = 12;
const MOST_ROWS = 10;

const { compare } = new Intl.Collator();

/** Sums by month and keyword, at `month * keywords + keyword`. */
interface MonthSums {
  downloads: Int32Array;
  earnings: Float64Array;
  soldAssets: Int32Array;
  /** As the first item spells it. */
  spelling: Int32Array;
  agencies: Uint8Array;
}

/** The keywords that earned most in each month of the calendar, in one year or in all of them. */
export function monthlyLeaders(
  source: KeywordItems, chosen: Int32Array, wantedYear: unknown, latestDay: number,
): KeywordMonths {
  const years = findYears(source, chosen);
  const selectedYear = wantedYear === 'all' ? 'all' : years.find(year => year === Number(wantedYear)) ?? years[0] ?? 'all';
  const { sums, downloads } = addUpMonths(source, chosen, selectedYear);
  const best = downloads.map((_, month) => findBest(source, sums, month));
  const assets = countOnline(source, chosen, best, sums, selectedYear, latestDay);
  return {
    years,
    selectedYear,
    latestMonth: toMonth(latestDay) % MONTHS,
    leaders: downloads.map((count, month) => ({
      month,
      downloads: count,
      rows: best[month]!.map(slot => finishRow(source, sums, slot, assets.get(slot) ?? 0)),
    })),
  };
}

export function findYears({ saleStarts, saleDay }: KeywordItems, chosen: Int32Array): number[] {
  const years = new Set<number>();
  for (const item of chosen) {
    for (let sale = saleStarts[item]!; sale < saleStarts[item + 1]!; sale += 1) years.add(getYear(toMonth(saleDay[sale]!)));
  }
  return [...years].sort((one, other) => other - one);
}

function addUpMonths(source: KeywordItems, chosen: Int32Array, year: number | 'all') {
  const { lists: { starts, spellings, keywordOf, keys }, saleStarts, saleDay, saleAmount, agency } = source;
  const size = MONTHS * keys.length;
  const sums: MonthSums = {
    downloads: new Int32Array(size), earnings: new Float64Array(size), soldAssets: new Int32Array(size),
    spelling: new Int32Array(size), agencies: new Uint8Array(size),
  };
  const downloads = Array.from({ length: MONTHS }, () => 0);
  const [counts, amounts, soldYears] = [new Int32Array(MONTHS), new Float64Array(MONTHS), new Int32Array(MONTHS)];
  for (const item of chosen) {
    if (saleStarts[item] === saleStarts[item + 1]) continue;
    for (const column of [counts, amounts, soldYears]) column.fill(0);
    let lastMonth = NONE;
    for (let sale = saleStarts[item]!; sale < saleStarts[item + 1]!; sale += 1) {
      const month = toMonth(saleDay[sale]!);
      if (year !== 'all' && getYear(month) !== year) continue;
      counts[month % MONTHS]! += 1;
      amounts[month % MONTHS]! += saleAmount[sale]!;
      // The item's sales are in order.
      if (month !== lastMonth) soldYears[month % MONTHS]! += 1;
      lastMonth = month;
    }
    for (let month = 0; month < MONTHS; month += 1) {
      if (counts[month] === 0) continue;
      downloads[month]! += counts[month]!;
      for (let place = starts[item]!; place < starts[item + 1]!; place += 1) {
        const slot = month * keys.length + keywordOf[spellings[place]!]!;
        if (sums.downloads[slot] === 0) sums.spelling[slot] = spellings[place]!;
        sums.downloads[slot]! += counts[month]!;
        sums.earnings[slot]! += amounts[month]!;
        sums.soldAssets[slot]! += soldYears[month]!;
        sums.agencies[slot]! |= 1 << agency[item]!;
      }
    }
  }
  return { sums, downloads };
}

/** The best of thousands of keywords, as places in the sums: sorting all of them would take longer than adding them up. */
function findBest({ lists }: KeywordItems, sums: MonthSums, month: number): number[] {
  const best: number[] = [];
  const getText = (slot: number) => lists.texts[sums.spelling[slot]!]!;
  const rank = (one: number, other: number) => (
    round(sums.earnings[other]!) - round(sums.earnings[one]!)
    || sums.downloads[other]! - sums.downloads[one]!
    || compare(getText(one), getText(other)));
  for (let slot = month * lists.keys.length; slot < (month + 1) * lists.keys.length; slot += 1) {
    if (sums.downloads[slot] === 0 || (best.length === MOST_ROWS && rank(slot, best.at(-1)!) >= 0)) continue;
    if (best.length === MOST_ROWS) best.pop();
    const place = best.findIndex(other => rank(slot, other) < 0);
    best.splice(place === -1 ? best.length : place, 0, slot);
  }
  return best;
}

/** How many items with the keyword were online in the month: for the leaders only, since most keywords lead nowhere. */
function countOnline(
  { lists: { starts, spellings, keywordOf, keys }, onlineDay, agency }: KeywordItems, chosen: Int32Array,
  best: number[][], { agencies }: MonthSums, year: number | 'all', latestDay: number,
): Map<number, number> {
  const counts = new Map<number, number>();
  const slotsOf: (number[] | undefined)[] = Array.from({ length: keys.length });
  for (const slot of best.flat()) (slotsOf[slot % keys.length] ??= []).push(slot);
  for (const item of chosen) {
    const online = onlineDay[item] === NONE ? latestDay : onlineDay[item]!;
    for (let place = starts[item]!; place < starts[item + 1]!; place += 1) {
      for (const slot of slotsOf[keywordOf[spellings[place]!]!] ?? []) {
        const times = countMonth(Math.floor(slot / keys.length), online, year, latestDay);
        if (times === 0) continue;
        counts.set(slot, (counts.get(slot) ?? 0) + times);
        agencies[slot]! |= 1 << agency[item]!;
      }
    }
  }
  return counts;
}

/** How often a month of the calendar has come since an item is online: in a chosen year, once at most. */
function countMonth(month: number, online: number, year: number | 'all', latestDay: number): number {
  const [first, last] = [toMonth(online), toMonth(latestDay)];
  if (year !== 'all') {
    const wanted = year * MONTHS + month;
    return wanted >= first && wanted <= last && online <= latestDay ? 1 : 0;
  }
  const firstYear = getYear(first) + (month < first % MONTHS ? 1 : 0);
  const lastYear = getYear(last) - (month > last % MONTHS ? 1 : 0);
  return Math.max(lastYear - firstYear + 1, 0);
}

function finishRow({ lists }: KeywordItems, sums: MonthSums, slot: number, assets: number): MonthlyLeaderRow {
  const [soldAssets, downloads, earnings] = [sums.soldAssets[slot]!, sums.downloads[slot]!, sums.earnings[slot]!];
  return {
    keyword: lists.texts[sums.spelling[slot]!]!,
    assets,
    soldAssets,
    soldPercent: round((soldAssets / (assets || 1)) * 100, 1),
    downloads,
    earnings: round(earnings),
    rpd: round(earnings / downloads),
    rpi: round(earnings / (assets || 1), 4),
    agencies: countBits(sums.agencies[slot]!),
  };
}
