/*
 * Draws the sales by kind of file as a ring with a legend, or a notice when there are no items.
 * Parts, slices and legend entries come from the same list in the same order, so one index joins a
 * slice with its entry, colour and tip.
 */
import type { SalesBreakdownItem } from '../../../../shared/salesStats.ts';
import { drawRing } from '../../charts/drawing.ts';
import { showLines } from '../../controls/lines.ts';
import { explain } from '../../controls/tips.ts';
import { createElement, createSvgElement, createSwatch, findElement } from '../../elements.ts';
import { describeItem, type Measure, metricText, metricValue } from './measures.ts';
import { createMissing, tr } from './texts.ts';

const COLOURS = 6;
const CENTRE = { x: 60, y: 60 };
const RADIUS = 46;
const GAP = 0.6;

/** What kinds of files sell, as parts of a ring with their legend. */
export function renderMedia({ items, measure }: { items: readonly SalesBreakdownItem[]; measure: Measure }): void {
  const area = findElement('sales-stats-media');
  if (items.length === 0) {
    const notice = createElement('p', { className: 'not-available' }, ...createMissing(tr('missingDownloads')));
    area.replaceChildren(notice);
    return;
  }
  // Colours repeat after six: the item at index 6 gets tone-0 again.
  const parts = items.map((item, index) => ({ value: metricValue(item, measure), colour: `tone-${index % COLOURS}` }));
  const slices = drawRing(parts, CENTRE, RADIUS, GAP);
  const entries = items.map(({ label }, index) => createElement('div', { className: parts[index]!.colour },
    createElement('dt', {}, createSwatch(), getKindName(label)),
    createElement('dd', {}, metricText(parts[index]!.value, measure))));
  items.forEach((item, index) => {
    const describe = () => describeItem(getKindName(item.label), item);
    explain(slices[index]!, describe);
    explain(entries[index]!, describe);
  });
  // Ring and legend are kept between drawings and get new contents; after a notice neither is
  // there, so both are made anew.
  const legend = area.querySelector('dl') ?? createElement('dl', { className: 'pairs' });
  const ring = area.querySelector('svg') ?? createSvgElement('svg', { 'viewBox': '0 0 120 120', 'aria-hidden': 'true' });
  ring.replaceChildren(...slices);
  showLines(legend, entries);
  // A legend that was found is already in place; new elements go in together and push out a
  // notice.
  if (!legend.isConnected) area.replaceChildren(ring, legend);
}

function getKindName(kind: string): string {
  return tr(kind.replace('-', ''));
}
