/*
 * Draws the sales table into its scrolling frame. An answer and the table's controls become
 * options, from which the columns and the rows are made; each cell's text then comes from its
 * column applied to its row. Months of one year or quarter share a cell that spans their rows, so
 * a row may have fewer cells than there are columns.
 */
import { createElement, createSwatch, findElement } from '../../../elements.ts';
import { NO_VALUE } from '../../../texts/formats.ts';
import { type GraphAnswer, getSeries } from './answer.ts';
import { readChoice } from './filters.ts';
import { type SalesColumn, listColumns } from './tableColumns.ts';
import { type ChangeBasis, type TableOptions, type TableRow, analyticsTableRows } from './tableModel.ts';

interface SalesTable {
  columns: SalesColumn[];
  rows: TableRow[];
}

/** The table of an answer, by the controls that need no new read. */
export function readTable(answer: GraphAnswer): SalesTable {
  const basis = readChoice<ChangeBasis | 'none'>('sales-table-include-percent', 'none');
  // The table knows two metrics, so any primary metric other than downloads is shown as earnings.
  const options: TableOptions = {
    metric: answer.filters.primaryMetric === 'downloads' ? 'downloads' : 'earnings',
    isMonthly: answer.filters.granularity === 'monthly',
    changeBasis: basis === 'none' ? null : basis,
    newestFirst: findElement<HTMLInputElement>('sales-table-newest-first').checked,
    hasYearTotals: findElement<HTMLInputElement>('sales-table-year-totals').checked,
  };
  // Columns and rows must come from the same series in the same order, because a column finds its
  // amount by position in the row's values.
  const series = getSeries(answer);
  return { columns: listColumns(series, options), rows: analyticsTableRows(series, options) };
}

export function renderAnalyticsTable(answer: GraphAnswer): void {
  const frame = findElement('sales-table-scroll');
  const table = readTable(answer);
  // The same element, so that the frame stays scrolled where it is.
  const element = frame.querySelector('table') ?? createElement('table', { className: 'data-table is-dense' });
  element.replaceChildren(
    createElement('thead', {}, createElement('tr', {}, ...table.columns.map(createHeading))),
    createElement('tbody', {}, ...table.rows.map((_, index) => createRow(table, index))));
  // A table found in the frame already has a parent; a new one takes the place of whatever the
  // frame held.
  if (!element.parentElement) frame.replaceChildren(element);
  // The total stays in view beside its percentages, which are as wide as the longest.
  const changes = frame.querySelector<HTMLElement>('.is-change.is-fixed-end');
  // Measured after the table is in the page, as a detached element has a width of 0. Without
  // percentages no such cell exists, and the width is 0px.
  frame.style.setProperty('--changes', `${changes?.offsetWidth ?? 0}px`);
}

function createHeading({ heading, look, colour }: SalesColumn): HTMLElement {
  return createElement('th', { scope: 'col', className: look }, ...(colour ? [createSwatch(colour)] : []), heading);
}

function createRow({ columns, rows }: SalesTable, index: number): HTMLElement {
  const row = rows[index]!;
  // Flattened because a column may give no cell here, where one from a row above covers the place.
  return createElement('tr', { className: row.isYearTotal ? 'is-total' : '' }, ...columns.flatMap(column => {
    const { kind, look: className, merged } = column;
    const text = String(column.getCell(row, 'pdf'));
    if (kind !== 'period') return [createElement('td', { className: `${className} ${column.getTrend?.(row) ?? ''}` }, text || NO_VALUE)];
    // A year's sum has its own cells in the period columns, so it never joins a merged one and
    // ends those above it.
    if (row.isYearTotal || !merged) return [createElement('th', { scope: 'row', className }, text)];
    const rowSpan = countMerged(rows, index, merged);
    if (rowSpan === 0) return [];
    return [createElement('th', { scope: 'row', rowSpan, className: `${className} is-merged` }, createElement('span', {}, text))];
  }));
}

/** Over how many rows the cell reaches that begins here; 0 when one from above reaches here. */
function countMerged(rows: TableRow[], index: number, unit: 'year' | 'quarter'): number {
  // The year is compared for quarters too, or the first quarters of two years could merge where
  // they meet.
  const isSame = (other: TableRow | undefined) => (
    other !== undefined && !other.isYearTotal && other.year === rows[index]!.year
    && (unit === 'year' || other.quarter === rows[index]!.quarter));
  if (isSame(rows[index - 1])) return 0;
  // Looks for the first later row that differs. In a table of January to May, the quarter cell of
  // January spans 3 rows, February and March give 0, and April finds no end and spans the
  // remaining 5 - 3 = 2.
  const end = rows.findIndex((row, at) => at > index && !isSame(row));
  return (end < 0 ? rows.length : end) - index;
}
