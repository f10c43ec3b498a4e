/*
 * Draws the make-up of the portfolio as cards of bars, under a line that says how many files are
 * counted and at which agencies. Each call replaces all cards, so nothing is carried over from the
 * agency shown before.
 */
import type { DistributionCard, PortfolioDistributions } from '../../../../shared/portfolio.ts';
import { createBar } from '../../charts/lengths.ts';
import { createElement, findElement } from '../../elements.ts';
import { getAgencyName } from '../../texts/agencyNames.ts';
import { formatPercent } from '../../texts/formats.ts';
import { writeCount } from '../../texts/plurals.ts';
import { number, tr, writeLabel } from './texts.ts';

/**
 * Typed by the id of the card, so a new id does not compile until it has a heading here.
 */
const CARD_KEYS: Record<DistributionCard['id'], string> = {
  content: 'contentType',
  photoDimensions: 'photoDimensions',
  photoRatio: 'photoRatio',
  fileSize: 'fileSize',
  videoResolution: 'videoResolution',
  videoRatio: 'videoRatio',
  fps: 'videoFps',
  duration: 'videoDuration',
  releases: 'usageReleases',
  exclusive: 'exclusivity',
  keywords: 'keywordCoverage',
};

/**
 * In percent. A row of 0.4 percent gets a bar of 1, so that it stays visible, while its text still
 * says 0.4%.
 */
const SHORTEST_BAR = 1;

/** What the files consist of, at all agencies or at one. */
export function renderDistributions({ agency, assetCount, cards }: PortfolioDistributions): void {
  findElement('portfolio-filter-summary').textContent = agency === 'all'
    ? writeCount('portfolio.allAgenciesShown', assetCount)
    : writeCount('portfolio.agencyShown', assetCount, { agency: getAgencyName(agency) });
  findElement('portfolio-cards').replaceChildren(...cards.map(createCard));
}

/**
 * An unknown count of null leaves its text out, whereas 0 is written. A card without rows says
 * that there is no data instead of showing an empty list.
 */
function createCard({ id, known, unknown, rows, overlapping }: DistributionCard): HTMLElement {
  const bars = rows.map(({ label, count, percent }) => createBar({
    label: writeLabel(label),
    amount: `${number(count)} · ${formatPercent(percent, [0, 1])}`,
    share: Math.max(SHORTEST_BAR, percent),
  }));
  return createElement('article', {},
    createElement('h3', {}, tr(CARD_KEYS[id])),
    createElement('p', {},
      createElement('span', {}, `${tr('known')}: ${number(known)}`), ' ',
      ...(unknown === null ? [] : [createElement('span', {}, `${tr('unknownMetadata')}: ${number(unknown)}`)])),
    bars.length > 0
      ? createElement('ul', { className: 'bars bars--below' }, ...bars)
      : createElement('p', {}, tr('noData')),
    ...(overlapping ? [createElement('p', { className: 'composition-note' }, tr('overlappingCategories'))] : []));
}
