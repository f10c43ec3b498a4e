/*
 * Works out what is known about the file of each item and holds every distinct combination of
 * traits once. Raw values first pass through metadataValues, which fills the gaps of one agency
 * with what others say of the same file. The results are then packed into one integer per item,
 * and items with equal integers share a traits object.
 */
import type { Database } from 'better-sqlite3';
import { round } from '../../common/numbers.ts';
import {
  type Files, getFiles, getPlace, groupRows, type ItemKind, type Items, loadColumns, type SalesData,
} from '../../database/salesData/index.ts';
import {
  DURATION_ORDER, FILE_SIZE_ORDER, RESOLUTION_ORDER, resolutionCategory, soldDurationBand, soldFileSizeBand,
} from './bands.ts';
import { isVideoType } from './media.ts';

/** What the statistics say about an item's file; null where no agency tells it. */
export interface ItemTraits {
  agency: string;
  /**
   * Null when neither a duration nor a type name tells.
   */
  isVideo: boolean | null;
  isGenerated: boolean;
  resolution: string | null;
  duration: string | null;
  fileSize: string | null;
  fps: string | null;
}

const FORMAT_COLUMNS = ['width_px', 'height_px', 'duration_seconds', 'fps', 'file_size_bytes'] as const;
/** No list of bands or agencies is longer. */
const MOST_BANDS = 8;
/**
 * NaN is unequal even to itself, so it has to be tested with Number.isNaN.
 */
const UNKNOWN = Number.NaN;
/**
 * Marks a file whose agencies contradict each other. It must differ from UNKNOWN, or the next
 * value would be taken as the first one.
 */
const CONFLICT = Infinity;

/** The traits of each item: `traits[place[item]]`. */
export function readItemTraits(db: Database, data: SalesData): { place: Int32Array; traits: ItemTraits[] } {
  const { items, agencies } = data;
  const files = getFiles(data);
  const resolve = (values: Float64Array) => metadataValues(items, files, values);
  const columns = loadColumns(db, data, 'assets', FORMAT_COLUMNS);
  const width = resolve(columns.width_px);
  const height = resolve(columns.height_px);
  const seconds = resolve(columns.duration_seconds);
  const fps = resolve(columns.fps);
  const bytes = resolve(columns.file_size_bytes);
  const types: string[] = [];
  const type = resolve(spreadKinds(items, ({ asset_type: name }) => (name ? getPlace(types, name) : UNKNOWN)));
  const generated = resolve(spreadKinds(items, kind => kind.is_gen_tech ?? UNKNOWN));

  const isVideoOfType = types.map(isVideoType);
  // A positive duration outranks the type name. An unknown type is NaN, which finds no entry in
  // the list and so ends as null.
  const isVideo = (item: number) => (seconds[item]! > 0 ? true : isVideoOfType[type[item]!] ?? null);

  const frameRates: number[] = [];
  const keys = new Int32Array(items.count);
  for (let item = 0; item < items.count; item += 1) {
    // The key is a number in base 8 with the frame rate in front, where 0 means no known rate. The
    // first rate (1) at agency 2 gives 1 * 8 + 2 = 10, and a video then gives 10 * 8 + 1 = 81.
    // Each later digit must stay below 8, or it would spill into its neighbour. Those six digits
    // take 18 bits, which leaves room for 8191 rates in a positive 32-bit integer.
    let key = fps[item]! > 0 ? getPlace(frameRates, round(fps[item]!)) + 1 : 0;
    key = key * MOST_BANDS + items.agency[item]!;
    key = key * MOST_BANDS + (isVideo(item) === null ? 2 : Number(isVideo(item)));
    key = key * MOST_BANDS + (generated[item] === 1 ? 1 : 0);
    // Adding 1 keeps the digit from going negative when the category is -1.
    key = key * MOST_BANDS + resolutionCategory(width[item]!, height[item]!) + 1;
    key = key * MOST_BANDS + soldDurationBand(seconds[item]!) + 1;
    keys[item] = key * MOST_BANDS + soldFileSizeBand(bytes[item]!) + 1;
  }
  // One item stands for all with its key, so whatever is read here must also be part of the key.
  const { place, values: traits } = groupRows(keys, (item): ItemTraits => ({
    agency: agencies[items.agency[item]!]!,
    isVideo: isVideo(item),
    isGenerated: generated[item] === 1,
    resolution: RESOLUTION_ORDER[resolutionCategory(width[item]!, height[item]!)] ?? null,
    duration: DURATION_ORDER[soldDurationBand(seconds[item]!)] ?? null,
    fileSize: FILE_SIZE_ORDER[soldFileSizeBand(bytes[item]!)] ?? null,
    fps: fps[item]! > 0 ? `${round(fps[item]!)} fps` : null,
  }));
  return { place, traits };
}

/**
 * A value of each item: its own, else the one on which all agencies agree that tell one of the same file. A sold item
 * that isn't stored has that of the file.
 */
function metadataValues({ count, storedCount }: Items, files: Files, own: Float64Array): Float64Array {
  const { ofItem, atAgency, names } = files;
  const ofFile = new Float64Array(names.length).fill(UNKNOWN);
  for (let item = 0; item < storedCount; item += 1) {
    const value = own[item]!;
    const file = ofItem[item]!;
    if (Number.isNaN(value) || file >= names.length) continue;
    // Values 30 and 30 give 30, while 30 and 25 give CONFLICT. That stays, since a third 30
    // differs from Infinity as well.
    ofFile[file] = Number.isNaN(ofFile[file]) || ofFile[file] === value ? value : CONFLICT;
  }
  const values = new Float64Array(count);
  for (let item = 0; item < count; item += 1) {
    const stored = atAgency[item]!;
    const value = stored < storedCount ? own[stored]! : UNKNOWN;
    const shared = ofFile[ofItem[item]!] ?? UNKNOWN;
    // An item's own value wins even over a conflict. Without one, a conflict leaves it unknown, so
    // Infinity never gets out of this function.
    values[item] = Number.isNaN(value) && shared !== CONFLICT ? shared : value;
  }
  return values;
}

function spreadKinds({ count, kind, kinds }: Items, getValue: (kind: ItemKind) => number): Float64Array {
  const ofKind = kinds.map(getValue);
  const values = new Float64Array(count);
  kind.forEach((place, item) => { values[item] = ofKind[place]!; });
  return values;
}
