import { createElement, createSwatch, findElement } from '../../../elements.ts';
import { t } from '../../../shell/translations.ts';
import { formatChange, formatMonthName } from '../../../texts/formats.ts';
import { metricValue } from '../labels.ts';
import { type GraphAnswer, type GraphSeries, getSeries } from './answer.ts';
import { readChoice } from './filters.ts';
import { getTrend } from './pointTip.ts';
import { type ChangeBasis, type TableOptions, type TableRow, analyticsTableRows } from './tableModel.ts';

interface SalesTable {
  series: GraphSeries[];
  options: TableOptions;
  rows: TableRow[];
}

/** The table of an answer, with what is chosen of it without a new read. */
export function readTable(answer: GraphAnswer): SalesTable {
  const basis = readChoice<ChangeBasis | 'none'>('sales-table-include-percent', 'none');
  const options: TableOptions = {
    metric: answer.filters.primaryMetric === 'downloads' ? 'downloads' : 'earnings',
    isMonthly: answer.filters.granularity === 'monthly',
    changeBasis: basis === 'none' ? null : basis,
    newestFirst: findElement<HTMLInputElement>('sales-table-newest-first').checked,
    hasYearTotals: findElement<HTMLInputElement>('sales-table-year-totals').checked,
  };
  const series = getSeries(answer);
  return { series, options, rows: analyticsTableRows(series, options) };
}

/** What stands before the amounts: year, quarter and month, or the year alone. */
export function getPeriodCells({ year, quarter, period, isYearTotal }: TableRow): string[] {
  if (isYearTotal) return ['', '', `${t('sales.total')} ${year}`];
  return quarter === null ? [year] : [year, `Q${quarter}`, formatMonthName(Number(period.slice(5)) - 1)];
}

export function getPeriodHeadings({ isMonthly }: TableOptions): string[] {
  const keys = isMonthly ? ['sales.year', 'sales.quarter', 'sales.period'] : ['sales.period'];
  return keys.map(key => t(key));
}

export function renderAnalyticsTable(answer: GraphAnswer): void {
  const frame = findElement('sales-table-scroll');
  const table = readTable(answer);
  // The same element, so that the frame stays scrolled where it is.
  const element = frame.querySelector('table') ?? createElement('table', { className: 'data-table is-dense' });
  element.replaceChildren(
    createElement('thead', {}, createHeadings(table)),
    createElement('tbody', {}, ...table.rows.map((row, index) => createRow(table, row, index))));
  if (!element.parentElement) frame.replaceChildren(element);
  // The total stays in view beside its percentages, which are as wide as the longest.
  const changes = frame.querySelector<HTMLElement>('.is-change.is-fixed-end');
  frame.style.setProperty('--changes', `${changes?.offsetWidth ?? 0}px`);
}

function createHeadings({ series, options }: SalesTable): HTMLElement {
  const looks = getPeriodLooks(options);
  const createHeading = (className: string, ...content: (Node | string)[]) => (
    createElement('th', { scope: 'col', className }, ...content));
  const names = [
    ...series.map(({ name, colour }) => [createSwatch(colour), name]),
    [t('sales.total')],
  ];
  return createElement('tr', {},
    ...getPeriodHeadings(options).map((text, column) => createHeading(looks[column]!, text)),
    ...names.flatMap((content, column) => {
      const [amountLook, changeLook] = getAmountLooks(column === series.length);
      return [createHeading(amountLook, ...content), ...(options.changeBasis ? [createHeading(changeLook, '%')] : [])];
    }));
}

function createRow(table: SalesTable, row: TableRow, index: number): HTMLElement {
  const { metric, changeBasis } = table.options;
  return createElement('tr', { className: row.isYearTotal ? 'is-total' : '' },
    ...createPeriodCells(table, row, index),
    ...row.values.flatMap((value, column, { length }) => {
      const [amountLook, changeLook] = getAmountLooks(column === length - 1);
      const change = row.changes[column]!;
      return [
        createElement('td', { className: amountLook }, metricValue(metric, value)),
        ...(changeBasis ? [createElement('td', { className: `${changeLook} ${getTrend(change)}` }, formatChange(change))] : []),
      ];
    }));
}

/** The year and the quarter have one cell for all of their rows. */
function createPeriodCells({ options, rows }: SalesTable, row: TableRow, index: number): HTMLElement[] {
  const looks = getPeriodLooks(options);
  return getPeriodCells(row).flatMap((text, column, { length }) => {
    const className = looks[column]!;
    if (row.isYearTotal || column === length - 1) return [createElement('th', { scope: 'row', className }, text)];
    const rowSpan = countMerged(rows, index, column === 0 ? 'year' : 'quarter');
    if (rowSpan === 0) return [];
    return [createElement('th', { scope: 'row', rowSpan, className: `${className} is-merged` }, createElement('span', {}, text))];
  });
}

/** Over how many rows the cell reaches that begins here; 0 when one from above reaches here. */
function countMerged(rows: TableRow[], index: number, unit: 'year' | 'quarter'): number {
  const isSame = (other: TableRow | undefined) => (
    other !== undefined && !other.isYearTotal && other.year === rows[index]!.year
    && (unit === 'year' || other.quarter === rows[index]!.quarter));
  if (isSame(rows[index - 1])) return 0;
  const end = rows.findIndex((row, at) => at > index && !isSame(row));
  return (end < 0 ? rows.length : end) - index;
}

function getPeriodLooks({ isMonthly }: TableOptions): string[] {
  return isMonthly ? ['is-fixed is-year', 'is-fixed is-quarter', 'is-fixed is-period'] : ['is-fixed is-period is-year'];
}

/** Of an amount and of the percentage beside it: those of the total stay in view. */
function getAmountLooks(isTotal: boolean): [amount: string, change: string] {
  return isTotal ? ['is-number is-sum is-fixed-end', 'is-number is-change is-fixed-end'] : ['is-number', 'is-number is-change'];
}
