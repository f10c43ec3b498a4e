import { AGENCY_NAMES, type AgencyId } from '../../../shared/agencies.ts';
import type { FileColumn } from '../../../shared/fileTable.ts';
import type { PortfolioExportAsset, UniquePortfolioGroup } from '../../../shared/portfolio.ts';
import { createCsvRow, joinCsvRows } from '../../common/csv.ts';
import { COLUMNS } from './csvColumns.ts';

/** What decides the place of a row, and the row as text: of a large portfolio that is a tenth of its records. */
interface SortedRow {
  filename: string;
  media: string;
  /** The name of the row itself; `filename` is that of its item at the first agency. */
  ownFilename: string;
  text: string;
}

const MEDIA_WORDS = [
  ['video', 'video'], ['photo', 'photo'], ['image', 'photo'], ['illustr', 'illustration'], ['vector', 'vector'],
] as const;

const { compare: compareNames } = new Intl.Collator(undefined, { sensitivity: 'base', numeric: true });

/** One agency's portfolio: a row for each item. */
export function createAgencyCsv(items: Iterable<PortfolioExportAsset>): string {
  return createSortedCsv(COLUMNS.map(({ heading, ofItem }) => ({ heading, getCell: ofItem })), items, item => item);
}

/** The files of several agencies: a row for each file, with a column for each agency that says whether it is there. */
export function createUniqueCsv(agencyIds: readonly AgencyId[], files: Iterable<UniquePortfolioGroup>): string {
  const [name, ...others] = COLUMNS.map(({ heading, ofFile }) => ({ heading, getCell: ofFile }));
  const places = agencyIds.map((id): FileColumn<UniquePortfolioGroup> => (
    { heading: AGENCY_NAMES[id], getCell: ({ agencies }) => (agencies[id] ? '✓' : '') }));
  return createSortedCsv([name!, ...places, ...others], files, ({ agencies }) => Object.values(agencies)[0]);
}

function createSortedCsv<Row extends { originalFilename: string | null }>(
  columns: FileColumn<Row>[], rows: Iterable<Row>, getItem: (row: Row) => PortfolioExportAsset | undefined,
): string {
  const sorted = Array.from(rows, (row): SortedRow => {
    const item = getItem(row);
    return {
      filename: item?.originalFilename?.trim() ? item.originalFilename : '',
      media: mediaTypeSortKey(item?.mediaType ?? ''),
      ownFilename: row.originalFilename ?? '',
      text: createCsvRow(columns.map(({ getCell }) => getCell(row, 'csv'))),
    };
  }).sort(comparePortfolioAssets);
  return joinCsvRows([createCsvRow(columns.map(({ heading }) => heading)), ...sorted.map(({ text }) => text)]);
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
