/*
 * Searches the stored records by text and answers with one page of files, each described by all
 * its agencies' records. The question is first brought into a valid form, then SQL finds matching
 * records, and these are reduced to distinct file numbers in order of age. That list is kept in
 * the answer cache under query, agency and media, without the page. Only the files of the
 * requested page are then read in full.
 */
import type { Database } from 'better-sqlite3';
import {
  PORTFOLIO_MEDIA, type PortfolioSearchItem, type PortfolioSearchPage, type PortfolioSearchQuery,
} from '../../shared/portfolio.ts';
import type { AnswerCache } from '../database/answerCache.ts';
import { createFileKeys, getItemIndex, NONE, type SalesData } from '../database/salesData/index.ts';
import { assetKind, getItemKinds, isVideo } from './assetKinds.ts';
import { normalizedFilename } from './filenames.ts';
import type { PortfolioFiles } from './portfolioFiles.ts';
import { type AssetRecord, compareAgencies, readAssets } from './records.ts';
import { firstValue, sanitizeAgency } from './values.ts';

type Selection = Pick<PortfolioSearchPage, 'query' | 'agency' | 'media' | 'page'>;

const PAGE_SIZE = 25;

// Keywords are searched as the list that is stored.
const SEARCH = `
  SELECT id FROM assets
  WHERE (@agency = 'all' OR agency_id = @agency) AND (
    title LIKE @pattern ESCAPE '\\' OR original_filename LIKE @pattern ESCAPE '\\'
    OR asset_id LIKE @pattern ESCAPE '\\' OR keywords LIKE @pattern ESCAPE '\\'
  )
  ORDER BY COALESCE(upload_timestamp, upload_date, first_seen_at) DESC, id DESC`;

/** Finds files by a text that any agency's record of them holds, the newest first. */
export function searchAssets(
  db: Database, getData: () => { data: SalesData; portfolio: PortfolioFiles }, answers: AnswerCache,
  question: PortfolioSearchQuery,
): PortfolioSearchPage {
  const selection = readQuery(question);
  // Leaves before getData is called: without this, the pattern would be '%%' and match nearly
  // everything.
  if (selection.query === '') return { ...selection, page: 1, pageSize: PAGE_SIZE, total: 0, items: [] };
  const { data, portfolio } = getData();
  const { query, agency, media } = selection;
  // The way through the pages needs no new search.
  const files = answers.get(JSON.stringify([query, agency, media]), () => findFiles(db, data, portfolio, selection));
  // Page 3 starts at 50 and covers places 50 to 74. A page beyond the end gives no items but still
  // the true total.
  const start = (selection.page - 1) * PAGE_SIZE;
  return {
    ...selection,
    pageSize: PAGE_SIZE,
    total: files.length,
    items: describeFiles(db, data, portfolio, [...files.subarray(start, start + PAGE_SIZE)]),
  };
}

function readQuery({ query, agency, media, page }: PortfolioSearchQuery): Selection {
  // Text that is no number gives NaN, which fails the comparison below and leads to page 1, as do
  // 0 and negative numbers.
  const number = Number.parseInt(String(page), 10);
  return {
    query: String(query ?? '').trim(),
    agency: sanitizeAgency(agency),
    media: PORTFOLIO_MEDIA.find(known => known === media) ?? 'all',
    page: number >= 1 ? number : 1,
  };
}

function findFiles(
  db: Database, data: SalesData, { ofItem, isUsable }: PortfolioFiles, { query, agency, media }: Selection,
): Int32Array {
  // Puts a backslash before LIKE's wildcards and before the backslash itself, matching the ESCAPE
  // in SEARCH. The query 100% becomes %100\%%, which finds a real percent sign.
  const pattern = `%${query.replace(/[\\%_]/g, '\\$&')}%`;
  const ids = db.prepare<[object], number>(SEARCH).pluck().all({ agency, pattern });
  const placeOf = getItemIndex(data);
  const { place, kinds } = getItemKinds(data);
  // Decided once for each kind instead of for each record; `place` leads from an item to its entry
  // here. Media other than 'all' and 'videos' keeps what is no video.
  const isWanted = kinds.map(kind => media === 'all' || isVideo(kind) === (media === 'videos'));
  // A set keeps the place of the first insertion, so a file that several records match appears
  // once, where its newest match stands: files 7, 3, 7 become 7, 3.
  const files = new Set<number>();
  for (const id of ids) {
    const item = placeOf(id);
    // Records that the sales data has no item for are passed over, and NONE must be ruled out
    // before it is used as an index.
    if (item !== NONE && isUsable(item) && isWanted[place[item]!]) files.add(ofItem[item]!);
  }
  return Int32Array.from(files);
}

/** Also shows the agencies that were not searched, and the records that don't hold the text. */
function describeFiles(
  db: Database, data: SalesData, portfolio: PortfolioFiles, files: readonly number[],
): PortfolioSearchItem[] {
  const { getKey } = createFileKeys(db, data, normalizedFilename);
  // getItems brings in every item of the file, not just those that matched.
  return files.map(file => describeFile(getKey(file), readAssets(db, data, portfolio.getItems(file))));
}

/**
 * Needs at least one record. The first alone decides filename, media type and gaps, while title,
 * thumbnail and upload date may come from a later one. The records are copied before sorting,
 * because sort would reorder the caller's array.
 */
function describeFile(key: string, records: readonly AssetRecord[]): PortfolioSearchItem {
  const first = records[0]!;
  return {
    key,
    title: getTitle(records) ?? first.source_id,
    originalFilename: first.original_filename,
    mediaType: assetKind(first),
    thumbnailUrl: firstValue(...records.map(record => record.thumbnail_url)),
    uploadDate: firstValue(...records.map(record => record.upload_date)),
    agencies: [...records].sort(compareAgencies).map(record => ({
      id: record.agency_id,
      assetId: getAssetId(record),
      publicUrl: record.public_url,
    })),
    missingMetadata: listGaps(first),
  };
}

/**
 * Any record's title goes before the first record's filename, and that before its asset_id. `||`
 * also passes over an empty filename.
 */
export function getTitle(records: readonly AssetRecord[]): string | null {
  return firstValue(...records.map(({ title }) => title)) ?? (records[0]!.original_filename || records[0]!.asset_id);
}

export function getAssetId({ asset_id: id, source_id: sourceId }: AssetRecord): string {
  return firstValue(id) ?? sourceId;
}

/**
 * Looks at one record only: keywords that just another agency's record holds still count as
 * missing.
 */
function listGaps(record: AssetRecord): PortfolioSearchItem['missingMetadata'] {
  // A comparison with null is false, so unknown dimensions count as a gap like those of 0, and one
  // missing side is enough.
  const gaps = {
    title: !record.title,
    filename: !record.original_filename,
    keywords: !record.keywords,
    dimensions: !(record.width_px! > 0 && record.height_px! > 0),
  };
  return (Object.keys(gaps) as (keyof typeof gaps)[]).filter(name => gaps[name]);
}
