import type { EarningsVintage, VintageMonth } from '../../../../shared/portfolioTrends.ts';
import { drawLegend } from '../../charts/legend.ts';
import type { Tip } from '../../charts/tooltip.ts';
import { getChoice } from '../../controls/choice.ts';
import { showLines } from '../../controls/lines.ts';
import { explain } from '../../controls/tips.ts';
import { createElement, findElement } from '../../elements.ts';
import { t } from '../../shell/translations.ts';
import { formatDate, formatMoney, formatPercent, NO_VALUE } from '../../texts/formats.ts';
import { tr, writeUploadPeriod } from './texts.ts';

type ValueMode = 'absolute' | 'share';

/** The part of a month's bar that files of one upload period earned. */
export interface Segment {
  label: string;
  /** The place of its label, which gives its colour. */
  series: number;
  amount: number;
  /** Of the whole track, from 0 to 1. */
  length: number;
}

/** More months than these scroll in the panel. */
const MOST_WITHOUT_SCROLLING = 12;

let shownPeriod = '';

export function getValueMode(): ValueMode {
  return getChoice(findElement('portfolio-health-value'));
}

/** Against the best month, or as shares of each. The newest uploads come first, so that theirs begin on one line. */
export function layOutMonths({ labels, months }: EarningsVintage, mode: ValueMode): Segment[][] {
  const largest = months.reduce((most, { total }) => Math.max(most, total), 1);
  return months.map(({ total, segments }) => labels
    .map((label, series) => ({ label, series, amount: segments[label] ?? 0 }))
    .filter(({ amount }) => amount > 0)
    .map(segment => ({ ...segment, length: segment.amount / (mode === 'share' ? total : largest) })));
}

/** In whole dollars, but some cents are more than nothing. */
export function formatTotal(total: number, mode: ValueMode): string {
  if (mode === 'absolute') return formatMoney(total, { decimals: total > 0 && total < 1 ? 2 : 0 });
  return total > 0 ? formatPercent(100) : NO_VALUE;
}

export function renderVintage(vintage: EarningsVintage): void {
  const mode = getValueMode();
  const list = findElement('portfolio-health-vintage');
  const { scrollTop } = list;
  const bars = layOutMonths(vintage, mode);
  list.classList.toggle('is-long', vintage.months.length > MOST_WITHOUT_SCROLLING);
  const isEmpty = vintage.months.every(({ total }) => total === 0);
  showLines(list, isEmpty ? [] : vintage.months.map((month, index) => createMonth(month, bars[index]!, mode)));
  if (isEmpty) list.append(createElement('li', { className: 'empty-state' }, t('dashboard.trend.noDataPeriod')));
  // The latest months are what one wants to see first.
  const period = `${vintage.months[0]!.key} ${vintage.months.length}`;
  list.scrollTop = period === shownPeriod ? scrollTop : list.scrollHeight;
  shownPeriod = period;
  drawLegend(findElement('portfolio-health-legend'), vintage.labels.map((label, series) => (
    { id: label, name: writeUploadPeriod(label), colour: getTone(series) })));
}

function createMonth(month: VintageMonth, segments: Segment[], mode: ValueMode): HTMLElement {
  const bar = createElement('span', { className: 'vintage-bar' }, ...segments.map(segment => {
    const part = createElement('i', { className: getTone(segment.series) });
    part.style.width = `${segment.length * 100}%`;
    explain(part, () => describeSegment(month, segment));
    return part;
  }));
  const line = createElement('li', {},
    createElement('span', {}, formatDate(month.key, 'month')), bar, createElement('b', {}, formatTotal(month.total, mode)));
  explain(line, () => describeMonth(month, segments));
  return line;
}

function describeSegment({ key, total }: VintageMonth, { label, amount }: Segment): Tip {
  return {
    title: tr('vintageTooltipTitle'),
    lines: [
      { label: tr('salesMonth'), value: formatDate(key, 'month') },
      { label: tr('uploadedIn'), value: writeUploadPeriod(label) },
      { label: tr('cohortEarnings'), value: formatMoney(amount) },
      { label: tr('monthlyShare'), value: formatPercent((amount / total) * 100) },
    ],
  };
}

/** The whole bar, for the keyboard and beside it. */
function describeMonth({ key, total }: VintageMonth, segments: Segment[]): Tip {
  return {
    title: `${formatDate(key, 'month')} · ${formatMoney(total)}`,
    lines: segments.map(({ label, series, amount }) => ({
      label: writeUploadPeriod(label), colour: getTone(series), value: `${formatMoney(amount)} · ${formatPercent((amount / total) * 100)}`,
    })),
  };
}

export function getTone(series: number): string {
  return `tone-${series % 8}`;
}
