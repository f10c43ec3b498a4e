import type { Database, RunResult } from 'better-sqlite3';
import { getColumnNames } from '../assetDb/rawSchema.ts';
import { prepareOnce } from './preparedStatements.ts';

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

/** Makes the function that writes a normalised record into its row. */
export function createRowUpdate<Row extends object>(table: string, columns: TypedColumns<Row>) {
  const entries = Object.entries(columns) as [keyof Row, ColumnType][];
  const update = `UPDATE ${table} SET ${entries.map(([name]) => `${String(name)} = ?`).join(', ')} WHERE id = ?`;
  return function updateRow(db: Database, rowId: number, record: Row): RunResult {
    const values = entries.map(([name, type]) => toColumnValue(record[name], type));
    return prepareOnce(db, update).run([...values, rowId]);
  };
}

function toColumnValue(value: unknown, type: ColumnType): unknown {
  // Left to SQLite, the number 777 would become the text "777.0".
  if (type === 'TEXT') return typeof value === 'number' ? String(value) : value;
  return type === 'INTEGER' && typeof value === 'boolean' ? Number(value) : value;
}
