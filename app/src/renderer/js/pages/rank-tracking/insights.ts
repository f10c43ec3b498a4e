/*
 * Sums up a tracker in a few facts: an item's best rank and its direction, or the number of own
 * items found for a keyword. The runs and their observations come from the history helpers, and
 * each comparison sets the latest run against the one before. `movement` and `lookOf` hold the
 * shared sign rule, in which a positive change is good; the results list uses `movement` too.
 */
import type { RankTrackerDetails } from '../../../../shared/rankTracking.ts';
import { createTextFact } from '../../controls/facts.ts';
import { findElement } from '../../elements.ts';
import { formatNumber } from '../../texts/formats.ts';
import { keyFor } from '../../texts/plurals.ts';
import { type Change, findBest, findDirection, latestRuns, listComparable, listFound } from './history.ts';
import { tr } from './texts.ts';

/** What the latest run says, and whether that is better than before. */
export function renderInsights(details: RankTrackerDetails): void {
  const { latest } = latestRuns(details);
  // Stays undefined without a run, which shows as a dash.
  const coverage = latest && `${formatNumber(latest.pagesSucceeded)} / ${formatNumber(latest.pagesRequested)}`;
  findElement('rank-insights').replaceChildren(
    ...(details.tracker.type === 'asset' ? describeAsset(details) : describeKeyword(details)),
    createTextFact(tr('scanCoverage'), coverage ?? '—'));
}

/** Up and down as the user sees it: a smaller rank is up. */
export function movement(change: Change): { text: string; look: string } {
  // Null means that there is nothing to compare with, which differs from 0, an unchanged place. A
  // change of 5 gives "↑ 5" and one of -2 gives "↓ 2".
  if (change === null) return { text: tr('newResult'), look: '' };
  const sign = change > 0 ? '↑' : change < 0 ? '↓' : '–';
  return { text: `${sign} ${formatNumber(Math.abs(change))}`, look: lookOf(change) };
}

function describeAsset(details: RankTrackerDetails): HTMLElement[] {
  const { latest, earlier: [previous] } = latestRuns(details);
  const current = latest ? findBest(listFound(details, latest)) : null;
  const before = latest && previous ? findBest(listComparable(details, previous, latest)) : null;
  // Earlier minus current, because a smaller rank is better: from 8 to 3 is 5 places up. If either
  // run lacks a rank, there is no change to show.
  const places = current !== null && before !== null ? before - current : null;
  const change = places === null ? null : movement(places);
  const direction = findDirection(details);
  const word = direction === null ? 'notAvailable' : direction > 0 ? 'improving' : direction < 0 ? 'declining' : 'steady';
  return [
    createTextFact(tr('currentBestRank'), latest && current === null ? tr('notFound') : formatNumber(current),
      change ? `${change.text} ${tr(keyFor('positions', Math.abs(places!)))}` : '', change?.look),
    createTextFact(tr('bestRecorded'), formatNumber(findBest(listFound(details)))),
    createTextFact(tr('direction'), tr(word), '', lookOf(direction ?? 0)),
  ];
}

function describeKeyword(details: RankTrackerDetails): HTMLElement[] {
  const { latest, earlier: [previous] } = latestRuns(details);
  // Without a run nobody knows whether there are any.
  const found = latest && listFound(details, latest);
  // Here more is better, so the order is current minus earlier: 12 found now against 10 comparable
  // ones gives "+2". A zero gets the plus sign too.
  const change = found && previous ? found.length - listComparable(details, previous, latest).length : null;
  const note = change === null ? '' : `${change >= 0 ? '+' : ''}${formatNumber(change)} ${tr('sincePrevious')}`;
  return [
    createTextFact(tr('ownedAssetsVisible'), formatNumber(found?.length), note, lookOf(change ?? 0)),
    createTextFact(tr('pageOne'), formatNumber(found?.filter(({ page }) => page === 1).length)),
    createTextFact(tr('bestPosition'), formatNumber(findBest(found ?? []))),
  ];
}

function lookOf(change: number): string {
  return change > 0 ? 'is-up' : change < 0 ? 'is-down' : '';
}
