import type { SalesBreakdownItem } from '../../../../shared/salesStats.ts';
import { createBar } from '../../charts/lengths.ts';
import { showLines } from '../../controls/lines.ts';
import { createElement, findElement } from '../../elements.ts';
import { drawNews } from '../drawNews.ts';
import { bestRpdIndex, describeItem, LEAST_SCALE, type Measure, metricText, metricValue } from './measures.ts';
import { createMissing, tr, writeLabel } from './texts.ts';

interface BarsOptions {
  /** Says what would have to be known for a list that is empty. */
  missing: string;
  /** By default the longest bar of the list fills its line. */
  scale?: number;
  /** By default the best one of the list. */
  best?: SalesBreakdownItem | null;
  /** What a label stands for that is a code. */
  getName?(label: string): string;
}

/** A card's list, in the order of the items. */
export function renderBars(
  id: string, items: readonly SalesBreakdownItem[], measure: Measure,
  { missing, scale = getScale(items, measure), best = items[bestRpdIndex(items)] ?? null, getName }: BarsOptions,
): void {
  const list = findElement(id);
  drawNews(id, { items, measure, missing, scale, best }, () => {
    if (items.length > 0) showLines(list, items.map(createLine));
    else list.replaceChildren(createElement('li', { className: 'not-available' }, ...createMissing(missing)));
  });

  function createLine(item: SalesBreakdownItem): HTMLElement {
    const value = metricValue(item, measure);
    const label = writeLabel(item.label);
    const name = getName?.(item.label);
    const isBest = item === best;
    return createBar({
      label,
      name,
      mark: isBest ? 'RPD' : undefined,
      amount: metricText(value, measure),
      share: (value / scale) * 100,
      colour: isBest ? 'bars-best' : '',
      describe() {
        const { title, lines = [] } = describeItem(name ?? label, item);
        return { title, lines: [...lines, ...(isBest ? [tr('highestRpd')] : [])] };
      },
    });
  }
}

export function getScale(items: readonly SalesBreakdownItem[], measure: Measure): number {
  return Math.max(LEAST_SCALE, ...items.map(item => metricValue(item, measure)));
}
