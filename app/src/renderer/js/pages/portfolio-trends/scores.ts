import type { Score } from '../../../../shared/portfolioHealth.ts';
import { createElement } from '../../elements.ts';
import { formatPercent } from '../../formats.ts';

/** From red over yellow to green. */
export function scoreColour(score: Score): string {
  return `hsl(${Math.min(Math.max(score ?? 0, 0), 100) * 1.2} 68% 43%)`;
}

/** Everything inside the element is tinted by the score. */
export function tint<Tinted extends HTMLElement | SVGElement>(element: Tinted, score: Score): Tinted {
  element.style.setProperty('--score-color', scoreColour(score));
  return element;
}

export function createScore(score: Score): HTMLElement {
  return tint(createElement('span', { className: 'score' }, formatPercent(score)), score);
}
