/*
 * Builds the HTML document for printing a sales table. Paper, logo and colours are chosen from the
 * payload, and each value becomes an escaped cell whose class ties it to the styles. Column and
 * row positions in the payload count from 0 and refer to the unmerged table, so looks are settled
 * before the monthly table merges its first two columns.
 */
import type { SalesExportPayload } from '../../shared/sales.ts';
import { createPrintedPage, escapeHtml } from './printedPage.ts';

type Colours = Required<NonNullable<SalesExportPayload['tableColors']>>;
type Row = SalesExportPayload['rows'][number];

const DEFAULT_COLOURS: Colours = {
  text: '#172444', secondary: '#526789', border: '#dce3eb', success: '#23885e', danger: '#c54550',
};
/** Hexadecimal, a colour function of plain numbers, or a name: nothing that could load a file or end the style. */
const COLOUR = /^(#[\da-f]{3,8}|(rgb|hsl)a?\([\d.,%\s/]*\)|[a-z]+)$/i;

/**
 * A table PDF with nine columns is the first to go on A3; without `tablePdf` the paper stays A4.
 */
const MOST_COLUMNS_ON_A4 = 8;

/** A table of sales as a document to print. */
export function createSalesTablePage(payload: SalesExportPayload, logo: Buffer | null): string {
  const { title, heading = title, period, headers, tablePdf } = payload;
  return createPrintedPage({
    paper: tablePdf && headers.length > MOST_COLUMNS_ON_A4 ? 'A3' : 'A4',
    title: heading,
    subtitle: period,
    logo: tablePdf ? logo : null,
    styles: createStyles(readColours(payload.tableColors)),
    body: createTable(payload),
  });
}

function createTable(payload: SalesExportPayload): string {
  const { headers, rows, monthlyTable, yearTotalRows = [] } = payload;
  const headings = headers.map((text, column) => createCell('th', text, getLook(column, text, payload)));
  const lines = rows.map((row, index) => {
    const isTotal = yearTotalRows.includes(index);
    const cells = row.map((value, column) => createCell('td', value, getLook(column, value, payload)));
    // All cells are created first so that their looks match their original columns. The first two
    // then give way to between zero and two merged ones.
    const merged = monthlyTable ? [...mergeYearAndQuarter(rows, index, yearTotalRows), ...cells.slice(2)] : cells;
    return `<tr${isTotal ? ' class="total"' : ''}>${merged.join('')}</tr>`;
  });
  return `<table><thead><tr>${headings.join('')}</tr></thead><tbody>${lines.join('')}</tbody></table>`;
}

/** The row's cells for year and quarter. Where the row above has the same, its cell reaches down into this row. */
function mergeYearAndQuarter(rows: Row[], index: number, totals: number[]): string[] {
  // A total row keeps its own two empty cells, so no cell from above may reach into it.
  if (totals.includes(index)) return [createCell('td', ''), createCell('td', '')];
  // Depth 1 compares the year, depth 2 year and quarter together, so that Q1 of one year never
  // merges with Q1 of the next.
  return [1, 2].flatMap(depth => {
    // Beyond either end of the table there is no row, which counts as different and ends the
    // search.
    const isSame = (other: number) => (
      !totals.includes(other) && rows[other]?.slice(0, depth).every((value, column) => value === rows[index]![column]));
    if (isSame(index - 1)) return [];
    // For 2024 Q1, 2024 Q1, 2024 Q2, the first row gets a year cell over three rows and a quarter
    // cell over two. The second row gets neither, the third only its quarter.
    let end = index + 1;
    while (isSame(end)) end += 1;
    return [createCell('td', rows[index]![depth - 1], 'merged', end - index)];
  });
}

function createCell(tag: 'td' | 'th', value: unknown, look = '', rowSpan = 1): string {
  const attributes = `${look && ` class="${look}"`}${rowSpan > 1 ? ` rowspan="${rowSpan}"` : ''}`;
  return `<${tag}${attributes}>${escapeHtml(String(value ?? ''))}</${tag}>`;
}

function getLook(column: number, value: unknown, { valueColumns, percentColumns }: SalesExportPayload): string {
  if (valueColumns?.includes(column)) return 'number';
  if (!percentColumns?.includes(column)) return '';
  // Only percentages are coloured, and by their written sign: '-3.2%' gives 'number loss', while
  // '3.2%' stays plain.
  const sign = String(value ?? '').trim()[0];
  return `number${sign === '+' ? ' gain' : ''}${sign === '-' ? ' loss' : ''}`;
}

function readColours(wanted: SalesExportPayload['tableColors']): Colours {
  // Colours enter the style sheet unescaped, so each must match the pattern after trimming. One
  // that doesn't is dropped, and the default for its role remains.
  const usable = Object.entries(wanted ?? {})
    .map(([role, colour]) => [role, String(colour).trim()] as const)
    .filter(([, colour]) => COLOUR.test(colour));
  return { ...DEFAULT_COLOURS, ...Object.fromEntries(usable) };
}

function createStyles({ text, secondary, border, success, danger }: Colours): string {
  return `
body { background: white; color: ${text}; font-size: 10pt; }
h1 { font-size: 16pt; }
p { color: ${secondary}; font-size: 9pt; }
.brand, th { color: ${secondary}; }
table { width: 100%; border-collapse: collapse; }
tr { break-inside: avoid; }
th, td { padding: 4pt 6pt; border-bottom: 1px solid ${border}; text-align: left; white-space: nowrap; }
.number { font-variant-numeric: tabular-nums; text-align: right; }
.gain { color: ${success}; }
.loss { color: ${danger}; }
.merged { font-weight: bold; text-align: center; }
.total td { border-top: 2px solid ${border}; background: white; font-weight: 600; }`;
}
