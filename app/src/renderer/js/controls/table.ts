import { createElement } from '../elements.ts';
import { explain } from './tips.ts';

export interface Column<Row> {
  /** What it is sorted by. */
  name: string;
  heading: string;
  /** What the heading stands for; its tooltip says it. */
  help?: string;
  /** Stands right, and is sorted from the greatest first. */
  isNumber?: boolean;
  /** Other classes of its cells: is-sum, is-up, has-meter. */
  look?: string;
  /** Stays in view beside what scrolls: `is-fixed` on the left, `is-fixed-end` on the right. */
  fixed?: 'is-fixed' | 'is-fixed-end';
  createContent(row: Row): Node | string;
}

export interface Sorting {
  column: string;
  direction: 'asc' | 'desc';
}

interface TableDefinition<Row> {
  /** The first one names the row. */
  columns: Column<Row>[];
  rows: Row[];
  /** What stands in their place when there are none. */
  empty?: string;
  /** How the rows are sorted. With `onSort` the headings are buttons that ask for another order. */
  sorting?: Sorting;
  onSort?(sorting: Sorting): void;
  /** What a press on a row or Enter opens. */
  onOpen?(row: Row): void;
}

const ROWS_AT_ONCE = 200;
const SIGNS = { asc: '↑', desc: '↓', none: '⇅' };
const ORDERS = { asc: 'ascending', desc: 'descending' } as const;

/** Draws a table into its data-table-frame. The heading that the keyboard is on keeps it. */
export function drawTable<Row>(frame: HTMLElement, definition: TableDefinition<Row>): void {
  const { columns, rows, empty, onOpen } = definition;
  const focused = frame.contains(document.activeElement)
    ? document.activeElement!.closest<HTMLElement>('[data-column]')?.dataset.column
    : undefined;
  const table = frame.querySelector('table') ?? createElement('table', { className: 'data-table' });
  const body = createElement('tbody');
  table.replaceChildren(
    createElement('thead', {}, createElement('tr', {}, ...columns.map(column => createHeading(column, definition, frame)))),
    body);
  if (rows.length === 0 && empty) {
    body.append(createElement('tr', {}, createElement('td', { colSpan: columns.length }, empty)));
  }
  appendRows(body, rows, row => createRow(row, columns, onOpen));
  if (!table.parentElement) frame.replaceChildren(table);
  if (focused) frame.querySelector<HTMLElement>(`[data-column="${focused}"] > button`)?.focus({ preventScroll: true });
}

/** Thousands of rows would take seconds to lay out: the next ones come when the user has scrolled near them. */
function appendRows<Row>(body: HTMLTableSectionElement, rows: Row[], create: (row: Row) => HTMLElement): void {
  const elements = rows.slice(0, ROWS_AT_ONCE).map(create);
  body.append(...elements);
  if (rows.length <= ROWS_AT_ONCE) return;
  new IntersectionObserver((entries, observer) => {
    if (!entries.some(({ isIntersecting }) => isIntersecting)) return;
    observer.disconnect();
    appendRows(body, rows.slice(ROWS_AT_ONCE), create);
  }, { scrollMargin: '1000px' }).observe(elements.at(-1)!);
}

function createHeading<Row>(column: Column<Row>, { sorting, onSort }: TableDefinition<Row>, frame: HTMLElement): HTMLElement {
  const { name, heading, help, isNumber } = column;
  const cell = heading ? createElement('th', { scope: 'col' }) : createElement('td');
  cell.className = getClasses({ ...column, look: '' });
  cell.dataset.column = name;
  const direction = sorting?.column === name ? sorting.direction : null;
  if (direction) cell.ariaSort = ORDERS[direction];
  if (!onSort) {
    cell.append(help ? createExplained(heading, help) : heading);
    return cell;
  }
  const sign = createElement('span', { ariaHidden: 'true' }, SIGNS[direction ?? 'none']);
  const button = createElement('button', { type: 'button' }, heading, sign);
  button.addEventListener('click', () => {
    frame.scrollTop = 0;
    const first = isNumber ? 'desc' : 'asc';
    onSort({ column: name, direction: direction ? (direction === 'asc' ? 'desc' : 'asc') : first });
  });
  cell.append(button);
  return cell;
}

function createExplained(heading: string, help: string): HTMLElement {
  const text = createElement('span', { className: 'explained', tabIndex: 0 }, heading);
  explain(text, () => ({ title: heading, lines: [help] }));
  return text;
}

function createRow<Row>(row: Row, columns: Column<Row>[], onOpen?: (row: Row) => void): HTMLElement {
  const element = createElement('tr', {}, ...columns.map((column, index) => index === 0
    ? createElement('th', { scope: 'row', className: getClasses(column) }, column.createContent(row))
    : createElement('td', { className: getClasses(column) }, column.createContent(row))));
  if (!onOpen) return element;
  element.tabIndex = 0;
  element.addEventListener('click', ({ target }) => {
    // A button in the row does its own work.
    if (!(target as Element).closest('button')) onOpen(row);
  });
  element.addEventListener('keydown', event => {
    if (event.key !== 'Enter' || event.target !== element) return;
    // Else the same press would reach the button that the opened dialog has given the keyboard.
    event.preventDefault();
    onOpen(row);
  });
  return element;
}

function getClasses<Row>({ isNumber, look, fixed }: Column<Row>): string {
  return [isNumber && 'is-number', look, fixed].filter(Boolean).join(' ');
}
