import type { TrendsPeriod, Score } from '../../../../shared/portfolioTrends.ts';
import { createElement } from '../../elements.ts';
import { formatPercent } from '../../texts/formats.ts';

/** A half-year that earned nothing has not failed: there was nothing to rate. */
export function leaveUnrated(period: TrendsPeriod): TrendsPeriod {
  if (period.totalEarnings > 0) return period;
  const { asset, agency, cohort, renewal } = period;
  const score = null;
  return {
    ...period,
    score,
    scores: { asset: score, agency: score, cohort: score, renewal: score },
    asset: { ...asset, score },
    agency: { ...agency, score },
    cohort: { ...cohort, score },
    renewal: { ...renewal, score },
  };
}

/** Everything inside the element is tinted by the score. */
export function tint<Tinted extends HTMLElement | SVGElement>(element: Tinted, score: Score): Tinted {
  element.style.setProperty('--score-color', scoreColour(score));
  return element;
}

export function createScore(score: Score): HTMLElement {
  return tint(createElement('span', { className: 'score' }, formatPercent(score)), score);
}

/** From red over yellow to green. */
function scoreColour(score: Score): string {
  return score === null ? 'var(--text-muted)' : `hsl(${Math.min(Math.max(score, 0), 100) * 1.2} 68% 43%)`;
}
