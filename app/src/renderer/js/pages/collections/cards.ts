import type { CollectionProject } from '../../../../shared/collections.ts';
import { setChoice } from '../../controls/choice.ts';
import { createEmptyState } from '../../controls/emptyState.ts';
import { moveFocus } from '../../controls/rovingKeys.ts';
import { bindStrip, showChosenCard } from '../../controls/strip.ts';
import { createElement, findElement } from '../../elements.ts';
import { drawNews } from '../drawNews.ts';
import { createPreview, money, number, percent, signOf, tr } from './texts.ts';

/** Calls back with the collection whose card is pressed, also when it is the chosen one. */
export function bindCards(onChoose: (id: number) => void): void {
  const strip = findElement('collections-strip');
  strip.addEventListener('click', ({ target }) => {
    const card = (target as Element).closest<HTMLButtonElement>('.strip-card');
    if (!card) return;
    // Cards that are in view stay where they are: the second press of a double click must not choose another.
    card.scrollIntoView({ block: 'nearest', inline: 'nearest' });
    onChoose(Number(card.value));
  });
  strip.addEventListener('keydown', event => moveFocus(event, strip.querySelectorAll('button'))?.click());
  bindStrip(findElement('collections-expand'), strip, nameToggle);
}

export function drawCards(collections: readonly CollectionProject[], chosenId: number | null): void {
  const strip = findElement('collections-strip');
  const hadFocus = strip.contains(document.activeElement);
  drawNews(strip.id, collections, () => strip.replaceChildren(...(collections.length > 0
    ? collections.map(createCard)
    : [createEmptyState(tr('noCollections'), tr('noCollectionsHelp'))])));
  showChosen(chosenId);
  showChosenCard(strip);
  nameToggle();
  if (hadFocus) strip.querySelector<HTMLElement>('.strip-card.active')?.focus({ preventScroll: true });
}

export function showChosen(id: number | null): void {
  setChoice(findElement('collections-strip'), String(id));
}

function createCard(collection: CollectionProject): HTMLElement {
  const { id, name, assetCount, agencies, coverThumbnailUrl, profit, roi } = collection;
  const countsKey = `${assetCount === 1 ? 'asset' : 'assets'}And${agencies.length === 1 ? 'Agency' : 'Agencies'}`;
  const counts = tr(countsKey, { assets: number(assetCount), agencies: number(agencies.length) });
  // Without costs all earnings are profit.
  const result = roi === null ? tr('earningsLower') : `${percent(roi)} ROI`;
  return createElement('button', { type: 'button', className: 'strip-card', value: String(id) },
    createPreview(coverThumbnailUrl, name),
    createElement('span', {},
      createElement('strong', { title: name }, name),
      createElement('small', {}, counts),
      createElement('span', { className: 'collection-result' },
        createElement('b', { className: signOf(profit) }, money(profit)),
        createElement('small', { title: result }, result))));
}

function nameToggle(): void {
  const toggle = findElement('collections-expand');
  toggle.title = toggle.ariaLabel = tr(toggle.ariaExpanded === 'true' ? 'hideCollections' : 'showAllCollections');
}
