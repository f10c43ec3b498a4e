import type { ConcentrationMetric, Criterion, TrendsPeriod, Score } from '../../../../shared/portfolioTrends.ts';
import { createBar } from '../../charts/lengths.ts';
import { createElement, findElement } from '../../elements.ts';
import { formatNumber, formatPercent, NO_VALUE } from '../../texts/formats.ts';
import { writeCount } from '../../texts/plurals.ts';
import { writeWithHelp } from './help.ts';
import { createScore } from './scores.ts';
import { tr } from './texts.ts';

type Pair = [label: string, value: string];

/** The four reasons of the score. */
export function renderCards({ asset, agency, cohort, renewal }: TrendsPeriod): void {
  findElement('portfolio-health-cards').replaceChildren(
    createCard('asset', 'assetConcentration', asset.score,
      createFigure(formatNumber(asset.count), writeCount('portfolioHealth.earningAssets', asset.count)),
      createElement('div', { className: 'pairs-beside' },
        createPairs(['topAssetShare', 'top5Share', 'top10Share'].map((key, index) => (
          [tr(key), formatPercent(asset.top[index])]))),
        createPairs(countLargest(asset, 'assetsForShare', [50, 75, 80, 90, 95])))),
    createCard('agency', 'agencyConcentration', agency.score,
      createFigure(formatNumber(agency.count), writeCount('portfolioHealth.activeAgencies', agency.count)),
      createElement('ol', { className: 'bars' }, ...agency.agencies.map(({ agencyId, agencyName, share }) => (
        createBar({ label: agencyName, amount: formatPercent(share), share, colour: `agency-${agencyId}` })))),
      createPairs([[tr('topAgencyShare'), formatPercent(agency.topAgencyShare)]])),
    createCard('cohort', 'cohortConcentration', cohort.score,
      createFigure(formatPercent(cohort.topCohortShare), `${tr('topCohortShare')} · ${cohort.topCohort ?? NO_VALUE}`),
      createPairs(countLargest(cohort, 'cohortsForShare', [50, 75, 90]))),
    createCard('renewal', 'renewalTitle', renewal.score,
      createElement('div', { className: 'tiles' },
        createTile(renewal.evergreenScore, tr('evergreenStrength')),
        createTile(renewal.recentTractionScore, tr('recentTraction'))),
      createPairs([
        [tr('olderEarningsShare'), formatPercent(renewal.evergreenEarningsShare)],
        [tr('recentAssetsEarning'), `${formatNumber(renewal.recentAssetsEarning)} / ${formatNumber(renewal.recentAssets)}`
          + ` · ${formatPercent(renewal.recentAssetsEarningPercent)}`],
      ])),
  );
}

/** How many of the largest it takes for each share of the earnings. */
function countLargest(
  { thresholds }: ConcentrationMetric, key: string, shares: (keyof ConcentrationMetric['thresholds'])[],
): Pair[] {
  return shares.map(share => [tr(key, { share: String(share) }), formatNumber(thresholds[share] ?? 0)]);
}

function createCard(criterion: Criterion, titleKey: string, score: Score, ...content: HTMLElement[]): HTMLElement {
  const title = writeWithHelp(
    () => tr(titleKey), `${criterion}CardHelp`, criterion === 'renewal' ? 'renewal' : 'diversification');
  const subtitle = criterion === 'renewal' ? 'renewalSubtitle' : `${titleKey}Subtitle`;
  return createElement('article', { className: 'card panel' },
    createElement('header', { className: 'panel-bar panel-bar--plain' },
      createElement('div', { className: 'panel-title' },
        createElement('h2', {}, ...title), createElement('p', {}, tr(subtitle))),
      createScore(score)),
    ...content);
}

function createFigure(figure: string, label: string): HTMLElement {
  return createElement('p', { className: 'main-figure' }, createElement('strong', {}, figure), label);
}

function createTile(score: number, label: string): HTMLElement {
  return createElement('div', {}, createElement('strong', {}, formatPercent(score)), createElement('span', {}, label));
}

function createPairs(pairs: Pair[]): HTMLElement {
  return createElement('dl', { className: 'pairs' }, ...pairs.map(([label, value]) => (
    createElement('div', {}, createElement('dt', {}, label), createElement('dd', {}, value)))));
}
