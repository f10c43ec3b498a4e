import type { Database } from 'better-sqlite3';
import { ASSET_COLUMNS } from '../normalization/assets/assetNormalizationMigration.ts';
import { EARNINGS_COLUMNS } from '../normalization/earnings/earningsNormalizationMigration.ts';
import { createIndex, NONE } from './columns.ts';
import type { PortfolioData, SalesData } from './data.ts';
import { createDictionary } from './dictionary.ts';

const TABLES = { assets: ASSET_COLUMNS, earnings: EARNINGS_COLUMNS };
const IDS_AT_ONCE = 50_000;

type Types = typeof TABLES;
type DataWith<Table> = Table extends 'earnings' ? SalesData : PortfolioData;
type Value = string | number | null;

/** Texts that many rows share: `texts[place[row]]`, or `NONE` where the store has none. */
interface TextColumn {
  place: Int32Array;
  texts: string[];
}

/** Numbers are NaN where the store has none. */
type ColumnOf<Type> = Type extends 'TEXT' ? TextColumn : Float64Array;

/**
 * Further columns of all items or sales, for a model that needs them of every row. The first time costs one scan of the
 * table, however many are asked for together, or of an index that holds all of them. What only the shown rows need is
 * better read by their ids.
 */
export function loadColumns<Table extends keyof Types, Name extends keyof Types[Table] & string>(
  db: Database, data: DataWith<Table>, table: Table, names: readonly Name[],
): { [Key in Name]: ColumnOf<Types[Table][Key]> } {
  const types: Record<string, string> = TABLES[table];
  const kept = data.keep(types, () => new Map<string, TextColumn | Float64Array>());
  const missing = names.filter(name => !kept.has(name));
  if (missing.length > 0) {
    const ids = table === 'assets' ? data.items.id : (data as SalesData).sales.id;
    const fillings = missing.map(name => (types[name] === 'TEXT' ? fillTexts : fillNumbers)(ids.length));
    const columns = fillings.map(({ add }) => add);
    // Numbers are short enough to come in one piece, which SQLite takes from an index if one holds all of them.
    if (missing.some(name => types[name] === 'TEXT')) readInPieces(db, table, missing, ids, columns);
    else readAtOnce(db, table, missing, ids, columns);
    fillings.forEach(({ column }, index) => kept.set(missing[index]!, column));
  }
  return Object.fromEntries(names.map(name => [name, kept.get(name)])) as ReturnType<typeof loadColumns<Table, Name>>;
}

type Add = (rows: number[], values: Value[]) => void;

function fillNumbers(length: number): { column: Float64Array; add: Add } {
  const column = new Float64Array(length).fill(Number.NaN);
  return {
    column,
    add: (rows, values) => rows.forEach((row, index) => {
      if (row !== NONE) column[row] = (values[index] ?? Number.NaN) as number;
    }),
  };
}

function fillTexts(length: number): { column: TextColumn; add: Add } {
  const { texts, getPlace } = createDictionary();
  const place = new Int32Array(length).fill(NONE);
  return {
    column: { place, texts },
    add: (rows, values) => rows.forEach((row, index) => {
      const text = values[index];
      if (row !== NONE && text !== null) place[row] = getPlace(text as string);
    }),
  };
}

function readAtOnce(db: Database, table: string, names: readonly string[], ids: Int32Array, columns: Add[]): void {
  // Most items have none of some numbers, such as the frames per second.
  const isThere = names.map(name => `${name} IS NOT NULL`).join(' OR ');
  const lists = db.prepare<[], string[]>(`${selectLists(table, names)} WHERE ${isThere}`).raw().get()!;
  addLists(lists, createIndex(ids), columns);
}

function readInPieces(db: Database, table: string, names: readonly string[], ids: Int32Array, columns: Add[]): void {
  const select = db.prepare<[number, number], string[]>(`${selectLists(table, names)} WHERE id > ? AND id <= ?`).raw();
  const placeOf = createIndex(ids);
  const lastId = ids.reduce((last, id) => Math.max(last, id), 0);
  for (let from = 0; from < lastId; from += IDS_AT_ONCE) {
    addLists(select.get(from, from + IDS_AT_ONCE)!, placeOf, columns);
  }
}

/** Each column as one text: rows would take five times as long. */
function selectLists(table: string, names: readonly string[]): string {
  return `SELECT ${['id', ...names].map(name => `json_group_array(${name})`).join(', ')} FROM ${table}`;
}

function addLists([ids, ...lists]: string[], placeOf: (id: number) => number, columns: Add[]): void {
  const rows = (JSON.parse(ids!) as number[]).map(placeOf);
  columns.forEach((add, index) => add(rows, JSON.parse(lists[index]!) as Value[]));
}
