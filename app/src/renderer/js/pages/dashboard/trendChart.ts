import { createElement, createSvgElement } from '../../elements.ts';
import type { Point } from '../../shell/chartSmoothing.ts';
import { getElement } from '../../shell/components.ts';
import { currency, getLocale } from './formatting.ts';
import { dashboardState } from './state.ts';
import { AXIS_LABELS_Y, PLOT, type TrendColumn, type TrendScene, placeTooltip, traceArea, traceLine } from './trendLayout.ts';
import { tickIndices, trendAxisLabel, trendTooltipLabel } from './trendModel.ts';

const DAYS_AND_WEEKS_LABELS = 6;
const MONTHS_LABELS = 12;

/** Where the keys lead from the column at an index. */
const STEPS: Record<string, (index: number, last: number) => number> = {
  ArrowLeft: index => Math.max(index - 1, 0),
  ArrowRight: (index, last) => Math.min(index + 1, last),
  Home: () => 0,
  End: (_index, last) => last,
};

let scene: TrendScene | null = null;
let shownColumn: number | null = null;

/** One listener for all columns: the drawing changes, its frame stays. */
export function bindTrendChart(): void {
  const chart = findChart();
  chart.addEventListener('pointermove', event => {
    const column = (event.target as Element).getAttribute('data-column');
    if (column === null) hideTrendTooltip();
    else showColumn(Number(column), { x: event.clientX, y: event.clientY });
  });
  chart.addEventListener('pointerleave', hideTrendTooltip);
  chart.addEventListener('focus', () => {
    if (scene && chart.matches(':focus-visible')) showColumn(scene.columns.length - 1);
  });
  chart.addEventListener('blur', hideTrendTooltip);
  chart.addEventListener('keydown', event => {
    if (event.key === 'Escape') hideTrendTooltip();
    const step = STEPS[event.key];
    if (!scene || !step) return;
    event.preventDefault();
    const last = scene.columns.length - 1;
    showColumn(shownColumn === null ? last : step(shownColumn, last));
  });
}

export function drawTrend(newScene: TrendScene): void {
  scene = newScene;
  hideTrendTooltip();
  findChart().replaceChildren(drawTrendGrid(scene), drawTrendSeries(scene), drawTrendXAxis(scene), ...drawTrendHover(scene));
}

export function hideTrendTooltip(): void {
  shownColumn = null;
  getElement('dashboard-trend-tooltip')!.hidden = true;
  findChart().querySelector('.dashboard-trend-hover')?.replaceChildren();
}

function drawTrendGrid({ grid }: TrendScene): SVGElement {
  return createSvgElement('g', { class: 'dashboard-trend-grid' }, ...grid.flatMap(({ value, y }) => [
    createSvgElement('line', { class: 'chart-grid', x1: PLOT.left, x2: PLOT.right, y1: y, y2: y }),
    createLabel({ x: PLOT.left - 10, y }, 'end', currency(value)),
  ]));
}

function drawTrendSeries({ series, barWidth }: TrendScene): SVGElement {
  return createSvgElement('g', {}, createPlotClip(), ...series.map(part => {
    const group = createSvgElement('g', { 'data-agency': part.agency.id });
    if (dashboardState.trendChartType === 'bars') {
      group.append(...part.spans.map(({ x, top, bottom }) => createSvgElement('rect', {
        class: 'dashboard-trend-bar', x: x - barWidth / 2, y: top, width: barWidth, height: bottom - top,
      })));
      return group;
    }
    group.append(createSvgElement('path', { class: 'dashboard-trend-line', d: traceLine(part) }));
    if (dashboardState.trendChartType === 'area') {
      group.prepend(createSvgElement('path', { class: 'dashboard-trend-area', d: traceArea(part) }));
    } else {
      group.append(...part.spans.map(({ x, top }) => createDot({ x, y: top }, 3)));
    }
    return group;
  }));
}

function drawTrendXAxis({ columns }: TrendScene): SVGElement {
  const { trendRange } = dashboardState;
  const labelled = tickIndices(columns.length, trendRange === 'twelveMonths' ? MONTHS_LABELS : DAYS_AND_WEEKS_LABELS);
  return createSvgElement('g', {}, ...labelled.map(index => {
    const { x, bucket } = columns[index]!;
    return createLabel({ x, y: AXIS_LABELS_Y }, 'middle', trendAxisLabel(bucket, trendRange, getLocale()));
  }));
}

/** A curved line swings a little below a day without sales; nothing was lost there. */
function createPlotClip(): SVGElement {
  const [x, y, width, height] = [PLOT.left - 2, 0, PLOT.right - PLOT.left + 4, PLOT.bottom + 1];
  return createSvgElement('clipPath', { id: 'dashboard-trend-plot' }, createSvgElement('rect', { x, y, width, height }));
}

/** The marks of the column that is looked at, and above all the areas that notice the pointer. */
function drawTrendHover({ columns }: TrendScene): SVGElement[] {
  return [
    createSvgElement('g', { class: 'dashboard-trend-hover' }),
    createSvgElement('g', { class: 'dashboard-trend-hit-areas' }, ...columns.map(({ hitArea }, index) => createSvgElement('rect', {
      'data-column': index, x: hitArea.x, y: PLOT.top, width: hitArea.width, height: PLOT.bottom - PLOT.top,
    }))),
  ];
}

function showColumn(index: number, pointer?: Point): void {
  if (!scene) return;
  const column = scene.columns[index]!;
  const line = createSvgElement('line', { x1: column.x, x2: column.x, y1: PLOT.top, y2: PLOT.bottom });
  findChart().querySelector('.dashboard-trend-hover')!.replaceChildren(line, ...scene.series.map(({ agency, spans }) => {
    const dot = createDot({ x: column.x, y: spans[index]!.top }, 4);
    dot.setAttribute('data-agency', agency.id);
    return dot;
  }));
  shownColumn = index;
  showTrendTooltip(column, pointer ?? line.getBoundingClientRect(), pointer === undefined);
}

function showTrendTooltip({ bucket }: TrendColumn, point: Point, isColumn: boolean): void {
  const tooltip = getElement('dashboard-trend-tooltip')!;
  tooltip.replaceChildren(
    createElement('strong', {}, trendTooltipLabel(bucket, dashboardState.trendRange, getLocale())),
    createElement('dl', {},
      ...scene!.series.flatMap(({ agency }) => {
        const name = createElement('dt', {}, agency.name);
        name.dataset.agency = agency.id;
        return [name, createElement('dd', {}, currency(bucket.values.get(agency.id) ?? 0))];
      }),
      createElement('dt', { className: 'dashboard-trend-total' }, window.t('dashboard.trend.total')),
      createElement('dd', { className: 'dashboard-trend-total' }, currency(bucket.total))),
  );
  tooltip.hidden = false;
  const frame = getElement('dashboard-trend-chart-shell')!.getBoundingClientRect();
  const place = placeTooltip({ x: point.x - frame.x, y: point.y - frame.y }, frame, tooltip.getBoundingClientRect(), isColumn);
  tooltip.style.left = `${place.x}px`;
  tooltip.style.top = `${place.y}px`;
}

/** Texts and dots hang on points of the stretched drawing without being stretched themselves. */
function createLabel({ x, y }: Point, anchor: 'middle' | 'end', text: string): SVGElement {
  return createSvgElement('g', { transform: `translate(${x} ${y})` },
    createSvgElement('text', { class: 'unstretched', 'text-anchor': anchor }, text));
}

function createDot({ x, y }: Point, radius: number): SVGElement {
  return createSvgElement('g', { transform: `translate(${x} ${y})` },
    createSvgElement('circle', { class: 'unstretched dashboard-trend-dot', r: radius }));
}

function findChart(): SVGSVGElement {
  return document.querySelector<SVGSVGElement>('#dashboard-trend-chart')!;
}
