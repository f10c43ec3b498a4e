/*
 * Reads the files of chosen agencies from the database for the export, as one group per file with
 * an entry for each of these agencies that has it. The files are listed first, then read and
 * handed out in batches, which saves memory only if the caller doesn't collect the groups. Within
 * a group, gaps in what describes the file are filled from other agencies' records, while an
 * agency's offer, such as its price or upload date, stays its own.
 */
import type { Database } from 'better-sqlite3';
import { AGENCY_ORDER, type AgencyId } from '../../../shared/agencies.ts';
import type { PortfolioExportAsset, UniquePortfolioGroup } from '../../../shared/portfolio.ts';
import { isStructure } from '../../database/assetDb/helpers.ts';
import { createMatchKey } from '../../database/matchKey.ts';
import { getFileKey } from '../../database/normalization/assets/originalFilename.ts';
import { getFiles, type PortfolioData } from '../../database/salesData/index.ts';
import { getPortfolioKind } from './assetKinds.ts';
import { parseTiers } from './details.ts';
import type { PortfolioFiles } from './portfolioFiles.ts';
import { type AssetRecord, compareAgencies, readAssets } from './records.ts';
import { hasExportValue, parseStored } from './values.ts';

/** What describes the file, and not an agency's offer of it: agencies fill each other's gaps. */
const FILE_FIELDS = [
  'title', 'asset_type', 'width_px', 'height_px', 'file_size_bytes', 'duration_seconds', 'fps', 'keywords', 'is_editorial',
  'has_model_release', 'has_property_release', 'has_people', 'is_gen_tech',
] as const satisfies (keyof AssetRecord)[];

/** The records of a large portfolio would not fit into the memory together. */
const FILES_AT_ONCE = 1000;

/**
 * The files of these agencies, each once, with what each of them has stored: first all files of the first agency, then
 * those that only later ones have.
 */
export function* readPortfolioFiles(
  db: Database, data: PortfolioData, portfolio: PortfolioFiles, agencyIds: readonly AgencyId[],
): Generator<UniquePortfolioGroup> {
  // In a generator nothing runs, not even this line, before the first group is asked for.
  const matchKey = createMatchKey(getFiles(data).repeated);
  const files = listFiles(portfolio, agencyIds);
  for (let start = 0; start < files.length; start += FILES_AT_ONCE) {
    // `getItems` is passed without its object and also receives the index, so it must neither rely
    // on `this` nor take an optional second parameter.
    const itemsOfFiles = files.slice(start, start + FILES_AT_ONCE).map(portfolio.getItems);
    // 2500 files take three reads, for 1000, 1000 and 500 of them. The map finds a record by its
    // id, whatever order `readAssets` returns them in.
    const records = new Map(readAssets(db, data, itemsOfFiles.flat()).map(record => [record.id, record]));
    for (const items of itemsOfFiles) {
      yield createGroup(items.map(item => records.get(data.items.id[item]!)!));
    }
  }

  function createGroup(records: readonly AssetRecord[]): UniquePortfolioGroup {
    // Agencies that aren't exported can fill gaps, too: only `own` is limited to `agencyIds`. A
    // single record has no other to ask.
    const byCompleteness = records.length === 1 ? [] : sortByCompleteness(records.filter(isNamedAsKey));
    const own = records.filter(record => agencyIds.includes(record.agency_id)).sort(compareAgencies);
    const assets = own.map(record => {
      const others = byCompleteness.filter(({ agency_id: agency }) => agency !== record.agency_id);
      return [record.agency_id, createAsset(record, others, matchKey(record))] as const;
    });
    // `own` has a first record because `listFiles` takes only files with an item at one of these
    // agencies.
    return { originalFilename: own[0]!.original_filename, agencies: Object.fromEntries(assets) };
  }
}

function listFiles({ items, agency, ofItem }: PortfolioFiles, agencyIds: readonly AgencyId[]): number[] {
  // A set keeps the place of the first entry: if the first agency has files 4 and 2 and the second
  // has 2 and 7, the order is 4, 2, 7.
  const files = new Set<number>();
  for (const id of agencyIds) {
    const place = AGENCY_ORDER.indexOf(id);
    for (const item of items) if (agency[item] === place) files.add(ofItem[item]!);
  }
  return [...files];
}

/** A record fills gaps only when its agency calls the file by its bare name, in whatever case. */
function isNamedAsKey({ original_filename: name }: AssetRecord): boolean {
  return name !== null && getFileKey(name) === null;
}

function sortByCompleteness(records: readonly AssetRecord[]): AssetRecord[] {
  // A record that tells 9 of the 13 fields goes before one with 7; `compareAgencies` decides
  // between equals.
  return records
    .map(record => ({ record, told: FILE_FIELDS.filter(field => hasExportValue(record[field])).length }))
    .sort((one, other) => other.told - one.told || compareAgencies(one.record, other.record))
    .map(({ record }) => record);
}

function createAsset(
  record: AssetRecord, others: readonly AssetRecord[], matchKey: string | null,
): PortfolioExportAsset {
  function fill<Field extends (typeof FILE_FIELDS)[number]>(field: Field): AssetRecord[Field] | null {
    // The record's own value wins, then that of the most complete other record that has one. Each
    // field is looked up by itself, so several agencies can fill the gaps of one record.
    return [record, ...others].find(source => hasExportValue(source[field]))?.[field] ?? null;
  }
  // The kind uses the filled type and AI mark, but the record's own agency: a mark from elsewhere
  // counts only if `marksGenerated` holds for this agency.
  return {
    matchKey,
    originalFilename: record.original_filename,
    title: fill('title'),
    mediaType: getPortfolioKind({ ...record, asset_type: fill('asset_type'), is_gen_tech: fill('is_gen_tech') }),
    uploadDate: record.upload_date,
    width: fill('width_px'),
    height: fill('height_px'),
    fileSize: fill('file_size_bytes'),
    duration: fill('duration_seconds'),
    fps: fill('fps'),
    isExclusive: record.is_exclusive,
    isEditorial: fill('is_editorial'),
    hasModelRelease: fill('has_model_release'),
    hasPropertyRelease: fill('has_property_release'),
    hasPeople: fill('has_people'),
    isGenTech: fill('is_gen_tech'),
    contentTier: record.content_tier,
    contentTiers: parseTiers(record),
    priceAmount: record.price_amount,
    priceCurrency: record.price_currency,
    priceText: record.price_text,
    keywords: exportKeywords(fill('keywords')),
  };
}

function exportKeywords(stored: string | null): unknown {
  const keywords = parseStored(stored);
  // Keywords stored as an object become a list here, since `uniteKeywords` passes over what is
  // neither an array nor a text.
  return isStructure(keywords) ? Object.values(keywords) : keywords;
}
