/*
 * Fills the head of the page from one period: a ring for the overall score, a badge for the
 * momentum and a list of criteria. A score may be null, which is drawn as zero length but still
 * reaches formatPercent and tint as null. The explanation of the badge is built separately, from
 * the same period.
 */
import type { Criterion, TrendsPeriod } from '../../../../shared/portfolioTrends.ts';
import { createMeter } from '../../charts/lengths.ts';
import type { Tip } from '../../charts/tooltip.ts';
import { createElement, findElement } from '../../elements.ts';
import { formatChange, formatPercent } from '../../texts/formats.ts';
import { writeWithHelp } from './help.ts';
import { tint } from './scores.ts';
import { CRITERIA, getMetricLabel, tr } from './texts.ts';

/** How healthy the portfolio is: the overall score, the trend behind it and the four criteria. */
export function renderOverview({ score, scores, momentum }: TrendsPeriod): void {
  const ring = tint(findElement('portfolio-health-ring'), score);
  // Both null and 0 count as empty here, since neither leaves an arc to draw.
  ring.classList.toggle('is-empty', !score);
  // The dash is the score and the gap is 100: a score of 73 gives "73 100". This fits a circle
  // whose length counts as 100.
  ring.querySelector('circle + circle')!.setAttribute('stroke-dasharray', `${score ?? 0} 100`);
  findElement('portfolio-health-score').textContent = formatPercent(score);
  // The badge takes its colour from the momentum score, so it can differ from the ring.
  const badge = tint(findElement('portfolio-health-momentum'), momentum.score);
  badge.textContent = `${tr('earningsMomentum')} ${formatPercent(momentum.score)}`;
  findElement('portfolio-health-criteria').replaceChildren(
    ...CRITERIA.map(criterion => createCriterion(criterion, scores[criterion])));
}

/** What lies behind the trend. */
export function describeMomentum({ momentum, outlook }: TrendsPeriod): Tip {
  return {
    title: tr('forwardOutlook'),
    lines: [
      tr('overallFormulaHelp'),
      { label: tr('yearOverYear'), value: formatChange(momentum.yearOverYearChange) },
      { label: tr('previousHalf'), value: formatChange(momentum.previousHalfChange) },
      { label: tr('adjustedMomentum'), value: formatPercent(outlook.dampedMomentumScore) },
      { label: tr('decayExposure'), value: formatPercent(outlook.vulnerableEarningsShare) },
    ],
  };
}

function createCriterion(criterion: Criterion, score: number | null): HTMLElement {
  // Only renewal opens a help topic of its own; the other three criteria share the one on
  // diversification.
  const title = writeWithHelp(
    () => getMetricLabel(criterion), `${criterion}ScoreHelp`, criterion === 'renewal' ? 'renewal' : 'diversification');
  return tint(createElement('li', {},
    createElement('span', {}, ...title),
    createElement('b', {}, formatPercent(score)),
    createMeter(score ?? 0, { isThin: true })), score);
}
