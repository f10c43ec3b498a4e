import type { MediaGroup } from '../../shared/portfolioHealth.ts';
import { groupRows, joinPlaces } from '../database/salesData/columns.ts';
import { getFiles, type Items, NONE, type SalesData } from '../database/salesData/index.ts';
import { fileKey } from '../salesStats/itemLooks.ts';
import { toMonth } from './calendar.ts';

/** What most figures tell apart of the items that were sold. */
export interface ItemLook {
  /** Null for payments of the account, and for sold items that the portfolio doesn't have. */
  media: MediaGroup | null;
  /** Null where the day isn't known, too. */
  uploadMonth: number | null;
}

/**
 * Columns by item. A sold item that the agency has under another id by now has the values of that one; what isn't in the
 * portfolio has no file and no day.
 */
export interface ItemFacts {
  /** A file is one, however many agencies have it. */
  file: Int32Array;
  fileCount: number;
  uploadDay: Int32Array;
  /** Place in `looks`. The last entry, behind those of all items, is for what belongs to no item. */
  look: Int32Array;
  looks: ItemLook[];
  /** How many different files there are among items. */
  countFiles(items: Iterable<number>): number;
}

export const MEDIA_GROUPS: readonly MediaGroup[] = ['image', 'video', 'aiImage', 'aiVideo'];

const VIDEO_NAME = /\.(?:mp4|mov|avi|m4v|webm|mxf)\s*$/i;
const GENERATED_TYPE = /\b(?:ai|generative|generated)\b/i;

export function readItemFacts(data: SalesData): ItemFacts {
  const { items } = data;
  const { ofItem, atAgency, count: fileCount } = getFiles(data, fileKey);
  const media = readMediaGroups(items);
  const stored = atAgency.map(item => (item < items.storedCount ? item : NONE));
  const file = stored.map(item => (item === NONE ? NONE : ofItem[item]!));
  const uploadDay = stored.map(item => (item === NONE ? NONE : items.uploadDay[item]!));
  const getMonth = (item: number) => (uploadDay[item]! >= 0 ? toMonth(uploadDay[item]!) : NONE);
  const isInPortfolio = (item: number) => item < items.count && stored[item] !== NONE;
  const { place: look, kinds: looks } = groupRows(
    items.count + 1,
    item => (isInPortfolio(item) ? joinPlaces(getMonth(item), media[stored[item]!]!) : NONE),
    (item): ItemLook => ({
      media: isInPortfolio(item) ? MEDIA_GROUPS[media[stored[item]!]!]! : null,
      uploadMonth: isInPortfolio(item) && getMonth(item) !== NONE ? getMonth(item) : null,
    }),
  );
  return { file, fileCount, uploadDay, look, looks, countFiles: createFileCount(file, fileCount) };
}

/** For each item its place in `MEDIA_GROUPS`. Here every agency is believed that something was generated. */
function readMediaGroups({ count, kind, kinds, name, names }: Items): Uint8Array {
  const isVideoName = names.map(text => VIDEO_NAME.test(text));
  const isVideoKind = kinds.map(({ asset_type: type }) => /video/i.test(type ?? ''));
  const isGenerated = kinds.map(({ asset_type: type, is_gen_tech: flag }) =>
    flag === 1 || GENERATED_TYPE.test(type ?? ''));
  return new Uint8Array(count).map((_, item) => {
    const isVideo = isVideoKind[kind[item]!] || (name[item] !== NONE && isVideoName[name[item]!]);
    return Number(isVideo) + 2 * Number(isGenerated[kind[item]!]);
  });
}

function createFileCount(fileOf: Int32Array, fileCount: number): (items: Iterable<number>) => number {
  const turns = new Int32Array(fileCount);
  let turn = 0;
  return items => {
    turn += 1;
    let count = 0;
    for (const item of items) {
      const file = fileOf[item]!;
      if (turns[file] !== turn) count += 1;
      turns[file] = turn;
    }
    return count;
  };
}
