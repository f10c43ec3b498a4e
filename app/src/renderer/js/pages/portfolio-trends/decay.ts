import type { DecayGroup, MediaGroup, UploadEarningsDecay } from '../../../../shared/portfolioTrends.ts';
import { type Chart, createChart } from '../../charts/chart.ts';
import { drawCrosshair, drawGrid, drawLevel, drawLine, drawText } from '../../charts/drawing.ts';
import type { Place, Plot } from '../../charts/layout.ts';
import type { Tip } from '../../charts/tooltip.ts';
import { explain } from '../../controls/tips.ts';
import { createElement, createSvgElement, createSwatch, findElement } from '../../elements.ts';
import { formatNumber, formatPercent } from '../../texts/formats.ts';
import { writeCount } from '../../texts/plurals.ts';
import { layOutCurves, listShown } from './decayCurves.ts';
import { formatMonths, tr } from './texts.ts';

const PLOT: Plot = { left: 48, right: 882, top: 16, bottom: 193 };
const LABELS_Y = 213;

let chart: Chart;
/** Groups whose curves the user has switched off. */
export const hiddenGroups = new Set<MediaGroup>();

export function bindDecay(getDecay: () => UploadEarningsDecay | undefined): void {
  chart = createChart(findElement('portfolio-health-decay'));
  findElement('portfolio-health-decay-groups').addEventListener('click', ({ target }) => {
    const button = (target as Element).closest<HTMLButtonElement>('button[value]');
    if (!button) return;
    const id = button.value as MediaGroup;
    if (!hiddenGroups.delete(id)) hiddenGroups.add(id);
    button.ariaPressed = String(!hiddenGroups.has(id));
    renderCurves(getDecay()!.groups);
  });
}

export function renderDecay({ halfLifeMonths, groups }: UploadEarningsDecay): void {
  findElement('portfolio-health-half-life').textContent = formatMonths(halfLifeMonths);
  findElement('portfolio-health-decay-groups').replaceChildren(...groups.map(createToggle));
  findElement('portfolio-health-quarter-lives').replaceChildren(...groups.map((group, series) => (
    createElement('div', { className: `tone-${series}` },
      createElement('dt', {}, createSwatch(), tr(group.label)), createElement('dd', {}, describeQuarterLife(group))))));
  renderCurves(groups);
}

export function describeHalfLife({ eligible, halfLifeMonths }: DecayGroup): string {
  return eligible ? `${tr('medianHalfLife')}: ${formatMonths(halfLifeMonths)}` : tr('insufficientData');
}

export function describeQuarterLife({ eligible, quarterLifeMonths }: DecayGroup): string {
  return eligible ? formatMonths(quarterLifeMonths) : tr('insufficientData');
}

function createToggle(group: DecayGroup, series: number): HTMLElement {
  const { id, eligible } = group;
  const button = createElement('button', {
    type: 'button', value: id, className: `tone-${series}`, disabled: !eligible,
    ariaPressed: String(eligible && !hiddenGroups.has(id)),
  }, createSwatch(), tr(group.label), createElement('small', {}, describeHalfLife(group)));
  explain(button, () => describeGroup(group));
  return button;
}

function describeGroup({ label, eligible, assetCount, cohortCount, saleCount }: DecayGroup): Tip {
  return {
    title: tr(label),
    lines: [
      { label: tr('uniqueAssets'), value: formatNumber(assetCount) },
      { label: tr('matureCohorts'), value: formatNumber(cohortCount) },
      { label: tr('attributableSales'), value: formatNumber(saleCount) },
      ...(eligible ? [] : [tr('decayEligibility')]),
    ],
  };
}

function renderCurves(groups: DecayGroup[]): void {
  const shown = listShown(groups, hiddenGroups);
  const isEmpty = shown.length === 0;
  findElement('portfolio-health-decay').classList.toggle('is-empty', isEmpty);
  findElement('portfolio-health-decay-empty').hidden = !isEmpty;
  if (isEmpty) return chart.draw([]);

  const { lines, grid, labels, levelY, lastMonth, xOf } = layOutCurves(groups, shown, PLOT);
  const width = (PLOT.right - PLOT.left) / (lastMonth + 1);
  const places = Array.from({ length: lastMonth + 1 }, (_, month): Place => ({
    x: xOf(month), hit: { x: xOf(month) - width / 2, y: PLOT.top, width, height: PLOT.bottom - PLOT.top },
  }));
  chart.draw([
    drawGrid(PLOT, grid.map(({ y, value }) => ({ y, text: formatPercent(value) })), 8),
    createSvgElement('g', { class: 'chart-labels' }, ...labels.map(({ x, month }) => (
      drawText({ x, y: LABELS_Y }, `${month}m`, 'middle')))),
    drawLevel(PLOT, levelY),
    ...lines.map(({ series, points }) => drawLine(PLOT, points, `tone-${series}`)),
  ], {
    places,
    describe: month => describeMonth(groups, shown, month),
    mark: month => [drawCrosshair(PLOT, xOf(month))],
  });
}

function describeMonth(groups: DecayGroup[], shown: DecayGroup[], month: number): Tip {
  return {
    title: `${formatNumber(month)} ${writeCount('portfolioHealth.monthsOnline', month)}`,
    lines: shown.flatMap(group => {
      const point = group.points.find(({ month: age }) => age === month);
      if (!point) return [];
      return [{ label: tr(group.label), colour: `tone-${groups.indexOf(group)}`, value: formatPercent(point.value) }];
    }),
  };
}
