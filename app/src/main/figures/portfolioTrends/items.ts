import { toMonth } from '../../../shared/calendar.ts';
import type { MediaGroup } from '../../../shared/portfolioTrends.ts';
import { getFiles, groupRows, type Items, NONE, type SalesData } from '../../database/salesData/index.ts';

/** What most figures tell apart of the items that were sold. */
export interface ItemTraits {
  /** Null for payments of the account, and for sold items that the portfolio doesn't have. */
  media: MediaGroup | null;
  /** Null where the day isn't known, too. */
  uploadMonth: number | null;
}

/**
 * Columns by item. A sold item that the agency has under another id by now has the values of its item with that id; a sold
 * item that isn't in the portfolio has no file and no day.
 */
export interface ItemFacts {
  /** A file is one, however many agencies have it. */
  file: Int32Array;
  fileCount: number;
  uploadDay: Int32Array;
  /** Place in `traits`. The last entry, behind those of all items, is for sales that belong to no item. */
  traitsOf: Int32Array;
  traits: ItemTraits[];
  /** How many different files there are among items. */
  countFiles(items: Iterable<number>): number;
}

const MEDIA_GROUPS: readonly MediaGroup[] = ['image', 'video', 'aiImage', 'aiVideo'];

const VIDEO_NAME = /\.(?:mp4|mov|avi|m4v|webm|mxf)\s*$/i;
const GENERATED_TYPE = /\b(?:ai|generative|generated)\b/i;

export function readItemFacts(data: SalesData): ItemFacts {
  const { items } = data;
  const { ofItem, atAgency, count: fileCount } = getFiles(data);
  const media = readMediaGroups(items);
  const file = new Int32Array(items.count).fill(NONE);
  const uploadDay = new Int32Array(items.count).fill(NONE);
  const keys = new Int32Array(items.count + 1);
  for (let item = 0; item < items.count; item += 1) {
    const stored = atAgency[item]!;
    if (stored >= items.storedCount) continue;
    const day = items.uploadDay[stored]!;
    file[item] = ofItem[stored]!;
    uploadDay[item] = day;
    keys[item] = 1 + media[stored]! + MEDIA_GROUPS.length * (day < 0 ? 0 : toMonth(day));
  }
  const { place: traitsOf, values: traits } = groupRows(keys, (item): ItemTraits => {
    if (keys[item] === 0) return { media: null, uploadMonth: null };
    const day = uploadDay[item]!;
    return { media: MEDIA_GROUPS[(keys[item]! - 1) % MEDIA_GROUPS.length]!, uploadMonth: day < 0 ? null : toMonth(day) };
  });
  return { file, fileCount, uploadDay, traitsOf, traits, countFiles: createFileCount(file, fileCount) };
}

/** For each item its place in `MEDIA_GROUPS`. Here every agency is believed that something was generated. */
function readMediaGroups({ count, kind, kinds, name, names }: Items): Uint8Array {
  const isVideoName = names.map(text => VIDEO_NAME.test(text));
  const isVideoKind = kinds.map(({ asset_type: type }) => /video/i.test(type ?? ''));
  const isGenerated = kinds.map(({ asset_type: type, is_gen_tech: flag }) =>
    flag === 1 || GENERATED_TYPE.test(type ?? ''));
  const media = new Uint8Array(count);
  for (let item = 0; item < count; item += 1) {
    const isVideo = isVideoKind[kind[item]!] || (name[item] !== NONE && isVideoName[name[item]!]);
    media[item] = Number(isVideo) + 2 * Number(isGenerated[kind[item]!]);
  }
  return media;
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
