import type { AssetKind } from '../../../shared/portfolio.ts';
import { marksGenerated } from '../../database/normalization/agencies/index.ts';
import { groupRows, NONE, type PortfolioData } from '../../database/salesData/index.ts';
import { getExtension, VIDEO_EXTENSIONS } from '../sales/media.ts';

interface KindRecord {
  agency_id: string;
  original_filename: string | null;
  asset_type: string | null;
  media_words: string | null;
  is_gen_tech: number | null;
}

const VECTOR_EXTENSIONS = ['eps', 'svg'];
/** Only the ending of a file name says something of the kind: one of these stands for each name, and few cases remain. */
export const TELLING_NAMES = [null, 'file.mov', 'file.eps'];

/** The portfolio's word for what a record is. `asset_type` alone doesn't tell it: a drawing is an "image" there, too. */
export function getPortfolioKind(record: KindRecord): AssetKind {
  const extension = getExtension(record.original_filename ?? '');
  const words = record.media_words ?? '';
  const isFilm = record.asset_type === 'video' || VIDEO_EXTENSIONS.includes(extension);
  if (isFilm) return isGenerated(record) ? 'AI video' : 'Video';
  if (words.includes('vector') || VECTOR_EXTENSIONS.includes(extension)) return 'Vector';
  if (words.includes('illustration')) return 'Illustration';
  return isGenerated(record) ? 'AI photo' : 'Photo';
}

export function isGenerated(record: Pick<KindRecord, 'agency_id' | 'is_gen_tech'>): boolean {
  return record.is_gen_tech === 1 && marksGenerated(record.agency_id);
}

export function isVideo(kind: AssetKind): boolean {
  return kind === 'Video' || kind === 'AI video';
}

/** `getPortfolioKind` of each item: `portfolioKinds[place[item]]`. */
export function getPortfolioKinds(data: PortfolioData): { place: Int32Array; portfolioKinds: AssetKind[] } {
  return data.keep(getPortfolioKinds, () => {
    const { items } = data;
    const getTellingName = findTellingNames(data);
    const keys = items.name.map((_, item) => items.kind[item]! * TELLING_NAMES.length + getTellingName(item));
    const { place, values: portfolioKinds } = groupRows(keys, item => (
      getPortfolioKind({ ...items.kinds[items.kind[item]!]!, original_filename: TELLING_NAMES[getTellingName(item)]! })));
    return { place, portfolioKinds };
  });
}

/** For each item the place in `TELLING_NAMES` of the name that stands for its own. */
export function findTellingNames(data: PortfolioData): (item: number) => number {
  const { items } = data;
  const ofName = data.keep(findTellingNames, () => Uint8Array.from(items.names, name => {
    const extension = getExtension(name);
    return VIDEO_EXTENSIONS.includes(extension) ? 1 : VECTOR_EXTENSIONS.includes(extension) ? 2 : 0;
  }));
  return item => (items.name[item] === NONE ? 0 : ofName[items.name[item]!]!);
}
