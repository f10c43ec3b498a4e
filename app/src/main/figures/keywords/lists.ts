import type { Database } from 'better-sqlite3';
import { parseKeywords } from '../../database/keywords.ts';
import { createDictionary, getPortfolioData, NONE, placeIds, type PortfolioData } from '../../database/salesData/index.ts';

/** The keywords of all items that have some. A keyword is one in every spelling: "Sea", "sea," and " SEA ". */
export interface KeywordLists {
  /** Rows of the data, in ascending order. */
  items: Int32Array;
  /** 1 for an item that lasts some seconds. */
  isFilm: Uint8Array;
  /** Where the list of each item begins in `spellings`; the next one's beginning is its end. */
  starts: Int32Array;
  /** Places in `texts`. No list has a keyword twice. */
  spellings: Int32Array;
  texts: string[];
  /** The keyword of each spelling, as a place in `keys`. */
  keywordOf: Int32Array;
  /** The keywords in lower case, as they are compared. */
  keys: string[];
}

type StoredList = [id: number, keywords: string, isFilm: 1 | 0];

const SELECT_LISTS = `
  SELECT id, keywords, COALESCE(duration_seconds > 0, 0) FROM assets WHERE keywords <> '' ORDER BY id`;

/** Kept until items change: new sales come more often. */
export function getKeywordLists(db: Database): KeywordLists {
  const data = getPortfolioData(db);
  return data.keep(getKeywordLists, () => readKeywordLists(db, data));
}

function readKeywordLists(db: Database, { items: { id } }: PortfolioData): KeywordLists {
  const rowOf = placeIds(id);
  const { texts, keywordOf, keys, getSpelling } = createVocabulary();
  const items: number[] = [];
  const isFilm: number[] = [];
  const starts = [0];
  /** The item whose list has had the keyword last. */
  const lastItems: number[] = [];
  let spellings = new Int32Array(1024);
  let count = 0;
  for (const [itemId, stored, film] of db.prepare<[], StoredList>(SELECT_LISTS).raw().iterate()) {
    const row = rowOf[itemId] ?? NONE;
    if (row === NONE) continue;
    for (const keyword of parseKeywords(stored)) {
      const spelling = getSpelling(keyword);
      if (spelling === NONE || lastItems[keywordOf[spelling]!] === row) continue;
      lastItems[keywordOf[spelling]!] = row;
      if (count === spellings.length) spellings = enlarge(spellings);
      spellings[count] = spelling;
      count += 1;
    }
    if (count === starts.at(-1)) continue;
    starts.push(count);
    items.push(row);
    isFilm.push(film);
  }
  return {
    items: Int32Array.from(items),
    isFilm: Uint8Array.from(isFilm),
    starts: Int32Array.from(starts),
    spellings: spellings.slice(0, count),
    texts,
    keywordOf: Int32Array.from(keywordOf),
    keys,
  };
}

export function toKeywordKey(text: unknown): string {
  return String(text ?? '').trim().toLowerCase();
}

function createVocabulary() {
  const { texts, getPlace: getText } = createDictionary();
  const { texts: keys, getPlace: getKey } = createDictionary();
  const keywordOf: number[] = [];
  /** Most keywords come thousands of times. */
  const known = new Map<string, number>();

  function getSpelling(stored: string): number {
    let spelling = known.get(stored);
    if (spelling === undefined) {
      const text = tidy(stored);
      const key = toKeywordKey(text);
      spelling = key ? getText(text) : NONE;
      if (key) keywordOf[spelling] = getKey(key);
      known.set(stored, spelling);
    }
    return spelling;
  }

  return { texts, keywordOf, keys, getSpelling };
}

/** Without the commas and the like that are left of a list in which it was typed: "sea," is "sea". */
function tidy(stored: string): string {
  return stored.normalize('NFKC').trim().replace(/\s+/g, ' ').replace(/^[,.;:|]+|[,.;:|]+$/g, '');
}

function enlarge(column: Int32Array<ArrayBuffer>): Int32Array<ArrayBuffer> {
  const larger = new Int32Array(column.length * 2);
  larger.set(column);
  return larger;
}
