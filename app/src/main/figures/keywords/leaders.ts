import { getYear, toMonth } from '../../../shared/calendar.ts';
import type { KeywordMonths, MonthlyLeaderRow } from '../../../shared/keywords.ts';
import { round } from '../../common/numbers.ts';
import { NONE, type SalesData } from '../../database/salesData/index.ts';
import type { KeywordItems } from './items.ts';
import type { KeywordSelection } from './query.ts';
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
  /** A bit for each agency. */
  agencies: Int32Array;
}

/**
 * The keywords that earned most in each month of the calendar, in one year or in all of them. They are kept while the
 * user changes other filters, the order of the table or its page.
 */
export function getMonthlyLeaders(
  data: SalesData, source: KeywordItems, chosen: Int32Array, { agency, media, leaderYear }: KeywordSelection, latestDay: number,
): KeywordMonths {
  const kept = data.keep(getMonthlyLeaders, () => new Map<string, KeywordMonths>());
  const key = [agency, media, leaderYear, latestDay].join();
  if (!kept.has(key)) kept.set(key, findMonthlyLeaders(source, chosen, leaderYear, latestDay));
  return kept.get(key)!;
}

function findMonthlyLeaders(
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
      rows: best[month]!.map(slot => finishRow(source, sums, slot, assets.get(slot)!)),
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
    spelling: new Int32Array(size), agencies: new Int32Array(size),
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

/**
 * How many items with the keyword were online in the month, for the leaders only: most keywords lead in no month. Items that
 * came online in the same month count alike, so that each item is looked at once, not for every month.
 */
function countOnline(
  { lists: { starts, spellings, keywordOf, keys }, onlineDay, agency }: KeywordItems, chosen: Int32Array,
  best: number[][], { agencies }: MonthSums, year: number | 'all', latestDay: number,
): Map<number, number> {
  const leading = [...new Set(best.flat().map(slot => slot % keys.length))];
  const placeOf = new Int32Array(keys.length).fill(NONE);
  leading.forEach((keyword, place) => { placeOf[keyword] = place; });
  const latestMonth = toMonth(latestDay);
  const onlineMonth = chosen.map(item => toMonth(onlineDay[item] === NONE ? latestDay : onlineDay[item]!));
  const firstMonth = onlineMonth.reduce((first, month) => Math.min(first, month), latestMonth);
  const agencyCount = agency.reduce((last, place) => Math.max(last, place), 0) + 1;
  const span = latestMonth - firstMonth + 1;
  /** By leading keyword, agency and month, counted from the first. */
  const arrivals = new Int32Array(leading.length * agencyCount * span);
  for (let entry = 0; entry < chosen.length; entry += 1) {
    const item = chosen[entry]!;
    const month = onlineMonth[entry]!;
    if (month > latestMonth || (year !== 'all' && onlineDay[item]! > latestDay)) continue;
    for (let place = starts[item]!; place < starts[item + 1]!; place += 1) {
      const leader = placeOf[keywordOf[spellings[place]!]!]!;
      if (leader !== NONE) arrivals[(leader * agencyCount + agency[item]!) * span + month - firstMonth]! += 1;
    }
  }

  return new Map(best.flat().map(slot => {
    const start = placeOf[slot % keys.length]! * agencyCount * span;
    let count = 0;
    for (let place = 0; place < agencyCount * span; place += 1) {
      if (arrivals[start + place] === 0) continue;
      const times = countMonth(Math.floor(slot / keys.length), firstMonth + (place % span), latestMonth, year);
      count += arrivals[start + place]! * times;
      if (times > 0) agencies[slot]! |= 1 << Math.floor(place / span);
    }
    return [slot, count];
  }));
}

/** How often a month of the calendar has come between two months: in a chosen year, once at most. */
function countMonth(month: number, first: number, last: number, year: number | 'all'): number {
  if (year !== 'all') {
    const wanted = year * MONTHS + month;
    return wanted >= first && wanted <= last ? 1 : 0;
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
