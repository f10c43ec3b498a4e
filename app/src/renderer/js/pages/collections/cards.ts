/*
 * Turns the list of collections into a strip of card buttons and reports which one is pressed. The
 * id, written as text into each button's value, ties the steps together: a press turns it back
 * into a number, and the choice is passed on as the same text.
 */
import type { CollectionProject } from '../../../../shared/collections.ts';
import { setChoice } from '../../controls/choice.ts';
import { createEmptyState } from '../../controls/emptyState.ts';
import { bindStrip, drawStrip } from '../../controls/strip.ts';
import { createElement, findElement } from '../../elements.ts';
import { drawNews } from '../drawNews.ts';
import { createPreview, money, number, percent, signOf, tr } from './texts.ts';

/** Calls back with the collection whose card is pressed, also when it is the chosen one. */
export function bindCards(onChoose: (id: number) => void): void {
  bindStrip(
    findElement('collections-strip'), findElement('collections-expand'), value => onChoose(Number(value)), nameToggle);
}

export function drawCards(collections: readonly CollectionProject[], chosenId: number | null): void {
  const strip = findElement('collections-strip');
  // Built only when drawNews calls for it; an empty list gives one empty state in place of cards.
  const cards = () => (collections.length > 0
    ? collections.map(createCard) : [createEmptyState(tr('noCollections'), tr('noCollectionsHelp'))]);
  drawStrip(strip, String(chosenId), () => drawNews(strip.id, collections, () => strip.replaceChildren(...cards())));
  nameToggle();
}

/**
 * A null id becomes the text 'null', which equals no card's value, as those are numbers.
 */
export function showChosen(id: number | null): void {
  setChoice(findElement('collections-strip'), String(id));
}

function createCard(collection: CollectionProject): HTMLElement {
  const { id, name, assetCount, agencies, coverThumbnailUrl, profit, roi } = collection;
  // Singular and plural are chosen apart: 1 asset at 3 agencies gives the key assetAndAgencies.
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

/**
 * Reads the state from aria-expanded, so it has to run after that attribute has changed.
 */
function nameToggle(): void {
  const toggle = findElement('collections-expand');
  toggle.title = toggle.ariaLabel = tr(toggle.ariaExpanded === 'true' ? 'hideCollections' : 'showAllCollections');
}
