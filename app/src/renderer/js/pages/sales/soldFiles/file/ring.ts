import { createSpelling } from '../../../../../../shared/saleTerms.ts';
import type { SoldFileTransaction } from '../../../../../../shared/soldFiles.ts';
import { drawRing } from '../../../../charts/drawing.ts';
import { explain } from '../../../../controls/tips.ts';
import { createElement, createSvgElement, createSwatch } from '../../../../elements.ts';
import { t } from '../../../../shell/translations.ts';
import { formatMoney, formatNumber, formatPercent } from '../../../../texts/formats.ts';
import { type SalesGroup, groupSales } from './groups.ts';
import { writeTerm } from './texts.ts';

type Metric = 'downloads' | 'earnings';

interface Slice {
  label: string;
  value: number;
  share: string;
  colour: string;
  /** All that is known of it. */
  text: string;
}

const CENTRE = { x: 80, y: 80 };
const RADIUS = 56;
const COLOURS = 7;

/** What each ring measures, as long as the window is open: downloads, unless the user has switched it. */
const pieMetrics = new Map<string, Metric>();

/** The kinds of sales as parts of a ring. The key names the ring, also for other files. */
export function createRing(
  key: string, title: string, transactions: readonly SoldFileTransaction[],
  getField: (sale: SoldFileTransaction) => string,
): HTMLElement {
  const spell = createSpelling();
  const groups = groupSales(transactions, sale => writeTerm(spell(getField(sale))));
  const button = createElement('button', { type: 'button', className: 'button button--small button--ghost' });
  const content = createElement('div', { className: 'asset-ring' });
  const getMetric = () => pieMetrics.get(key) ?? 'downloads';
  const draw = () => {
    button.textContent = `${t(getMetric() === 'downloads' ? 'salesDetail.downloads' : 'sales.earnings')} ↔`;
    content.replaceChildren(...drawSlices(measureSlices(groups, getMetric())));
  };
  button.addEventListener('click', () => {
    pieMetrics.set(key, getMetric() === 'downloads' ? 'earnings' : 'downloads');
    draw();
  });
  draw();
  return createElement('section', { className: 'asset-part' },
    createElement('header', {}, createElement('h3', {}, title), button), content);
}

/** The heaviest first; what earned nothing or less is no part of the earnings. */
function measureSlices(groups: readonly SalesGroup[], metric: Metric): Slice[] {
  const shown = groups.filter(group => group[metric] > 0).sort((one, other) => other[metric] - one[metric]);
  const whole = shown.reduce((sum, group) => sum + group[metric], 0);
  return shown.map((group, rank) => {
    const share = formatPercent((group[metric] / whole) * 100, [0, 1]);
    const downloads = `${formatNumber(group.downloads)} ${t('salesDetail.downloads')}`;
    const text = [group.label, share, formatMoney(group.earnings), downloads].join(' · ');
    return { label: group.label, value: group[metric], share, colour: `rank-${rank % COLOURS}`, text };
  });
}

/** The ring, its legend, and a line in which a part says what it is while it is looked at. */
function drawSlices(slices: readonly Slice[]): (HTMLElement | SVGElement)[] {
  const readout = createElement('p', {});
  const ring = drawRing([...slices], CENTRE, RADIUS);
  slices.forEach(({ text }, index) => {
    const slice = ring[index]!;
    slice.tabIndex = 0;
    slice.role = 'img';
    slice.ariaLabel = text;
    explain(slice, () => ({ lines: [text] }));
    for (const event of ['pointerenter', 'focus']) slice.addEventListener(event, () => { readout.textContent = text; });
    for (const event of ['pointerleave', 'blur']) slice.addEventListener(event, () => { readout.textContent = ''; });
  });
  const legend = createElement('ul', {}, ...slices.map(({ label, share, colour, text }) => {
    const line = createElement('li', {},
      createSwatch(colour),
      createElement('span', {}, label), createElement('b', {}, share));
    explain(line, () => ({ lines: [text] }));
    return line;
  }));
  const base = createSvgElement('circle', { class: 'asset-ring-base', cx: CENTRE.x, cy: CENTRE.y, r: RADIUS });
  return [createSvgElement('svg', { viewBox: '8 8 144 144' }, base, ...ring), legend, readout];
}
