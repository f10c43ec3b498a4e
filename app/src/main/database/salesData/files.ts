import { NONE } from './columns.ts';
import type { PortfolioData } from './data.ts';
import { createDictionary } from './dictionary.ts';

/** Turns an original file name into the form in which names are compared; empty or null when there is none. */
export type NameRule = (filename: string | null | undefined) => string | null | undefined;

/**
 * Which items are the same file, under a name rule. Files are numbers: first the names, which join the items of several
 * agencies, then one for each item that has no name or shares its name with others of its agency.
 */
export interface Files {
  count: number;
  /** The file of each item. */
  ofItem: Int32Array;
  /** The names as the rule writes them; a name's place is its file. */
  names: string[];
  /** The names that identify no file. */
  repeated: ReadonlySet<string>;
  /**
   * For each item the one that stands for the file at its agency: itself, but for a sold item that is not stored and
   * whose file the agency has under another id.
   */
  atAgency: Int32Array;
}

export function getFiles(data: PortfolioData, nameKeyOf: NameRule): Files {
  return data.keep(nameKeyOf, () => findFiles(data, nameKeyOf));
}

function findFiles({ agencies, items }: PortfolioData, nameKeyOf: NameRule): Files {
  const { texts: names, getPlace } = createDictionary();
  const placeOfName = Int32Array.from(items.names, name => {
    const key = nameKeyOf(name);
    return key ? getPlace(key) : NONE;
  });
  const named = items.name.map(name => (name === NONE ? NONE : placeOfName[name]!));

  // No agency lists a file twice, so that a name that it has twice ("1.jpg") identifies no file, at any agency.
  const holders = new Int32Array(names.length * agencies.length).fill(NONE);
  const getSlot = (item: number) => named[item]! * agencies.length + items.agency[item]!;
  const isRepeated = new Uint8Array(names.length);
  for (let item = 0; item < items.storedCount; item += 1) {
    if (named[item] === NONE) continue;
    const slot = getSlot(item);
    if (holders[slot] !== NONE) isRepeated[named[item]!] = 1;
    holders[slot] = item;
  }

  const isFileOfItsOwn = (item: number) => named[item] === NONE || isRepeated[named[item]!] === 1;
  return {
    count: names.length + items.count,
    ofItem: named.map((name, item) => (isFileOfItsOwn(item) ? names.length + item : name)),
    names,
    repeated: new Set(names.filter((_, name) => isRepeated[name])),
    atAgency: named.map((_, item) => {
      if (item < items.storedCount || isFileOfItsOwn(item)) return item;
      const slot = getSlot(item);
      // Of several that are not stored, the first stands for the others.
      if (holders[slot] === NONE) holders[slot] = item;
      return holders[slot]!;
    }),
  };
}
