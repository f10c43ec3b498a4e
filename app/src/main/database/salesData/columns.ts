import type { Database } from 'better-sqlite3';

/** Stands in columns of places and days where a row has none. */
export const NONE = -1;

/** A value of an index with the ids of the rows that have it. */
export type Group = [value: string | null, ids: number[]];

/**
 * The statement selects a `value` and, as a JSON list, the `ids` of its rows. All values come in one text, and all lists in
 * another: row by row they would take twice as long.
 */
export function* readGroups(db: Database, sql: string): Generator<Group> {
  const select = db.prepare<[], [string, string]>(`SELECT json_group_array(value), json_group_array(ids) FROM (${sql})`);
  const [values, lists] = select.raw().get()!.map(text => JSON.parse(text)) as [(string | null)[], string[]];
  for (let index = 0; index < values.length; index += 1) yield [values[index]!, JSON.parse(lists[index]!) as number[]];
}

/** Finds the place of an id in a column of ids. */
export function createIndex(ids: Int32Array): (id: number) => number {
  const places = placeIds(ids);
  return id => places[id] ?? NONE;
}

/** The place of every id up to the highest, or `NONE`. */
export function placeIds(ids: Int32Array): Int32Array {
  let highest = 0;
  for (const id of ids) if (id > highest) highest = id;
  const places = new Int32Array(highest + 1).fill(NONE);
  for (let place = 0; place < ids.length; place += 1) places[ids[place]!] = place;
  return places;
}

/** The place of a value in a short list, which takes it in when it is new. */
export function getPlace<Value>(list: Value[], value: Value): number {
  const place = list.indexOf(value);
  return place === -1 ? list.push(value) - 1 : place;
}

/** All rows of a column of this length. */
export function listRows(length: number): Int32Array {
  const rows = new Int32Array(length);
  for (let row = 0; row < length; row += 1) rows[row] = row;
  return rows;
}

export function joinRows(lists: readonly ArrayLike<number>[]): Int32Array {
  const joined = new Int32Array(lists.reduce((length, list) => length + list.length, 0));
  let start = 0;
  for (const list of lists) {
    joined.set(list, start);
    start += list.length;
  }
  return joined;
}

/** The rows that pass the test. A typed array's own `filter` takes twenty times as long. */
export function filterRows(rows: Int32Array, test: (row: number) => boolean): Int32Array {
  const passed = new Int32Array(rows.length);
  let count = 0;
  for (let index = 0; index < rows.length; index += 1) {
    const row = rows[index]!;
    if (!test(row)) continue;
    passed[count] = row;
    count += 1;
  }
  return passed.subarray(0, count);
}

/** The amounts of some rows. A typed array's own `from` takes ten times as long. */
export function pickAmounts(amounts: Float64Array, rows: Int32Array): Float64Array {
  const picked = new Float64Array(rows.length);
  for (let index = 0; index < rows.length; index += 1) picked[index] = amounts[rows[index]!]!;
  return picked;
}

/** Divides rows by what a column holds for them, in one go; their order stays. */
export function splitRows(rows: Int32Array, column: Uint8Array, parts: number): Int32Array[] {
  const sizes = new Int32Array(parts);
  for (const row of rows) sizes[column[row]!]! += 1;
  const lists = Array.from(sizes, size => new Int32Array(size));
  sizes.fill(0);
  for (const row of rows) {
    const part = column[row]!;
    lists[part]![sizes[part]!] = row;
    sizes[part]! += 1;
  }
  return lists;
}

/**
 * Puts the rows of each place side by side, in their order. With the file of each sale as its place, the sales of file 7 are
 * `rows.subarray(starts[7], starts[8])`. Rows whose place is `NONE` are left out.
 */
export function sortByPlace(placeOf: Int32Array, places: number): { starts: Int32Array; rows: Int32Array } {
  const starts = new Int32Array(places + 1);
  for (const place of placeOf) if (place !== NONE) starts[place + 1]! += 1;
  for (let place = 0; place < places; place += 1) starts[place + 1]! += starts[place]!;
  const rows = new Int32Array(starts[places]!);
  const next = starts.slice();
  for (let row = 0; row < placeOf.length; row += 1) {
    const place = placeOf[row]!;
    if (place === NONE) continue;
    rows[next[place]!] = row;
    next[place]! += 1;
  }
  return { starts, rows };
}

/**
 * Rows with the same key are alike and share the value that is created for the first of them: `values[place[row]]`. Keys are
 * whole numbers from 0.
 */
export function groupRows<Value>(
  keys: Int32Array, create: (row: number) => Value,
): { place: Int32Array; values: Value[] } {
  const places = new Map<number, number>();
  const place = new Int32Array(keys.length);
  const values: Value[] = [];
  for (let row = 0; row < keys.length; row += 1) {
    let known = places.get(keys[row]!);
    if (known === undefined) {
      known = values.push(create(row)) - 1;
      places.set(keys[row]!, known);
    }
    place[row] = known;
  }
  return { place, values };
}
