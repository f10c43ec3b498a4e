import { normalizedFilename } from '../normalization/assets/originalFilename.ts';
import { NONE } from './columns.ts';
import type { PortfolioData } from './data.ts';
import { createDictionary } from './dictionary.ts';

/**
 * Which items are the same file. Files are numbers. Below `names.length` they stand for a file name, which joins the items
 * of several agencies; from there on for a single item that has no name, or one that some agency has twice ("1.jpg").
 */
export interface Files {
  count: number;
  /** The file of each item. */
  ofItem: Int32Array;
  /** Place in `names` of each item, or `NONE`. */
  nameOf: Int32Array;
  /** As `normalizedFilename` writes them; a name's place is its file. */
  names: string[];
  /** The names that identify no file. */
  repeated: ReadonlySet<string>;
  /**
   * For each item the one that stands for its file at its agency. That is the item itself, unless it was sold under an id
   * that isn't stored: then it is the agency's stored item of the same name, if there is just one.
   */
  atAgency: Int32Array;
  /** The item of this name at an agency, by their places; `NONE` when it has none or several. */
  findNamed(name: number, agency: number): number;
}

const SEVERAL = -2;

export function getFiles(data: PortfolioData): Files {
  return data.keep(getFiles, () => findFiles(data));
}

function findFiles({ agencies, items }: PortfolioData): Files {
  const { texts: names, getPlace } = createDictionary();
  const placeOfName = Int32Array.from(items.names, name => {
    const key = normalizedFilename(name);
    return key ? getPlace(key) : NONE;
  });
  const nameOf = items.name.map(name => (name === NONE ? NONE : placeOfName[name]!));

  // No agency lists a file twice, so that a name that it has twice ("1.jpg") identifies no file, at any agency.
  const holders = new Int32Array(names.length * agencies.length).fill(NONE);
  const getSlot = (name: number, agency: number) => name * agencies.length + agency;
  const isRepeated = new Uint8Array(names.length);
  for (let item = 0; item < items.storedCount; item += 1) {
    const name = nameOf[item]!;
    if (name === NONE) continue;
    const slot = getSlot(name, items.agency[item]!);
    if (holders[slot] !== NONE) isRepeated[name] = 1;
    holders[slot] = holders[slot] === NONE ? item : SEVERAL;
  }

  const atAgency = nameOf.map((name, item) => {
    if (item < items.storedCount || name === NONE) return item;
    const slot = getSlot(name, items.agency[item]!);
    // Of several sold items of this name that are not stored, the first stands for all.
    if (holders[slot] === NONE && !isRepeated[name]) holders[slot] = item;
    return holders[slot]! < 0 ? item : holders[slot]!;
  });
  return {
    count: names.length + items.count,
    ofItem: atAgency.map((item, sold) => {
      const name = nameOf[sold]!;
      return name === NONE || isRepeated[name] ? names.length + item : name;
    }),
    nameOf,
    names,
    repeated: new Set(names.filter((_, name) => isRepeated[name])),
    atAgency,
    findNamed: (name, agency) => Math.max(holders[getSlot(name, agency)]!, NONE),
  };
}
