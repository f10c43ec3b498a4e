/*
 * Finds one page of the files that are for sale now, for choosing among them. A sort order covers
 * all files and is kept with the sales data, so a query only filters that order, cuts out a page
 * and describes the files on it. Filters and orders work on columns indexed by file number, while
 * text search and titles go through the items, several of which can belong to one file.
 */
import type { Database } from 'better-sqlite3';
import { AGENCY_ORDER, type AgencyId } from '../../../shared/agencies.ts';
import { toDayNumber } from '../../../shared/calendar.ts';
import { type CollectionAssetPage, type CollectionAssetQuery, FILE_SORTS } from '../../../shared/collections.ts';
import { pick } from '../../common/sanitizing.ts';
import { filterRows, getItemIndex, loadColumns, NONE, type SalesData } from '../../database/salesData/index.ts';
import { getPortfolioFiles } from '../portfolio/portfolioFiles.ts';
import { findAnywhere } from '../portfolio/search.ts';
import { createTextTest } from '../soldFiles/search.ts';
import { describeFiles } from './describe.ts';
import { getCollectedFiles, getListedFiles } from './files.ts';
import { getFileSales } from './fileSales.ts';

type Sort = NonNullable<CollectionAssetQuery['sort']>;

const PAGE_SIZE = 40;
const SEARCH_IDS = "SELECT id FROM assets WHERE asset_id LIKE ? ESCAPE '\\'";

/** Every order is worked out once for all files: filters leave it as it is. */
const ORDERS: Record<Sort, (db: Database, data: SalesData) => Int32Array> = {
  newest: (db, data) => sortByDay(db, data, -1),
  oldest: (db, data) => sortByDay(db, data, 1),
  earnings: sortByEarnings,
  title: sortByTitle,
};

/** One page of the portfolio's files for those who choose among them. */
export function searchFiles(db: Database, data: SalesData, query: CollectionAssetQuery): CollectionAssetPage {
  const sort = pick(FILE_SORTS, query.sort, 'newest');
  // The order is kept under the function itself, so `ORDERS` must hold the same functions for
  // every query; one created per call would never be found again.
  const order = data.keep(ORDERS[sort], () => ORDERS[sort](db, data));
  const found = filterRows(order, createFilter(db, data, query));
  // A size of 100 becomes 60 and a size of 5 becomes 20; a missing or unreadable one becomes 40.
  const pageSize = Math.min(Math.max(readCount(query.pageSize, PAGE_SIZE), 20), 60);
  const pages = Math.max(Math.ceil(found.length / pageSize), 1);
  // With 95 files at 40 a page there are 3 pages. Asking for page 9 gives page 3, with the last 15
  // files. An empty result still has page 1.
  const page = Math.min(Math.max(readCount(query.page, 1), 1), pages);
  const files = found.subarray((page - 1) * pageSize, page * pageSize);
  return { page, pageSize, total: found.length, pages, items: describeFiles(db, data, [...files], getPortfolioFiles(data)) };
}

function createFilter(db: Database, data: SalesData, query: CollectionAssetQuery): (file: number) => boolean {
  const { agencies } = getListedFiles(db, data);
  // These come from the same source as in `describeFiles`, so the filters agree with the kind and
  // day that the page shows.
  const { isVideo, uploadDay } = getCollectedFiles(db, data);
  const wanted = readAgencies(query.agencies);
  const video = query.media === 'video' ? 1 : query.media === 'image' ? 0 : null;
  const from = toDayNumber(query.from);
  const to = toDayNumber(query.to);
  const text = String(query.search ?? '').trim().toLocaleLowerCase('en-US');
  // The search runs once per query, and each file then only looks up its mark.
  const isFound = text === '' ? null : findText(db, data, text);
  // As soon as either date limit is set, files without an upload day drop out.
  return file => (
    (wanted === 0 || (agencies[file]! & wanted) !== 0)
    && (video === null || isVideo[file] === video)
    && (from === null || (uploadDay[file] !== NONE && uploadDay[file]! >= from))
    && (to === null || (uploadDay[file] !== NONE && uploadDay[file]! <= to))
    && (isFound === null || isFound[file] === 1));
}

/** As bits; without any known agency there is no limit. */
function readAgencies(ids: unknown): number {
  if (!Array.isArray(ids)) return 0;
  // Agencies in places 0 and 2 give 1 | 4 = 5, and a file passes if it shares at least one bit.
  return AGENCY_ORDER.reduce((bits, id: AgencyId, place) => (ids.includes(id) ? bits | (1 << place) : bits), 0);
}

/** The files whose title, file name or number at any agency holds the text. */
function findText(db: Database, data: SalesData, text: string): Uint8Array {
  const { items, ofItem, count, isUsable } = getPortfolioFiles(data);
  const { title } = loadColumns(db, data, 'assets', ['title']);
  const isInTitle = createTextTest(title.texts, text);
  const isInName = createTextTest(data.items.names, text);
  const found = new Uint8Array(count);
  // A match on one item marks its whole file, whichever agency the item is at.
  for (const item of items) {
    if (isInTitle(title.place[item]!) || isInName(data.items.name[item]!)) found[ofItem[item]!] = 1;
  }
  const itemOf = getItemIndex(data);
  // The query covers the whole table, so its hits can include items that the loaded data lacks or
  // that don't count for the portfolio. Both are skipped.
  for (const id of db.prepare<[string], number>(SEARCH_IDS).pluck().iterate(findAnywhere(text))) {
    const item = itemOf(id);
    if (item !== NONE && isUsable(item)) found[ofItem[item]!] = 1;
  }
  return found;
}

/** Files without a day come last; those of one day keep their order. */
function sortByDay(db: Database, data: SalesData, direction: 1 | -1): Int32Array {
  const { files } = getListedFiles(db, data);
  const { uploadDay } = getCollectedFiles(db, data);
  // For newest first, days 100 and 200 rank as -100 and -200, which puts 200 ahead. The largest
  // rank keeps files without a day at the end in both directions.
  const getRank = (file: number) => (uploadDay[file] === NONE ? Number.MAX_SAFE_INTEGER : direction * uploadDay[file]!);
  return files.toSorted((one, other) => getRank(one) - getRank(other));
}

function sortByEarnings(db: Database, data: SalesData): Int32Array {
  const { files, agencies } = getListedFiles(db, data);
  const { getEarnings } = getFileSales(db, data);
  // Summing each file's sales once beforehand spares the comparison from repeating it.
  const earnings = new Float64Array(agencies.length);
  for (const file of files) earnings[file] = getEarnings(file);
  return files.toSorted((one, other) => earnings[other]! - earnings[one]!);
}

/** The title is the one that the first agency gives. */
function sortByTitle(db: Database, data: SalesData): Int32Array {
  const { items, ofItem, agency, count } = getPortfolioFiles(data);
  const { files } = getListedFiles(db, data);
  const { title } = loadColumns(db, data, 'assets', ['title']);
  const titles = new Array<string>(count);
  // The start value lies beyond every agency's place, so the first title found is accepted.
  const leader = new Uint8Array(count).fill(AGENCY_ORDER.length);
  for (const item of items) {
    const file = ofItem[item]!;
    const own = title.texts[title.place[item]!];
    if (own && agency[item]! < leader[file]!) {
      titles[file] = own;
      leader[file] = agency[item]!;
    } else {
      // A file name only fills a gap and leaves `leader` alone, so a title from any later item
      // still replaces it.
      titles[file] ??= data.items.names[data.items.name[item]!] ?? '';
    }
  }
  const { compare } = new Intl.Collator();
  return files.toSorted((one, other) => compare(titles[one]!, titles[other]!));
}

/** The whole number at the start of a text; 0 is none. */
function readCount(value: unknown, otherwise: number): number {
  // '40px' gives 40, while 'abc' and '0' give the fallback. Negative numbers pass, so the caller
  // has to limit the range.
  return Number.parseInt(String(value), 10) || otherwise;
}
