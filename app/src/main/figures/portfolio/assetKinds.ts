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
/** Of file names that say what the file is; one of each decides for all. */
const TELLING_NAMES = [null, 'file.mov', 'file.eps'];

/** The portfolio's word for what a record is. The type of all that is drawn is "image". */
export function assetKind(record: KindRecord): AssetKind {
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

/** The same for all items: `kinds[place[item]]`. */
export function getItemKinds(data: PortfolioData): { place: Int32Array; kinds: AssetKind[] } {
  return data.keep(getItemKinds, () => {
    const { items } = data;
    const getNameKind = getNameKinds(data);
    const keys = items.name.map((_, item) => items.kind[item]! * TELLING_NAMES.length + getNameKind(item));
    return groupRows(keys, item => (
      assetKind({ ...items.kinds[items.kind[item]!]!, original_filename: getNameOfKind(getNameKind(item)) })));
  });
}

/** What an item's name says it is, as a number for `getNameOfKind`. */
export function getNameKinds(data: PortfolioData): (item: number) => number {
  const { items } = data;
  const ofName = data.keep(getNameKinds, () => Uint8Array.from(items.names, name => {
    const extension = getExtension(name);
    return VIDEO_EXTENSIONS.includes(extension) ? 1 : VECTOR_EXTENSIONS.includes(extension) ? 2 : 0;
  }));
  return item => (items.name[item] === NONE ? 0 : ofName[items.name[item]!]!);
}

export function getNameOfKind(nameKind: number): string | null {
  return TELLING_NAMES[nameKind]!;
}
