import type { CollectionProject } from '../../../../shared/collections.ts';
import { chooseLabels, niceAxisMaximum, spreadValues } from '../../charts/axis.ts';
import { type Chart, createChart } from '../../charts/chart.ts';
import {
  drawArea, drawDots, drawGrid, drawLabels, drawLevel, drawLine, drawText,
} from '../../charts/drawing.ts';
import { placeColumns, scaleTo } from '../../charts/layout.ts';
import type { Point } from '../../charts/smoothing.ts';
import { placeInCorner } from '../../charts/tooltip.ts';
import { createEmptyState } from '../../controls/emptyState.ts';
import { findElement } from '../../elements.ts';
import { formatDate, formatMoney } from '../../texts/formats.ts';
import { money, tr } from './texts.ts';

const PLOT = { left: 58, right: 802, top: 22, bottom: 243 };
const LABELS_Y = 271;
const MOST_LABELS = 8;
/** About as much as the words at the level of the investment take. */
const NAME_WIDTH = 260;
/** Below it, whole dollars would say too little. */
const SMALL_AXIS = 20;
/** From here on, amounts need more room beside the axis. */
const LARGE_AXIS = 100_000;

let chart: Chart | undefined;

/** What came in month by month, against the investment. */
export function renderChart({ monthly, costs: { totalInvestment: investment } }: CollectionProject): void {
  const hasSales = monthly.length > 0;
  findElement('collection-chart').parentElement!.hidden = !hasSales;
  findElement('collection-unsold').hidden = hasSales;
  if (!hasSales) {
    findElement('collection-unsold').replaceChildren(createEmptyState(tr('noSales'), tr('noSalesHelp')));
    return;
  }

  const sums = monthly.map(({ cumulative }) => cumulative);
  // Refunds can take back more than has come in: the line of zero then rises.
  const { step, lowest, largest } = spanAxis(Math.min(0, ...sums), Math.max(1, investment, ...sums));
  const range = largest - lowest;
  const scale = scaleTo(PLOT, range);
  const yOf = (value: number) => scale(value - lowest);
  const columns = placeColumns(monthly.length, PLOT, 'line');
  const points = sums.map((sum, index) => ({ x: columns[index]!.x, y: yOf(sum) }));
  const base = [PLOT.left, points.at(-1)!.x].map(x => ({ x, y: yOf(0) }));
  const decimals = range < SMALL_AXIS ? 2 : 0;
  const gridValues = spreadValues(range, Math.round(range / step)).map(value => value + lowest);
  findElement('collection-chart').parentElement!.classList.toggle('has-long-amounts', range >= LARGE_AXIS);
  const level = yOf(investment);
  chart ??= createChart(findElement<SVGSVGElement>('collection-chart'), {
    tooltip: findElement('collection-tooltip'), placeTip: placeInCorner,
  });
  chart.draw([
    drawGrid(PLOT, gridValues.map(value => ({ y: yOf(value), text: formatMoney(value, { decimals }) })), 13),
    drawArea(PLOT, points, base, 'tone-0'),
    drawLine(PLOT, points, 'tone-0'),
    ...(investment > 0 ? [
      drawLevel(PLOT, level),
      drawLevelName(points, level, `${tr('breakEven')} · ${money(investment)}`),
    ] : []),
    drawDots(points, 'tone-0', 4),
    drawLabels(columns, LABELS_Y, chooseLabels(monthly.length, MOST_LABELS), index => formatDate(monthly[index]!.month, 'month')),
  ], {
    places: columns,
    describe(index) {
      const { month, earnings, cumulative } = monthly[index]!;
      return {
        title: formatDate(month, 'month'),
        lines: [
          { label: tr('monthlyEarnings'), value: money(earnings) },
          { label: tr('cumulativeEarnings'), value: money(cumulative) },
          ...(investment > 0 ? [{ label: tr('investment'), value: money(investment) }] : []),
        ],
      };
    },
    mark: index => [drawDots([points[index]!], 'tone-0', 5)],
  });
}

/** At the start of the line, or at its end where the first months run through the words. */
function drawLevelName(points: readonly Point[], level: number, text: string): SVGElement {
  const y = level + (level < PLOT.top + 20 ? 12 : -11);
  const isCrossed = points.some(point => point.x < PLOT.left + NAME_WIDTH && Math.abs(point.y - y) < 14);
  return isCrossed
    ? drawText({ x: PLOT.right - 8, y }, text, 'end', 'chart-value')
    : drawText({ x: PLOT.left + 8, y }, text, 'start', 'chart-value');
}

/** The round values between which an axis holds both, and the step of its grid lines, one of which is zero. */
function spanAxis(lowest: number, largest: number): { step: number; lowest: number; largest: number } {
  const step = niceAxisMaximum(largest - lowest) / 4;
  return { step, lowest: Math.floor(lowest / step) * step, largest: Math.ceil(largest / step) * step };
}
