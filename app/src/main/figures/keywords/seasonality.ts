/*
 * Lays the sales of the matching items out on a grid of months, one cell for each month from the
 * oldest to the newest year, and derives a calendar, a history and a season from it. The grid is
 * filled first, with items online and sales; cells stay unrounded until `finish`, so that the same
 * month of several years can be added up exactly as stored. `findSeason` then reads one metric of
 * the twelve sums.
 */
import { getYear, toDayText, toMonth } from '../../../shared/calendar.ts';
import {
  KEYWORD_SEASON_METRICS, type KeywordSeasonality, type KeywordSeasonalityQuery, type SeasonalityMonth,
} from '../../../shared/keywords.ts';
import { round } from '../../common/numbers.ts';
import { pick } from '../../common/sanitizing.ts';
import { NONE } from '../../database/salesData/index.ts';
import type { KeywordItems } from './items.ts';
import { findYears } from './leaders.ts';

type Cell = Pick<SeasonalityMonth, 'downloads' | 'earnings' | 'soldAssets' | 'assetsOnline'>;
/**
 * The three are null together, when there is no peak.
 */
type Season = Pick<KeywordSeasonality, 'peakMonth' | 'seasonStart' | 'recommendedUploadMonth'>;

const MONTHS = 12;
/** Of the peak: a month below it is out of season. */
const SEASON_SHARE = 0.15;
const MONTHS_AHEAD = 2;

/** How the sales of some items spread over the calendar. The years are those in which any of the chosen items sold. */
export function readSeasonality(
  source: KeywordItems, chosen: Int32Array, matching: Int32Array, query: Partial<KeywordSeasonalityQuery>, latestDay: number,
): KeywordSeasonality {
  // The years come newest first. Those between them get cells too: sales in 2021 and 2023 make 36.
  // Without sales, the grid is the year of the latest day.
  const sold = findYears(source, chosen);
  const latestMonth = toMonth(latestDay);
  const newest = sold[0] ?? getYear(latestMonth);
  const oldest = sold.at(-1) ?? newest;
  const cells = Array.from({ length: (newest - oldest + 1) * MONTHS }, createCell);
  let firstDay = Infinity;
  for (const item of matching) {
    // An item without a known day counts as online from the start of the grid.
    const online = source.onlineDay[item] === NONE ? oldest * MONTHS : toMonth(source.onlineDay[item]!);
    const end = Math.min(latestMonth, newest * MONTHS + MONTHS - 1);
    // Items that came online earlier are counted from the first cell, and no month after the
    // latest day is counted.
    for (let month = Math.max(online, oldest * MONTHS); month <= end; month += 1) {
      cells[month - oldest * MONTHS]!.assetsOnline += 1;
    }
    // `matching` must be part of `chosen`: a sale in a year outside the grid would have no cell.
    firstDay = Math.min(firstDay, addSales(source, item, cells, oldest * MONTHS));
  }

  // Adding up before `finish` makes the rate one of all years together, not a mean of yearly
  // rates.
  const months = Array.from({ length: MONTHS }, (_, month) => finish(addUp(cells.filter((_, place) => place % MONTHS === month)), month));
  const metric = pick(KEYWORD_SEASON_METRICS, query.metric, 'downloads');
  const historyYears = newest - oldest + 1;
  return {
    keyword: String(query.keyword ?? ''),
    matchedAssets: matching.length,
    metric,
    months,
    history: Array.from({ length: historyYears }, (_, index) => {
      // Newest year first: of three years, index 0 starts at cell 24. Each slice begins in
      // January, so the index that `map` hands to `finish` is the month.
      const start = (historyYears - 1 - index) * MONTHS;
      return { year: newest - index, months: cells.slice(start, start + MONTHS).map(finish) };
    }),
    ...findSeason(months.map(month => month[metric])),
    firstSale: firstDay === Infinity ? null : toDayText(firstDay),
    historyYears,
  };
}

/** From the months' values. The season is the run of months up to the peak that reach `SEASON_SHARE` of it. */
export function findSeason(values: readonly number[]): Season {
  // The 0 keeps an empty list from giving -Infinity.
  const peak = Math.max(...values, 0);
  if (peak === 0) return { peakMonth: null, seasonStart: null, recommendedUploadMonth: null };
  const peakMonth = values.indexOf(peak);
  let seasonStart = peakMonth;
  // Walks back from the peak, across the turn of the year, and stops at the first weak month. With
  // December 100, November 40, October 20 and September 10, the limit is 15: the season starts in
  // October (9), and the upload month is (9 + 12 - 2) % 12 = 7, August.
  for (let step = 1; step < MONTHS; step += 1) {
    const month = (peakMonth - step + MONTHS) % MONTHS;
    if (values[month]! < SEASON_SHARE * peak) break;
    seasonStart = month;
  }
  return { peakMonth, seasonStart, recommendedUploadMonth: (seasonStart + MONTHS - MONTHS_AHEAD) % MONTHS };
}

/** Adds an item's sales to the cells of their months, and returns the day of its first one. */
function addSales(
  { saleStarts, saleDay, saleAmount }: KeywordItems, item: number, cells: Cell[], firstMonth: number,
): number {
  const [first, end] = [saleStarts[item]!, saleStarts[item + 1]!];
  let lastMonth = NONE;
  for (let sale = first; sale < end; sale += 1) {
    const month = toMonth(saleDay[sale]!);
    const cell = cells[month - firstMonth]!;
    cell.downloads += 1;
    cell.earnings += saleAmount[sale]!;
    // An item counts once a month however often it sells, which relies on its sales being in order
    // of day.
    if (month !== lastMonth) cell.soldAssets += 1;
    lastMonth = month;
  }
  // Infinity leaves the caller's minimum as it was.
  return first === end ? Infinity : saleDay[first]!;
}

function createCell(): Cell {
  return { downloads: 0, earnings: 0, soldAssets: 0, assetsOnline: 0 };
}

function addUp(cells: Cell[]): Cell {
  const sum = createCell();
  for (const cell of cells) for (const name of Object.keys(sum) as (keyof Cell)[]) sum[name] += cell[name];
  return sum;
}

function finish(cell: Cell, month: number): SeasonalityMonth {
  // Downloads per hundred items online, each counted once for every month: 3 downloads with 60
  // online give 5. With none online it divides by 1.
  const rate = round((cell.downloads / (cell.assetsOnline || 1)) * 100);
  return { month, ...cell, earnings: round(cell.earnings), rate };
}
