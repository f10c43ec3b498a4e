const FORMULA = /^\s*[=+@-]/;
const PLAIN_NUMBER = /^-?\d+(\.\d+)?$/;
const PERCENTAGE = /^\s*[+-]?\d[\d.,\s]*%$/;

/** A CSV file as every spreadsheet reads it: in UTF-8 with its mark. */
export function createCsv(rows: readonly unknown[][]): string {
  return `\ufeff${rows.map(row => row.map(csvCell).join(',')).join('\r\n')}`;
}

/** A text that a spreadsheet would run as a formula gets an apostrophe in front. Numbers and percentages stay what they are. */
export function csvCell(value: unknown): string {
  const text = String(value ?? '');
  const isFormula = FORMULA.test(text) && !PLAIN_NUMBER.test(text) && !PERCENTAGE.test(text);
  return `"${isFormula ? "'" : ''}${text.replaceAll('"', '""')}"`;
}
