import type { Database } from 'better-sqlite3';
import { getColumnNames } from '../assetDb/rawSchema.ts';

type ColumnType = 'TEXT' | 'INTEGER' | 'REAL';

/** What a normaliser writes. Schema step and statement are both made from this list: no column can be forgotten. */
export type TypedColumns<Row> = Readonly<Record<keyof Row & string, ColumnType>>;

/** Adds the columns that the table does not have yet, and returns their names. */
export function addMissingColumns(db: Database, table: string, columns: TypedColumns<object>): string[] {
  const present = getColumnNames(db, table);
  const missing = Object.entries<ColumnType>(columns).filter(([name]) => !present.has(name));
  for (const [name, type] of missing) db.exec(`ALTER TABLE ${table} ADD COLUMN ${name} ${type}`);
  return missing.map(([name]) => name);
}

export function createUpdateStatement(table: string, columns: TypedColumns<object>): string {
  const assignments = Object.keys(columns).map(name => `${name} = @${name}`);
  return `UPDATE ${table} SET ${assignments.join(', ')} WHERE id = @rowId`;
}

/** The record as the columns take it. */
export function toColumnValues<Row extends object>(columns: TypedColumns<Row>, record: Row): Record<string, unknown> {
  return Object.fromEntries(
    Object.entries<ColumnType>(columns).map(([name, type]) => [name, toColumnValue(record[name as keyof Row], type)]),
  );
}

function toColumnValue(value: unknown, type: ColumnType): unknown {
  // Left to SQLite, the number 777 would become the text "777.0".
  if (type === 'TEXT') return typeof value === 'number' ? String(value) : value;
  return type === 'INTEGER' && typeof value === 'boolean' ? Number(value) : value;
}
