/*
 * Draws a strip of month buttons tinted by their downloads and, for the one month that is open, a
 * table of its leading keywords. Which month is open is kept here between drawings. A click on a
 * button changes it and redraws from the data at hand, while another year closes the month and
 * asks the page for new data.
 */
import type { KeywordMonths } from '../../../../shared/keywords.ts';
import { drawTable } from '../../controls/table.ts';
import { offerYears } from '../../controls/yearLists.ts';
import { createElement, findElement } from '../../elements.ts';
import { formatMoney, formatMonthName, formatNumber } from '../../texts/formats.ts';
import { keyFor } from '../../texts/plurals.ts';
import { createColumns } from './table.ts';
import { tr } from './texts.ts';

const LEVELS = 5;

/**
 * Counted from 0, so January is 0. Tests must compare with null, or January would count as closed.
 */
let openMonth: number | null = null;

interface MonthActions {
  /** Another year was chosen. */
  onYear(): void;
  redraw(): void;
}

export function bindMonths({ onYear, redraw }: MonthActions): void {
  findElement('keyword-leader-year').addEventListener('change', () => {
    openMonth = null;
    onYear();
  });
  findElement('keyword-month-strip').addEventListener('click', ({ target }) => {
    const card = (target as Element).closest('button');
    if (!card) return;
    // A second click on the open month closes it again.
    openMonth = Number(card.value) === openMonth ? null : Number(card.value);
    redraw();
  });
}

export function renderMonthly({ years, selectedYear, leaders }: KeywordMonths, onOpen: (row: { keyword: string }) => void): void {
  offerYears(findElement('keyword-leader-year'), years, String(selectedYear));
  // At least 1, so months without downloads do not lead to a division by zero.
  const most = Math.max(...leaders.map(({ downloads }) => downloads), 1);
  const strip = findElement('keyword-month-strip');
  // The buttons are made at the first drawing only. Later ones fill them by position, so each
  // result must bring as many months in the same order.
  if (strip.childElementCount === 0) {
    strip.append(...leaders.map(({ month }) => createElement('button', { type: 'button', value: String(month) })));
  }
  leaders.forEach(({ month, downloads }, index) => {
    // The same buttons stay, or the keyboard would lose its place.
    const card = strip.children[index] as HTMLButtonElement;
    card.className = `level-${getLevel(downloads, most, LEVELS)}`;
    card.ariaExpanded = String(month === openMonth);
    card.replaceChildren(formatMonthName(month),
      createElement('strong', {}, formatNumber(downloads)), createElement('small', {}, tr(keyFor('downloadsLower', downloads))));
  });

  findElement('keyword-month-detail').hidden = openMonth === null;
  if (openMonth === null) return;
  const month = formatMonthName(openMonth, 'long');
  const isAllTime = selectedYear === 'all';
  findElement('keyword-selected-month').textContent = `${month} · ${isAllTime ? tr('allTime') : selectedYear}`;
  // The month serves as an index here: `leaders` has to begin with January and leave no month out.
  const { rows } = leaders[openMonth]!;
  drawTable(findElement('keyword-month-table'), {
    rows,
    empty: tr('notAvailable'),
    onOpen,
    columns: createColumns(rows, {
      name: 'rpi', heading: 'RPI', isNumber: true, createContent: ({ rpi }) => formatMoney(rpi, { decimals: 4 }),
    }, isAllTime ? tr('allTimeAssetsHelp', { month }) : undefined),
  });
}

/** How strongly a value is tinted beside the greatest one: 0 for nothing, else from 1. */
export function getLevel(value: number, most: number, levels: number): number {
  // Rounds up, so even the smallest sale is tinted. With 5 levels, 3 of 10 gives 1.5 and so level
  // 2, 1 of 1000 gives level 1, and the greatest value gives 5.
  return value > 0 ? Math.max(Math.ceil((value / most) * levels), 1) : 0;
}
