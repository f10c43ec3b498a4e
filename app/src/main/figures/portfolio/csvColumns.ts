/*
 * Defines the columns of the portfolio's CSV files, each with one way to read a cell from a single
 * agency's item and another to read it from a file that several agencies have. `csvFiles.ts` picks
 * one of the two for a whole table and writes the cells out. The cells of a file are put together
 * from its agencies' items in the order in which `agencies` holds them, so that order decides
 * whose title or spelling is taken.
 */
import { AGENCY_NAMES, type AgencyId } from '../../../shared/agencies.ts';
import { KEYWORD_FIELDS } from '../../../shared/keywords.ts';
import type { PortfolioExportAsset, UniquePortfolioGroup } from '../../../shared/portfolio.ts';
import { isStructure, readFirst } from '../../database/assetDb/helpers.ts';
import { readKeyword } from '../../database/keywords.ts';

/** What a column holds of one agency's item, and of a file that several agencies can have. */
interface PortfolioColumn {
  heading: string;
  ofItem(item: PortfolioExportAsset): unknown;
  ofFile(file: UniquePortfolioGroup): unknown;
}

type Field = keyof PortfolioExportAsset;
type Flag = Extract<Field, `is${string}` | `has${string}`>;

/**
 * The order here is that of the table. The file name has to stay first: `createUniqueCsv` takes
 * the first column off and puts the agencies' columns right behind it.
 */
export const COLUMNS: readonly PortfolioColumn[] = [
  { heading: 'Original filename', ofItem: item => item.originalFilename, ofFile: file => file.originalFilename },
  describeFile('Title', 'title'),
  describeFile('Media type', 'mediaType'),
  describeOffer('Upload date', 'uploadDate'),
  describeFile('Width px', 'width'),
  describeFile('Height px', 'height'),
  describeFile('File size bytes', 'fileSize'),
  describeFile('Duration seconds', 'duration'),
  describeFile('FPS', 'fps'),
  describeFlag('Exclusive', 'isExclusive'),
  describeFlag('Editorial', 'isEditorial'),
  describeFlag('Model release', 'hasModelRelease'),
  describeFlag('Property release', 'hasPropertyRelease'),
  describeFlag('People', 'hasPeople'),
  describeFlag('Generative AI', 'isGenTech'),
  describeOffer('Content tier', 'contentTier'),
  describeOffer('Content tiers', 'contentTiers', listText),
  describeOffer('Price amount', 'priceAmount'),
  describeOffer('Price currency', 'priceCurrency'),
  { ...describeOffer('Price', 'priceText'), ofItem: priceText },
  { heading: 'Keywords', ofItem: ({ keywords }) => listText(keywords), ofFile: uniteKeywords },
];

/** The same at all agencies: the first one that tells it counts. */
function describeFile(heading: string, field: Field): PortfolioColumn {
  return {
    heading,
    ofItem: item => item[field],
    // 0 counts as told; null or an empty text sends the search on to the next agency.
    ofFile: file => readValues(file, field).find(({ value }) => isFilled(value))?.value,
  };
}

/** Where agencies can differ, each value says whose it is. */
function describeOffer(heading: string, field: Field, write = (value: unknown) => value): PortfolioColumn {
  return {
    heading,
    ofItem: item => write(item[field]),
    // Empty values are left out only after `write` has run, because empty tiers become an empty
    // text there.
    ofFile: file => readValues(file, field)
      .map(({ agency, value }) => ({ agency, text: write(value) }))
      .filter(({ text }) => isFilled(text))
      .map(({ agency, text }) => `${agency}: ${text}`)
      .join('; '),
  };
}

function describeFlag(heading: string, field: Flag): PortfolioColumn {
  return {
    heading,
    ofItem: ({ [field]: flag }) => (flag === null ? '' : flag === 1 ? 'Yes' : 'No'),
    // Agencies can disagree: if one has 1, another 0 and a third null, the cell is "Yes (name of
    // the first); No". With nothing but null it stays empty.
    ofFile(file) {
      const flags = readValues(file, field);
      const holders = flags.filter(({ value }) => value === 1).map(({ agency }) => agency);
      const hasNo = flags.some(({ value }) => value === 0);
      return [holders.length > 0 && `Yes (${holders.join(', ')})`, hasNo && 'No'].filter(Boolean).join('; ');
    },
  };
}

function readValues({ agencies }: UniquePortfolioGroup, field: Field): { agency: string; value: unknown }[] {
  return Object.entries(agencies).map(([id, item]) => ({ agency: AGENCY_NAMES[id as AgencyId], value: item[field] }));
}

function isFilled(value: unknown): boolean {
  return value !== null && value !== '';
}

function priceText({ priceText: text, priceAmount, priceCurrency }: PortfolioExportAsset): string {
  // Without a currency the text would start with a space, which `trim` takes off. An amount of 0
  // is still written.
  return text || (priceAmount === null ? '' : `${priceCurrency ?? ''} ${priceAmount}`.trim());
}

function listText(value: unknown): string {
  if (Array.isArray(value)) return value.map(readListItem).filter(Boolean).join(', ');
  // `parseTiers` gives an empty object where there are no tiers; as "{}" it would pass for a value
  // in `describeOffer`.
  if (isStructure(value)) return Object.keys(value).length > 0 ? JSON.stringify(value) : '';
  return String(value ?? '');
}

/** Some agencies have a record for each entry of a list. */
function readListItem(item: unknown): unknown {
  return isStructure(item) ? readFirst(item, KEYWORD_FIELDS) ?? JSON.stringify(item) : item;
}

/** The spelling of the first agency stays. */
function uniteKeywords({ agencies }: UniquePortfolioGroup): string {
  const keywords = new Map<string, string>();
  for (const { keywords: list } of Object.values(agencies)) {
    // A text is taken as a list with commas; anything else that isn't an array, such as null, adds
    // no keywords.
    const items = Array.isArray(list) ? list : typeof list === 'string' ? list.split(',') : [];
    for (const item of items) {
      const keyword = readKeyword(item);
      const key = keyword.toLocaleLowerCase();
      // "Beach" of the first agency and "beach" of the second share the key "beach", so only
      // "Beach" is listed.
      if (keyword && !keywords.has(key)) keywords.set(key, keyword);
    }
  }
  return [...keywords.values()].join(', ');
}
