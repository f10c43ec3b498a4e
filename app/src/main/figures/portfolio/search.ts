import type { Database } from 'better-sqlite3';
import { AGENCY_ORDER } from '../../../shared/agencies.ts';
import {
  PORTFOLIO_MEDIA, type PortfolioSearchItem, type PortfolioSearchPage, type PortfolioSearchQuery,
} from '../../../shared/portfolio.ts';
import { pick, sanitizeAgency } from '../../common/sanitizing.ts';
import { createFileKeys, filterRows, getItemIndex, NONE, type PortfolioData } from '../../database/salesData/index.ts';
import { getPortfolioKind, getPortfolioKinds, isVideo } from './assetKinds.ts';
import type { PortfolioFiles } from './portfolioFiles.ts';
import { type AssetRecord, compareAgencies, readAssets } from './records.ts';
import { firstValue } from './values.ts';

type Selection = Pick<PortfolioSearchPage, 'query' | 'agency' | 'media' | 'page'>;

const PAGE_SIZE = 25;

// Keywords are searched as the list that is stored.
const HOLDS_TEXT = `(
    title LIKE @pattern ESCAPE '\\' OR original_filename LIKE @pattern ESCAPE '\\'
    OR asset_id LIKE @pattern ESCAPE '\\' OR keywords LIKE @pattern ESCAPE '\\'
  )`;
const NEWEST_FIRST = 'ORDER BY COALESCE(upload_timestamp, upload_date, first_seen_at) DESC, id DESC';
const SEARCH_ALL = `SELECT id FROM assets WHERE ${HOLDS_TEXT} ${NEWEST_FIRST}`;
const SEARCH_FOUND = `
  SELECT id FROM assets WHERE id IN (SELECT value FROM json_each(@found)) AND ${HOLDS_TEXT} ${NEWEST_FIRST}`;

/** Finds files by a text that any agency's record of them holds, the newest first. */
export function searchAssets(
  db: Database, getData: () => { data: PortfolioData; portfolio: PortfolioFiles }, question: PortfolioSearchQuery,
): PortfolioSearchPage {
  const selection = readQuery(question);
  if (selection.query === '') return { ...selection, page: 1, pageSize: PAGE_SIZE, total: 0, items: [] };
  const { data, portfolio } = getData();
  const files = findFiles(db, data, portfolio, selection);
  const start = (selection.page - 1) * PAGE_SIZE;
  return {
    ...selection,
    pageSize: PAGE_SIZE,
    total: files.length,
    items: describeFiles(db, data, portfolio, files.slice(start, start + PAGE_SIZE)),
  };
}

function readQuery({ query, agency, media, page }: PortfolioSearchQuery): Selection {
  const number = Number.parseInt(String(page), 10);
  return {
    query: String(query ?? '').trim(),
    agency: sanitizeAgency(agency),
    media: pick(PORTFOLIO_MEDIA, media, 'all'),
    page: number >= 1 ? number : 1,
  };
}

function findFiles(
  db: Database, data: PortfolioData, portfolio: PortfolioFiles, { query, agency, media }: Selection,
): number[] {
  const { place, portfolioKinds } = getPortfolioKinds(data);
  const isWantedKind = portfolioKinds.map(kind => media === 'all' || isVideo(kind) === (media === 'videos'));
  const isWantedAgency = AGENCY_ORDER.map(id => agency === 'all' || id === agency);
  const files = new Set<number>();
  for (const item of findItems(db, data, portfolio, query)) {
    if (isWantedKind[place[item]!] && isWantedAgency[portfolio.agency[item]!]) files.add(portfolio.ofItem[item]!);
  }
  return [...files];
}

/**
 * The items that hold the text, the newest first. They are kept for the way through the pages and for other filters, and a
 * text that goes on from the last one ("sunset" after "sun") is looked for only among them.
 */
function findItems(db: Database, data: PortfolioData, { isUsable }: PortfolioFiles, query: string): Int32Array {
  const last = data.keep(findItems, () => ({ query: '', items: new Int32Array() }));
  if (query === last.query) return last.items;
  const pattern = findAnywhere(query);
  // Where most items were found, reading all in their order is faster.
  const goesOn = last.query !== '' && query.includes(last.query) && last.items.length < data.items.storedCount / 2;
  const found = goesOn ? `[${last.items.map(item => data.items.id[item]!)}]` : null;
  const ids = db.prepare<[object], number>(goesOn ? SEARCH_FOUND : SEARCH_ALL).pluck().all({ pattern, found });
  const items = filterRows(new Int32Array(ids).map(getItemIndex(data)), item => item !== NONE && isUsable(item));
  Object.assign(last, { query, items });
  return items;
}

/** The pattern for `LIKE … ESCAPE '\\'` that finds the text wherever it stands. */
export function findAnywhere(text: string): string {
  return `%${text.replace(/[\\%_]/g, '\\$&')}%`;
}

/** Also shows the agencies that were not searched, and the records that don't hold the text. */
function describeFiles(
  db: Database, data: PortfolioData, portfolio: PortfolioFiles, files: readonly number[],
): PortfolioSearchItem[] {
  const { getKey } = createFileKeys(db, data);
  return files.map(file => describeFile(getKey(file), readAssets(db, data, portfolio.getItems(file))));
}

function describeFile(key: string, records: readonly AssetRecord[]): PortfolioSearchItem {
  const first = records[0]!;
  return {
    key,
    title: getTitle(records) ?? first.source_id,
    originalFilename: first.original_filename,
    mediaType: getPortfolioKind(first),
    thumbnailUrl: firstValue(...records.map(record => record.thumbnail_url)),
    // The day on which the first agency got it.
    uploadDate: records.map(record => record.upload_date).filter(day => day !== null).sort()[0] ?? null,
    agencies: [...records].sort(compareAgencies).map(record => ({
      id: record.agency_id,
      assetId: getAssetId(record),
      publicUrl: record.public_url,
    })),
    missingMetadata: listGaps(records),
  };
}

export function getTitle(records: readonly AssetRecord[]): string | null {
  return firstValue(...records.map(({ title }) => title)) ?? (records[0]!.original_filename || records[0]!.asset_id);
}

export function getAssetId({ asset_id: id, source_id: sourceId }: AssetRecord): string {
  return firstValue(id) ?? sourceId;
}

/** What no agency tells of the file. */
function listGaps(records: readonly AssetRecord[]): PortfolioSearchItem['missingMetadata'] {
  const gaps = {
    title: records.every(({ title }) => !title),
    filename: records.every(({ original_filename: filename }) => !filename),
    keywords: records.every(({ keywords }) => !keywords),
    dimensions: !records.some(({ width_px: width, height_px: height }) => width! > 0 && height! > 0),
  };
  return (Object.keys(gaps) as (keyof typeof gaps)[]).filter(name => gaps[name]);
}
