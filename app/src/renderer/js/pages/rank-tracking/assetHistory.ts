import type { RankTrackerDetails } from '../../../../shared/rankTracking.ts';
import { createTextFact } from '../../controls/facts.ts';
import { findElement } from '../../elements.ts';
import { getAgencyName } from '../../texts/agencyNames.ts';
import { formatNumber } from '../../texts/formats.ts';
import { drawAgencyLegend, drawPositions } from './charts.ts';
import { findBest, type FoundObservation, listCountedRuns, listFound } from './history.ts';
import { createPreview, tr } from './texts.ts';

/** Shows how one of the found items has stood over all runs, at every agency that has it. */
export function openAssetHistory(details: RankTrackerDetails, item: FoundObservation): void {
  const runs = listCountedRuns(details);
  const found = listFound(details).filter(createTest(item));
  const agencies = [...new Set(found.map(({ agencyId }) => agencyId))];
  const series = agencies.map(agencyId => ({ agencyId, observations: found.filter(each => each.agencyId === agencyId) }));
  // Of a long history, also findings of older runs are held, which don't count.
  const seenIn = runs.filter(({ id }) => found.some(({ runId }) => runId === id));
  const latest = runs.at(-1);
  const current = latest ? findBest(found.filter(({ runId }) => runId === latest.id)) : null;
  const title = item.title || item.originalFilename || item.assetId || tr('assetShort');
  const file = [item.originalFilename, agencies.map(getAgencyName).join(' · ')].filter(Boolean).join(' · ');

  findElement('rank-asset-picture').replaceChildren(createPreview(item.thumbnailUrl, title));
  findElement('rank-asset-title').textContent = title;
  findElement('rank-asset-file').textContent = file;
  findElement('rank-asset-summary').replaceChildren(
    createTextFact(tr('currentBestRank'), current === null ? tr('notFound') : formatNumber(current)),
    createTextFact(tr('bestRecorded'), formatNumber(findBest(found))),
    createTextFact(tr('seenInSearches'), `${formatNumber(seenIn.length)} / ${formatNumber(runs.length)}`));
  drawAgencyLegend('rank-asset-legend', agencies);
  findElement('rank-asset-chart').ariaLabel = tr('assetChartTitle');
  // Only in an open dialog do its texts have a size, by which labels are kept apart.
  findElement<HTMLDialogElement>('rank-asset-history-modal').showModal();
  drawPositions('rank-asset-chart', runs, series);
}

/** The file's name is the same at all agencies; without one, only the agency's own number tells. */
function createTest({ agencyId, assetId, originalFilename }: FoundObservation): (each: FoundObservation) => boolean {
  const nameOf = (name: string | null) => (name ?? '').trim().toLocaleLowerCase('en-US');
  const wanted = nameOf(originalFilename);
  if (wanted) return each => nameOf(each.originalFilename) === wanted;
  return each => each.agencyId === agencyId && each.assetId === assetId;
}
