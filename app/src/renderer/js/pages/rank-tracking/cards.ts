import type { RankTrackerPreview } from '../../../../shared/rankTracking.ts';
import { setChoice } from '../../controls/choice.ts';
import { moveFocus } from '../../controls/rovingKeys.ts';
import { bindStrip, showChosenCard } from '../../controls/strip.ts';
import { createElement, findElement, setDisabled } from '../../elements.ts';
import { getAgencyName } from '../../texts/agencyNames.ts';
import { formatNumber } from '../../texts/formats.ts';
import { createPreview, dateTime, frequencyLabel, tr } from './texts.ts';

/** Calls back with the tracker whose card is pressed. */
export function bindCards(onChoose: (id: string) => void): void {
  const strip = findElement('rank-saved-grid');
  strip.addEventListener('click', ({ target }) => {
    const card = (target as Element).closest<HTMLButtonElement>('.strip-card');
    if (card && !card.classList.contains('active')) onChoose(card.value);
  });
  strip.addEventListener('keydown', event => moveFocus(event, strip.querySelectorAll('button'))?.click());
  bindStrip(findElement('rank-saved-toggle'), strip);
}

export function drawCards(trackers: readonly RankTrackerPreview[], chosenId: string | null): void {
  const strip = findElement('rank-saved-grid');
  const hadFocus = strip.contains(document.activeElement);
  findElement('rank-tracker-total').textContent = tr('trackerCount', { count: formatNumber(trackers.length) });
  setDisabled(findElement<HTMLButtonElement>('rank-saved-toggle'), trackers.length === 0);
  strip.hidden = trackers.length === 0;
  strip.replaceChildren(...trackers.map(createCard));
  showChosen(chosenId);
  showChosenCard(strip);
  if (hadFocus) strip.querySelector<HTMLElement>('.strip-card.active')?.focus({ preventScroll: true });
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
