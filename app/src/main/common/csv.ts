const FORMULA = /^\s*[=+@-]/;
const PLAIN_NUMBER = /^-?\d+(\.\d+)?$/;
const PERCENTAGE = /^\s*[+-]?\d[\d.,\s]*%$/;

/** A CSV file as every spreadsheet reads it: in UTF-8, with a byte-order mark. */
export function createCsv(rows: readonly unknown[][]): string {
  return joinCsvRows(rows.map(createCsvRow));
}

/** For a long file, of which the rows are made one after the other. */
export function joinCsvRows(rows: readonly string[]): string {
  return `\ufeff${rows.join('\r\n')}`;
}

export function createCsvRow(cells: readonly unknown[]): string {
  return cells.map(csvCell).join(',');
}

interface CsvTable {
  columns: string[];
  /** Texts by the names of their columns. */
  rows: Record<string, string>[];
  /** A cell's opening quote has no end: the file may have been cut off there. */
  isCut: boolean;
}

/**
 * Reads what another program has written. Between quotes a cell can hold separators and, if it begins with the quote, line
 * ends. A quote without a second one is text: the inch sign of `6" nail`. Empty lines are no rows. In a table of tabs a
 * quoted text has no tab and line end together: two stray quotes would else swallow the rows between them.
 */
export function parseCsv(text: string, separator = ','): CsvTable {
  const lines = [['']];
  let isCut = false;
  const quoteWithout = (others: string): string => `"([^"${others}]*(?:""[^"${others}]*)*)"`;
  const tokens = [
    `(?<![^${separator}\\r\\n])${quoteWithout(separator === '\t' ? separator : '')}`, quoteWithout('\\r\\n'), separator, '\\r\\n', '[\\r\\n]',
    `[^"${separator}\\r\\n]+`, '"',
  ];
  for (const [token, wholeCell, part] of text.matchAll(new RegExp(tokens.join('|'), 'g'))) {
    const cells = lines.at(-1)!;
    const quoted = wholeCell ?? part;
    isCut ||= token === '"' && cells.at(-1) === '';
    if (token === separator) cells.push('');
    else if (/^[\r\n]/.test(token)) lines.push(['']);
    else cells.push(cells.pop() + (quoted?.replaceAll('""', '"') ?? token));
  }
  const [header = [], ...records] = lines.filter(cells => cells.some(cell => cell.trim() !== ''));
  // `trim` also removes the byte-order mark.
  const columns = header.map(name => name.trim());
  const rows = records.map(cells => Object.fromEntries(columns.map((name, index) => [name, cells[index] ?? ''])));
  return { columns, rows, isCut };
}

/** A text that a spreadsheet would run as a formula gets an apostrophe in front. Numbers and percentages stay what they are. */
export function csvCell(value: unknown): string {
  const text = String(value ?? '');
  const isFormula = FORMULA.test(text) && !PLAIN_NUMBER.test(text) && !PERCENTAGE.test(text);
  return `"${isFormula ? "'" : ''}${text.replaceAll('"', '""')}"`;
}
