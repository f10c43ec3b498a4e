import type { AgencyId } from '../../../shared/agencies.ts';
import type { PortfolioExportAsset, UniquePortfolioExport, UniquePortfolioGroup } from '../../../shared/portfolio.ts';
import { createCsvRow, joinCsvRows } from '../../common/csv.ts';
import { isStructure, readFirst } from '../../database/assetDb/helpers.ts';

type Field = keyof PortfolioExportAsset;

/** What decides the place of a row, and the row as text: of a large portfolio that is a tenth of its records. */
interface SortedRow {
  filename: string;
  media: string;
  /** Of the file, where rows stand for those of several agencies. */
  ownFilename: string;
  text: string;
}

const CSV_HEADERS = [
  'Original filename', 'Title', 'Media type', 'Upload date', 'Width px', 'Height px', 'File size bytes',
  'Duration seconds', 'FPS', 'Exclusive', 'Editorial', 'Model release', 'Property release', 'People', 'Generative AI',
  'Content tier', 'Content tiers', 'Price amount', 'Price currency', 'Price', 'Keywords',
];

const MEDIA_WORDS = [
  ['video', 'video'], ['photo', 'photo'], ['image', 'photo'], ['illustr', 'illustration'], ['vector', 'vector'],
] as const;

const { compare: compareNames } = new Intl.Collator(undefined, { sensitivity: 'base', numeric: true });

/** One agency's portfolio: a row for each item. */
export function createAgencyCsv(assets: Iterable<PortfolioExportAsset>): string {
  const rows = Array.from(assets, asset => createSortedRow(asset, asset.originalFilename, assetColumns(asset)));
  return joinSorted(CSV_HEADERS, rows);
}

/** The files of several agencies: a row for each file, with a column for each agency that says whether it is there. */
export function createUniqueCsv(
  { agencyIds, agencyNames }: Omit<UniquePortfolioExport, 'assets'>, groups: Iterable<UniquePortfolioGroup>,
): string {
  const names = agencyIds.map(id => agencyNames[id] ?? id);
  const rows = Array.from(groups, group => createSortedRow(
    Object.values(group.agencies)[0], group.originalFilename, uniquePortfolioColumns(group, agencyIds, names)));
  return joinSorted([CSV_HEADERS[0]!, ...names, ...CSV_HEADERS.slice(1)], rows);
}

function createSortedRow(
  asset: PortfolioExportAsset | undefined, ownFilename: string | null, columns: unknown[],
): SortedRow {
  return {
    filename: asset?.originalFilename?.trim() ? asset.originalFilename : '',
    media: mediaTypeSortKey(asset?.mediaType ?? ''),
    ownFilename: ownFilename ?? '',
    text: createCsvRow(columns),
  };
}

function joinSorted(headers: string[], rows: SortedRow[]): string {
  return joinCsvRows([createCsvRow(headers), ...rows.sort(comparePortfolioAssets).map(({ text }) => text)]);
}

/** Files without a name come last; the others by medium, then by name. */
function comparePortfolioAssets(one: SortedRow, other: SortedRow): number {
  return Number(one.filename === '') - Number(other.filename === '')
    || Number(one.media > other.media) - Number(one.media < other.media)
    || compareNames(one.filename, other.filename)
    || compareNames(one.ownFilename, other.ownFilename);
}

function mediaTypeSortKey(mediaType: string): string {
  const type = mediaType.trim().toLowerCase();
  return MEDIA_WORDS.find(([word]) => type.includes(word))?.[1] ?? (type || 'unknown');
}

function assetColumns(asset: PortfolioExportAsset): unknown[] {
  return [
    asset.originalFilename, asset.title, asset.mediaType, asset.uploadDate, asset.width, asset.height, asset.fileSize,
    asset.duration, asset.fps, yesNo(asset.isExclusive), yesNo(asset.isEditorial), yesNo(asset.hasModelRelease),
    yesNo(asset.hasPropertyRelease), yesNo(asset.hasPeople), yesNo(asset.isGenTech), asset.contentTier,
    listText(asset.contentTiers), asset.priceAmount, asset.priceCurrency, priceText(asset), listText(asset.keywords),
  ];
}

function yesNo(flag: number | null): string {
  if (flag === null) return '';
  return flag === 1 ? 'Yes' : 'No';
}

function priceText({ priceText: text, priceAmount, priceCurrency }: PortfolioExportAsset): string {
  return text || (priceAmount === null ? '' : `${priceCurrency ?? ''} ${priceAmount}`.trim());
}

function listText(value: unknown): string {
  if (Array.isArray(value)) return value.map(readListItem).filter(Boolean).join(', ');
  if (isStructure(value)) return Object.keys(value).length > 0 ? JSON.stringify(value) : '';
  return String(value ?? '');
}

/** Some agencies have a record for each entry of a list. */
function readListItem(item: unknown): unknown {
  return isStructure(item) ? readFirst(item, ['name', 'text', 'value']) ?? JSON.stringify(item) : item;
}

/** Where agencies can differ, each value says whose it is. */
function uniquePortfolioColumns(
  group: UniquePortfolioGroup, agencyIds: readonly AgencyId[], names: readonly string[],
): unknown[] {
  const listings = agencyIds.flatMap((id, place) => {
    const asset = group.agencies[id];
    return asset ? [{ agency: names[place]!, asset }] : [];
  });
  const first = (field: Field) => listings.map(({ asset }) => asset[field]).find(isFilled);
  const perAgency = (field: Field, format: (value: unknown) => string = String) => listings
    .map(({ agency, asset }) => ({ agency, text: isFilled(asset[field]) ? format(asset[field]) : '' }))
    .filter(({ text }) => text !== '')
    .map(({ agency, text }) => `${agency}: ${text}`)
    .join('; ');
  const flags = (field: Field) => {
    const holders = listings.filter(({ asset }) => asset[field] === 1).map(({ agency }) => agency);
    const hasNo = listings.some(({ asset }) => asset[field] === 0);
    return [holders.length > 0 && `Yes (${holders.join(', ')})`, hasNo && 'No'].filter(Boolean).join('; ');
  };
  return [
    group.originalFilename, ...agencyIds.map(id => (group.agencies[id] ? '✓' : '')), first('title'), first('mediaType'),
    perAgency('uploadDate'), first('width'), first('height'), first('fileSize'), first('duration'), first('fps'),
    flags('isExclusive'), flags('isEditorial'), flags('hasModelRelease'), flags('hasPropertyRelease'), flags('hasPeople'),
    flags('isGenTech'), perAgency('contentTier'), perAgency('contentTiers', listText), perAgency('priceAmount'),
    perAgency('priceCurrency'), perAgency('priceText'), uniteKeywords(listings.map(({ asset }) => asset.keywords)),
  ];
}

function isFilled(value: unknown): boolean {
  return value !== null && value !== '';
}

/** The spelling of the first agency stays. */
function uniteKeywords(lists: readonly unknown[]): string {
  const keywords = new Map<string, string>();
  for (const list of lists) {
    const items = Array.isArray(list) ? list : typeof list === 'string' ? list.split(',') : [];
    for (const item of items) {
      const keyword = String((isStructure(item) ? readFirst(item, ['name', 'text', 'value']) : item) ?? '').trim();
      const key = keyword.toLocaleLowerCase();
      if (keyword && !keywords.has(key)) keywords.set(key, keyword);
    }
  }
  return [...keywords.values()].join(', ');
}
