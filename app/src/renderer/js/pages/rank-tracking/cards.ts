import type { RankTrackerPreview } from '../../../../shared/rankTracking.ts';
import { getChoice, setChoice } from '../../controls/choice.ts';
import { bindStrip, drawStrip } from '../../controls/strip.ts';
import { createElement, findElement, setDisabled } from '../../elements.ts';
import { getAgencyName } from '../../texts/agencyNames.ts';
import { writeCount } from '../../texts/plurals.ts';
import { createPreview, dateTime, frequencyLabel, tr } from './texts.ts';

/** Calls back with the tracker whose card is pressed. */
export function bindCards(onChoose: (id: string) => void): void {
  const strip = findElement('rank-saved-grid');
  bindStrip(strip, findElement('rank-saved-toggle'), id => { if (id !== getChoice(strip)) onChoose(id); });
}

export function drawCards(trackers: readonly RankTrackerPreview[], chosenId: string | null): void {
  const strip = findElement('rank-saved-grid');
  findElement('rank-tracker-total').textContent = writeCount('rankTracking.trackerCount', trackers.length);
  setDisabled(findElement<HTMLButtonElement>('rank-saved-toggle'), trackers.length === 0);
  strip.hidden = trackers.length === 0;
  drawStrip(strip, String(chosenId), () => strip.replaceChildren(...trackers.map(createCard)));
}

export function showChosen(id: string | null): void {
  setChoice(findElement('rank-saved-grid'), String(id));
}

function createCard(tracker: RankTrackerPreview): HTMLElement {
  const { id, searchPhrase, scheduleFrequency, lastRunAt, previewThumbnailUrl, name } = tracker;
  const agencies = tracker.agencies.map(getAgencyName).join(' · ');
  return createElement('button', { type: 'button', className: 'strip-card', value: id },
    createPreview(previewThumbnailUrl, name, previewThumbnailUrl ? 'KW' : tr('noThumbnail')),
    createElement('span', {},
      createElement('span', { className: 'rank-saved' },
        createElement('strong', { title: searchPhrase }, searchPhrase),
        createElement('small', {}, frequencyLabel(scheduleFrequency))),
      createElement('small', { title: agencies }, agencies),
      createElement('small', { className: 'rank-updated' },
        lastRunAt ? `${tr('lastUpdated')} ${dateTime(lastRunAt)}` : tr('notRun'))));
}
