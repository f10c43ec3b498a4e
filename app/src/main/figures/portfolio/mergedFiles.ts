import type { Database } from 'better-sqlite3';
import { AGENCY_ORDER, type AgencyId } from '../../../shared/agencies.ts';
import type { AssetKind } from '../../../shared/portfolio.ts';
import { KEYWORD_COUNT } from '../../database/keywords.ts';
import {
  filterRows, getItemIndex, getPlace, groupRows, joinRows, loadColumns, NONE, type PortfolioData, readGroups,
  splitRows,
} from '../../database/salesData/index.ts';
import { findTellingNames, getPortfolioKind, TELLING_NAMES } from './assetKinds.ts';
import type { PortfolioFiles } from './portfolioFiles.ts';

/** What is known of each file: columns by file. NaN is for what no agency says. */
export interface MergedFiles extends Record<Value, Float64Array> {
  count: number;
  portfolioKind: AssetKind[];
}

type Value = 'width' | 'height' | 'seconds' | 'fps' | 'bytes' | Right;
/** Flags are 1 or 0. */
type Right = 'exclusive' | 'editorial' | 'modelRelease' | 'propertyRelease' | 'keywords';

/** A value of each item, or NaN. */
type Column = Float64Array;

const UNKNOWN = Number.NaN;
const FORMAT_COLUMNS = ['width_px', 'height_px', 'duration_seconds', 'fps', 'file_size_bytes'] as const;

// One index holds all of these columns.
const SELECT_RIGHTS = `
  SELECT json_object(
    'exclusive', is_exclusive, 'editorial', is_editorial, 'modelRelease', has_model_release,
    'propertyRelease', has_property_release, 'keywords', ${KEYWORD_COUNT}
  ) AS value, json_group_array(id) AS ids
  FROM assets
  GROUP BY is_exclusive, is_editorial, has_model_release, has_property_release, ${KEYWORD_COUNT}`;

/**
 * One record for each file. Over all agencies the one that tells most leads, and the others fill its gaps. At one agency
 * its own leads, and whether the file is exclusive only the agency itself can say.
 */
export function mergeFiles(
  db: Database, data: PortfolioData, portfolio: PortfolioFiles, agency: AgencyId | 'all',
): MergedFiles {
  const { items, ofItem } = portfolio;
  const place = AGENCY_ORDER.indexOf(agency as AgencyId);
  const own = place === NONE ? items : filterRows(items, item => portfolio.agency[item] === place);
  const { count, rowOf } = numberFiles(own, portfolio);

  const { kind, kinds } = data.items;
  const types: string[] = [];
  const typeOfKind = kinds.map(({ asset_type: type }) => (type ? getPlace(types, type) : UNKNOWN));
  const generated = kinds.map(({ is_gen_tech: flag }) => flag ?? UNKNOWN);
  const typeOfItem = spread(kind, typeOfKind);
  const generatedOfItem = spread(kind, generated);
  const { exclusive, ...told } = readValues(db, data);
  const order = place === NONE
    ? joinRows(sortByCompleteness(portfolio, [...Object.values(told), typeOfItem, generatedOfItem]))
    : joinRows([own, filterRows(items, item => portfolio.agency[item] !== place && rowOf[ofItem[item]!] !== NONE)]);
  const files = order.map(item => rowOf[ofItem[item]!]!);

  /** For each file the first value that its items tell in this order; only the first `length` items of all are asked. */
  function merge(column: Column, length = order.length): Float64Array {
    const merged = new Float64Array(count).fill(UNKNOWN);
    let missing = count;
    for (let index = 0; index < length && missing > 0; index += 1) {
      const file = files[index]!;
      if (!Number.isNaN(merged[file])) continue;
      merged[file] = column[order[index]!]!;
      if (!Number.isNaN(merged[file])) missing -= 1;
    }
    return merged;
  }

  const merged = Object.entries(told).map(([name, column]) => [name, merge(column)]);
  return {
    count,
    portfolioKind: findKinds(),
    exclusive: merge(exclusive, own.length),
    ...Object.fromEntries(merged) as Record<Exclude<Value, 'exclusive'>, Float64Array>,
  };

  function findKinds(): AssetKind[] {
    const type = merge(typeOfItem);
    const flag = merge(generatedOfItem);
    const leader = findLeaders();
    const getTellingName = findTellingNames(data);
    const keys = Int32Array.from(type, (_, file) => {
      const isAi = flag[file] === 1 ? 1 : 0;
      const typeKey = Number.isNaN(type[file]) ? 0 : type[file]! + 1;
      const itemKey = kind[leader[file]!]! * TELLING_NAMES.length + getTellingName(leader[file]!);
      return (typeKey * 2 + isAi) * kinds.length * TELLING_NAMES.length + itemKey;
    });
    const { place, values } = groupRows(keys, file => getPortfolioKind({
      ...kinds[kind[leader[file]!]!]!,
      original_filename: TELLING_NAMES[getTellingName(leader[file]!)]!,
      asset_type: types[type[file]!] ?? null,
      is_gen_tech: flag[file]!,
    }));
    return Array.from(place, own => values[own]!);
  }

  /** The item of each file that comes first in the order. */
  function findLeaders(): Int32Array {
    const leaders = new Int32Array(count);
    for (let index = order.length - 1; index >= 0; index -= 1) leaders[files[index]!] = order[index]!;
    return leaders;
  }
}

/** The column of `values[place[item]]`. */
function spread(place: Uint16Array, values: readonly number[]): Column {
  const column = new Float64Array(place.length);
  for (let item = 0; item < place.length; item += 1) column[item] = values[place[item]!]!;
  return column;
}

/** Files get rows in the order in which their first item was stored. */
function numberFiles(
  items: Int32Array, { count: fileCount, ofItem }: PortfolioFiles,
): { count: number; rowOf: Int32Array } {
  const rowOf = new Int32Array(fileCount).fill(NONE);
  let count = 0;
  for (const item of items) {
    if (rowOf[ofItem[item]!] !== NONE) continue;
    rowOf[ofItem[item]!] = count;
    count += 1;
  }
  return { count, rowOf };
}

function readValues(db: Database, data: PortfolioData): Record<Value, Column> {
  const format = loadColumns(db, data, 'assets', FORMAT_COLUMNS);
  const { place, rights } = readRights(db, data);
  const getRight = (name: Right) => spread(place, rights.map(right => right[name] ?? UNKNOWN));
  return {
    width: format.width_px,
    height: format.height_px,
    seconds: format.duration_seconds,
    fps: format.fps,
    bytes: format.file_size_bytes,
    exclusive: getRight('exclusive'),
    editorial: getRight('editorial'),
    modelRelease: getRight('modelRelease'),
    propertyRelease: getRight('propertyRelease'),
    keywords: getRight('keywords'),
  };
}

/** The rights of each item: `rights[place[item]]`. */
function readRights(db: Database, data: PortfolioData): { place: Uint16Array; rights: Record<Right, number | null>[] } {
  return data.keep(readRights, () => {
    const itemOf = getItemIndex(data);
    const place = new Uint16Array(data.items.count);
    const rights: Record<Right, number | null>[] = [];
    for (const [text, ids] of readGroups(db, SELECT_RIGHTS)) {
      const own = rights.push(JSON.parse(text!)) - 1;
      for (const id of ids) if (itemOf(id) !== NONE) place[itemOf(id)] = own;
    }
    return { place, rights };
  });
}

/** The items that tell most come first; of equal ones, those of the first agency. */
function sortByCompleteness({ items, agency }: PortfolioFiles, columns: readonly Column[]): Int32Array[] {
  const rank = new Uint8Array(agency.length);
  for (const item of items) {
    let gaps = 0;
    for (const column of columns) if (Number.isNaN(column[item])) gaps += 1;
    rank[item] = gaps * AGENCY_ORDER.length + agency[item]!;
  }
  return splitRows(items, rank, (columns.length + 1) * AGENCY_ORDER.length);
}
