import { AGENCY_ORDER, type AgencyId } from '../../../shared/agencies.ts';
import { filterRows, getFiles, type ItemKind, listRows, NONE, type PortfolioData } from '../../database/salesData/index.ts';

/** What is or was in the portfolio, but nowhere for sale. */
const EXCLUDED_STATUSES = ['deleted', 'removed', 'rejected', 'returned'];

/** The items that count, and the file of each. An item without a file name is a file of its own. */
export interface PortfolioFiles {
  /** In the order in which they were stored. */
  items: Int32Array;
  isUsable(item: number): boolean;
  /** Place in `AGENCY_ORDER` of each item. */
  agency: Uint8Array;
  /** All files are numbers below it. */
  count: number;
  ofItem: Int32Array;
  /** Whether a name tells which file the item is: only then it could be found at other agencies. */
  hasKey(item: number): boolean;
  /** The items of a file, in the order in which they were stored. */
  getItems(file: number): number[];
}

/** What is for sale now. */
export function getPortfolioFiles(data: PortfolioData): PortfolioFiles {
  const { isListed } = data.items;
  return data.keep(getPortfolioFiles, () => (
    isListed.includes(0) ? findFiles(data, item => isListed[item] === 1) : getKnownFiles(data)));
}

/** Also what agencies no longer list: it keeps what it has earned. */
export function getKnownFiles(data: PortfolioData): PortfolioFiles {
  return data.keep(getKnownFiles, () => findFiles(data, () => true));
}

function findFiles(data: PortfolioData, isWanted: (item: number) => boolean): PortfolioFiles {
  const { count, ofItem, nameOf } = getFiles(data);
  const { items: { kind, kinds, agency: placeOf, storedCount } } = data;
  const places = data.agencies.map(agency => AGENCY_ORDER.indexOf(agency as AgencyId));
  const isOfKind = kinds.map(isUsableKind);
  const isUsable = (item: number) => isOfKind[kind[item]!]! && isWanted(item);
  const items = filterRows(listRows(storedCount), isUsable);
  return {
    items,
    isUsable,
    agency: placeOf.map(agency => places[agency]!),
    count,
    ofItem,
    hasKey: item => nameOf[item] !== NONE,
    getItems: chainItems(items, ofItem, count),
  };
}

/** Whether an item of this kind is for sale, or waits for it, at an agency that the analytics know. */
export function isUsableKind({ agency_id: agency, status }: ItemKind): boolean {
  return AGENCY_ORDER.includes(agency as AgencyId) && !isExcluded(status);
}

/** Whether an agency has an item of this status no longer, or never took it. */
export function isExcluded(status: string | null): boolean {
  return EXCLUDED_STATUSES.includes((status ?? '').toLowerCase());
}

/** Goes from an item to the next one of its file. */
function chainItems(items: Int32Array, ofItem: Int32Array, fileCount: number): (file: number) => number[] {
  const first = new Int32Array(fileCount).fill(NONE);
  const next = new Int32Array(ofItem.length);
  for (let index = items.length - 1; index >= 0; index -= 1) {
    const item = items[index]!;
    next[item] = first[ofItem[item]!]!;
    first[ofItem[item]!] = item;
  }
  return file => {
    const ofFile: number[] = [];
    for (let item = first[file]!; item !== NONE; item = next[item]!) ofFile.push(item);
    return ofFile;
  };
}
