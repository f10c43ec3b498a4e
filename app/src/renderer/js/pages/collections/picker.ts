/*
 * Lets the user search the portfolio page by page and choose files from it. A filter form or the
 * pager stores a query and refreshes the part, which reads that query, fetches the page and draws
 * it as cards. Each card carries only its index in the list of visible files, so that list and the
 * cards must always change together. The choice is kept apart from the page, which lets it outlast
 * paging and filtering until the picker is opened anew.
 */
import type { AgencyId } from '../../../../shared/agencies.ts';
import type { CollectionAsset, CollectionAssetPage, CollectionAssetQuery } from '../../../../shared/collections.ts';
import { createEmptyState } from '../../controls/emptyState.ts';
import { bindFilters, getCustomRange } from '../../controls/filters.ts';
import { bindPager, showPager } from '../../controls/pager.ts';
import { createElement, createSwatch, findElement } from '../../elements.ts';
import { getAgencyName, NAMED_AGENCIES } from '../../texts/agencyNames.ts';
import { formatDate } from '../../texts/formats.ts';
import { definePart } from '../definePage.ts';
import {
  count, createAgencyMarks, createLoadingText, createPreview, createWaiting, money, number, tr,
} from './texts.ts';

const PAGE_SIZE = 40;

/** The chosen files in the order of the choice, whatever page or filter they came from. */
const selectedAssets = new Map<string, CollectionAsset>();
/**
 * The query sent last, with its page number, or null before the picker is first opened. The pager
 * builds on it.
 */
let asked: CollectionAssetQuery | null = null;
/**
 * The files of the drawn page. The value of a card is an index into this list.
 */
let visibleAssets: CollectionAsset[] = [];
/** On the shown page. */
let lastClickedIndex: number | null = null;

const picker = definePart<CollectionAssetPage, CollectionAssetQuery>({
  name: 'collections',
  area: 'collection-picker',
  readQuery: () => asked,
  async load(query) {
    const page = await window.api.searchCollectionAssets(query);
    // The index belongs to the page being replaced, and a range drawn from it would take in the
    // wrong files. It is cleared after the answer, because the old cards can still be clicked
    // while the read runs.
    lastClickedIndex = null;
    // A new page begins at its top, not where the last one was scrolled to.
    findElement('collection-assets').scrollTop = 0;
    return page;
  },
  draw: renderPicker,
  showLoading: createWaiting(() => showInGrid(createLoadingText('loadingPortfolio'))),
  showFailure: error => showInGrid(createEmptyState(tr('portfolioLoadError'), (error as Error).message)),
});

export function bindPicker(): void {
  const form = findElement<HTMLFormElement>('collection-filters');
  findElement('collection-agencies').append(...NAMED_AGENCIES.map(createAgencyToggle));
  // This only marks impossible days: the filters are applied together, by the form's button.
  bindFilters(form, () => {});
  form.addEventListener('submit', event => {
    event.preventDefault();
    // Other filters make another list, in which the old page number means nothing.
    loadPicker({ ...readFilters(), page: 1 });
  });
  // With the applied filters: those that were only chosen since would lead to another list's second page.
  bindPager(findElement('collection-pager'), page => loadPicker({ ...asked, page }));
  const grid = findElement('collection-assets');
  // One listener on the grid serves all cards, which are replaced with each page.
  grid.addEventListener('click', ({ target, shiftKey }) => {
    // The click may land on the picture or the text inside a card. Between the cards there is none
    // to be found, and nothing happens.
    const card = (target as Element).closest<HTMLButtonElement>('.picker-card');
    if (card) selectAsset(Number(card.value), shiftKey);
  });
  grid.addEventListener('keydown', moveAmongCards);
}

/** Begins with these files chosen and without any filter. */
export function openPicker(assets: readonly CollectionAsset[]): void {
  // The map is filled anew and not replaced, so the choice of an earlier opening is gone. A file
  // that is given twice counts once, by its key.
  selectedAssets.clear();
  for (const asset of assets) selectedAssets.set(asset.key, asset);
  findElement<HTMLFormElement>('collection-filters').reset();
  // Without content this empties the grid, so that no card of an earlier opening can be clicked
  // while the first page is read.
  showInGrid();
  // Has to follow the reset of the form, since the filters are read from its fields.
  loadPicker({ ...readFilters(), page: 1 });
  updateSelectionSummary();
}

export function getSelectedAssets(): CollectionAsset[] {
  return [...selectedAssets.values()];
}

export function updateSelectionSummary(): void {
  const { size } = selectedAssets;
  const text = tr(size === 1 ? 'selectedAssetCount' : 'selectedAssetsCount', { count: number(size) });
  for (const element of findElement('collection-modal').querySelectorAll('[data-selected]')) element.textContent = text;
  // Each agency is named once, however many of the chosen files it has.
  const agencies = new Set(getSelectedAssets().flatMap(asset => asset.agencies.map(({ id }) => id)));
  findElement('collection-selected-agencies').textContent = (
    [...agencies].map(getAgencyName).join(' · ') || tr('noAgencyListings'));
  // The form relies on this: the first chosen file becomes the cover, so an empty choice must not
  // get that far.
  findElement<HTMLButtonElement>('collection-review').disabled = size === 0;
}

function loadPicker(query: CollectionAssetQuery): void {
  asked = query;
  void picker.refresh();
}

/**
 * Leaves out the page number, which the callers add.
 */
function readFilters(): CollectionAssetQuery {
  const values = new FormData(findElement<HTMLFormElement>('collection-filters'));
  const { from, to } = getCustomRange('collection-uploaded');
  return {
    pageSize: PAGE_SIZE,
    search: String(values.get('search')).trim(),
    agencies: values.getAll('agency') as AgencyId[],
    media: values.get('media') as CollectionAssetQuery['media'],
    from: from ?? '',
    to: to ?? '',
    sort: values.get('sort') as CollectionAssetQuery['sort'],
  };
}

function renderPicker({ items, total, page, pages }: CollectionAssetPage): void {
  // Must be set before the cards are used, as their indexes point into it.
  visibleAssets = items;
  findElement('collection-matches').textContent = count('matchingAssets', total);
  showPager(findElement('collection-pager'), { page, pages, label: tr('pageOf', { pages: number(pages) }) });
  showInGrid(...(items.length > 0
    ? items.map(createCard)
    : [createEmptyState(tr('noMatchingAssets'), tr('noMatchingAssetsHelp'))]));
  updateSelectionSummary();
}

/**
 * Only the first card can be reached with the Tab key at first, and moveAmongCards passes that
 * place on. Whether a card is pressed comes from the whole choice, so a file chosen under another
 * filter appears as chosen here too.
 */
function createCard(asset: CollectionAsset, index: number): HTMLElement {
  const { key, title, thumbnailUrl, uploadDate, earnings } = asset;
  return createElement('button', {
    type: 'button', className: 'picker-card', value: String(index), title, tabIndex: index === 0 ? 0 : -1,
    ariaPressed: String(selectedAssets.has(key)),
  },
  createElement('span', { className: 'thumb' }, createPreview(thumbnailUrl, '')),
  createElement('strong', {}, title),
  createElement('small', {}, `${formatDate(uploadDate)} · ${money(earnings)}`),
  createAgencyMarks(asset));
}

/** With the shift key everything from the last clicked file to this one is added, and nothing taken away. */
function selectAsset(index: number, isRange: boolean): void {
  // With the shift key but no earlier click on this page, the click counts as a plain one.
  if (isRange && lastClickedIndex !== null) {
    // Sorted as numbers, so the range works in both directions. A click on 7 and then a shift
    // click on 3 gives 3 and 7, and the slice up to 8 takes five files, both ends included.
    const [from, to] = [index, lastClickedIndex].sort((one, other) => one - other);
    for (const asset of visibleAssets.slice(from, to! + 1)) selectedAssets.set(asset.key, asset);
  } else {
    const asset = visibleAssets[index]!;
    // Delete returns false for a file that was not chosen, which is then added at the end of the
    // order. Taking a file away and choosing it again therefore moves it to the end.
    if (!selectedAssets.delete(asset.key)) selectedAssets.set(asset.key, asset);
  }
  lastClickedIndex = index;
  // The cards are changed in place, because drawing them anew would lose the keyboard focus. Cards
  // and files stand in the same order.
  findCards().forEach((card, place) => { card.ariaPressed = String(selectedAssets.has(visibleAssets[place]!.key)); });
  updateSelectionSummary();
}

/** The cards are one stop for the Tab key; the arrow keys go along the rows and from row to row. */
function moveAmongCards(event: KeyboardEvent): void {
  const cards = findCards();
  const place = cards.indexOf(document.activeElement as HTMLButtonElement);
  // The computed style lists the width of each column, so four widths mean four columns. It is
  // measured at each key press, as the number can change with the window.
  const columns = getComputedStyle(findElement('collection-assets')).gridTemplateColumns.split(' ').length;
  const steps: Record<string, number> = { ArrowLeft: -1, ArrowRight: 1, ArrowUp: -columns, ArrowDown: columns };
  // With four columns, the up arrow leads from card 5 to 1 and the down arrow to 9. Another key
  // gives NaN and so no card.
  const next = cards[place + (steps[event.key] ?? Number.NaN)];
  if (place === -1 || steps[event.key] === undefined) return;
  // Keeps the arrow keys from scrolling the grid, also at its edge, where there is no next card.
  event.preventDefault();
  if (!next) return;
  // The Tab stop moves along with the focus, so that exactly one card keeps it and the user comes
  // back to the same card.
  cards[place]!.tabIndex = -1;
  next.tabIndex = 0;
  next.focus();
}

function findCards(): HTMLButtonElement[] {
  return [...findElement('collection-assets').querySelectorAll<HTMLButtonElement>('.picker-card')];
}

function showInGrid(...content: HTMLElement[]): void {
  findElement('collection-assets').replaceChildren(...content);
}

function createAgencyToggle({ id, name }: { id: string; name: string }): HTMLElement {
  // Checked by default and not just at the start, so that a reset of the form checks all agencies
  // again.
  const box = createElement('input', { type: 'checkbox', name: 'agency', value: id, defaultChecked: true });
  const toggle = createElement('label', { className: 'picker-agency' },
    box, createSwatch(), name);
  toggle.dataset.agency = id;
  return toggle;
}
