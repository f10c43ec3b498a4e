/** A column of a table that is saved as a file. */
export interface FileColumn<Row, Cell = unknown> {
  heading: string;
  /** What it holds of a row: a CSV file is there to calculate with, a PDF to be read. */
  getCell(row: Row, format: 'csv' | 'pdf'): Cell;
}

export function fillTable<Row, Cell>(
  columns: readonly FileColumn<Row, Cell>[], rows: readonly Row[], format: 'csv' | 'pdf',
): { headers: string[]; rows: Cell[][] } {
  return {
    headers: columns.map(({ heading }) => heading),
    rows: rows.map(row => columns.map(column => column.getCell(row, format))),
  };
}
