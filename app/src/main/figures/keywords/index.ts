/*
 * Answers four questions about keywords through shared steps: the table with its cloud and monthly
 * leaders, one keyword's details, the export, and the seasonality. `readQuery` completes a
 * question, `choose` fetches the columns and picks items, and `load` narrows these to the selected
 * ones. Table and export then total the selection and finish the keywords that pass the filters,
 * while seasonality stops at `choose`. Items and keywords travel as places in the columns of
 * `source`, so they mean something only together with it.
 */
import type { Database } from 'better-sqlite3';
import { NAMED_AGENCIES } from '../../../shared/agencies.ts';
import { formatUtcDate, toDayNumber } from '../../../shared/calendar.ts';
import type {
  KeywordAnalysisResult, KeywordDetails, KeywordDetailsQuery, KeywordMetric, KeywordQuery, KeywordSeasonality,
  KeywordSeasonalityQuery,
} from '../../../shared/keywords.ts';
import { filterRows, getSalesData } from '../../database/salesData/index.ts';
import { createCloud } from './cloud.ts';
import { createKeywordTest, describeKeyword } from './details.ts';
import { getKeywordItems, type KeywordItems } from './items.ts';
import { getMonthlyLeaders } from './leaders.ts';
import { toKeywordKey } from './lists.ts';
import { type KeywordSelection, readQuery } from './query.ts';
import { readSeasonality } from './seasonality.ts';
import { chooseItems, selectSoldItems } from './selection.ts';
import { aggregate, finishMetric, type KeywordTotals } from './totals.ts';

const { compare } = new Intl.Collator();

/** Answers which keywords of the portfolio sell, and in which months. All days are those of UTC. */
export function createKeywordAnalysisRepository(db: Database, now = Date.now) {
  // Checked here so that a wrong argument fails at creation, not at the first question.
  if (typeof db?.prepare !== 'function') throw new Error('Keyword analysis requires an open database.');

  function getKeywordAnalysis(query: KeywordQuery = {}): KeywordAnalysisResult {
    const selection = readQuery(query);
    const { data, source, chosen, latestDay, selected } = load(selection);
    const totals = aggregate(source, selected);
    // Sorting in place is harmless, since `matchKeywords` returns a new array.
    const matching = matchKeywords(source, totals, selection).sort(createOrder(selection));
    const { pageSize } = selection;
    // At least one page, so that an empty table still has page 1. With 51 matches and 25 rows a
    // page there are 3 pages; page 9 becomes page 3, whose slice from 50 holds one row.
    const pageCount = Math.max(Math.ceil(matching.length / pageSize), 1);
    const page = Math.min(selection.page, pageCount);
    const { agency, media, salesPeriod, uploadPeriod, status, minimumAssets, search, sort, direction } = selection;
    // Cloud and monthly leaders get `chosen`, the items before `load` narrows them; rows and
    // summary rest on `selected`. `eligibleKeywords` applies the minimum of assets but not the
    // search, so it can exceed the pagination's total.
    return {
      generatedAt: new Date(now()).toISOString(),
      agencies: NAMED_AGENCIES,
      filters: { agency, media, salesPeriod, uploadPeriod, status, minimumAssets, search, sort, direction },
      ...createCloud(source, chosen, selection.cloudWeight, latestDay),
      rows: matching.slice((page - 1) * pageSize, page * pageSize),
      pagination: { page, pageSize, total: matching.length, pageCount },
      monthly: getMonthlyLeaders(data, source, chosen, selection, latestDay),
      summary: {
        assets: selected.items.length,
        keywords: totals.met.length,
        eligibleKeywords: totals.met.filter(keyword => totals.assets[keyword]! >= minimumAssets).length,
      },
    };
  }

  /** Null when none of the chosen items has the keyword. */
  function getKeywordDetails(query: Partial<KeywordDetailsQuery> = {}): KeywordDetails | null {
    const { data, source, selected } = load(readQuery(query));
    const keyword = source.lists.keys.indexOf(toKeywordKey(query.keyword));
    // -1 means that no stored list has the keyword at all; one that is merely absent from the
    // selection is left to `describeKeyword`.
    return keyword === -1 ? null : describeKeyword(source, data.agencies, selected, keyword);
  }

  /** Every keyword that the table has on any of its pages. */
  function getKeywordExport(query: KeywordQuery = {}): KeywordMetric[] {
    const selection = readQuery(query);
    const { source, selected } = load(selection);
    // Earnings decide the order here, whatever `sort` and `direction` ask for; equal earners stay
    // in the order of `totals.met`, as the sort is stable.
    return matchKeywords(source, aggregate(source, selected), selection)
      .sort((one, other) => other.earnings - one.earnings);
  }

  function getKeywordSeasonality(query: Partial<KeywordSeasonalityQuery> = {}): KeywordSeasonality {
    // Only agency and media are passed on; the other filters take their defaults.
    const { source, chosen, latestDay } = choose(readQuery({ agency: query.agency, media: query.media }));
    const isMatching = createKeywordTest(source, source.lists.keys.indexOf(toKeywordKey(query.keyword)));
    return readSeasonality(source, chosen, filterRows(chosen, isMatching), query, latestDay);
  }

  function load(selection: KeywordSelection) {
    const base = choose(selection);
    return { ...base, selected: selectSoldItems(base.source, base.chosen, selection, base.latestDay) };
  }

  function choose(selection: KeywordSelection) {
    // The items must come from this same `data`, because `source.agency` holds places in its list
    // of agencies.
    const data = getSalesData(db);
    const source = getKeywordItems(db, data);
    return {
      data,
      source,
      chosen: chooseItems(source, data.agencies, selection),
      latestDay: source.latestDay ?? toDayNumber(formatUtcDate(new Date(now())))!,
    };
  }

  return { getKeywordAnalysis, getKeywordDetails, getKeywordExport, getKeywordSeasonality };
}

/** The keywords that the filters leave, in the order in which the items have them. */
function matchKeywords(source: KeywordItems, totals: KeywordTotals, selection: KeywordSelection): KeywordMetric[] {
  // Brought into the form of `keys`, so case doesn't matter. An empty search is part of every key
  // and leaves all of them.
  const search = toKeywordKey(selection.search);
  return totals.met
    .filter(keyword => totals.assets[keyword]! >= selection.minimumAssets && source.lists.keys[keyword]!.includes(search))
    .map(keyword => finishMetric(source, totals, keyword));
}

function createOrder({ sort, direction }: KeywordSelection): (one: KeywordMetric, other: KeywordMetric) => number {
  const sign = direction === 'asc' ? 1 : -1;
  if (sort === 'keyword') return (one, other) => sign * compare(one.keyword, other.keyword);
  // The direction turns only the metric: equal values are in alphabetical order either way.
  // Descending, 5 against 8 gives -1 * (5 - 8) = 3, which puts 8 first.
  return (one, other) => sign * (one[sort] - other[sort]) || compare(one.keyword, other.keyword);
}
