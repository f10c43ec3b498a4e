/*
 * Shows the user's collections as cards and the figures of one of them below. Control runs in two
 * stages: the page read brings the list, whose drawing settles which collection is shown, and a
 * second read then brings that collection's details. A click, a save or a deletion changes only
 * the wanted id, from which the shown id is worked out against the list drawn last. Messages about
 * loading, failure or an empty list all go through one notice place, which also decides whether
 * the figures are visible.
 */
import type { CollectionDetail, CollectionProject } from '../../../../shared/collections.ts';
import { askToConfirm } from '../../controls/dialogs.ts';
import { createEmptyState } from '../../controls/emptyState.ts';
import { createButton, findElement } from '../../elements.ts';
import { showMessage } from '../../shell/toasts.ts';
import { describeFailure } from '../../shell/trouble.ts';
import { definePage, definePart } from '../definePage.ts';
import { drawNews } from '../drawNews.ts';
import { bindCards, drawCards, showChosen } from './cards.ts';
import { drawDetail } from './detail.ts';
import { bindModal, openModal } from './modal.ts';
import { createLoadingText, createWaiting, tr } from './texts.ts';

/** The collection that the user has chosen. While there is none with this id, the first one is shown. */
let wantedId: number | null = null;
/**
 * The id whose details are asked for, or null when the list is empty. Answers are compared with
 * it, so it must be set before the details are read.
 */
let shownId: number | null = null;
/**
 * The list drawn last, null until the first one has arrived. It is compared by identity to tell a
 * new answer from a redraw.
 */
let drawnList: CollectionProject[] | null = null;
/** What stands in the place of the figures, to be written anew in another language. */
let notice: (() => HTMLElement) | null = null;

const page = definePage<CollectionProject[]>({
  name: 'collections',
  bind() {
    bindCards(id => {
      wantedId = id;
      showWanted();
    });
    bindModal(saved => {
      // Set before the refresh: a newly created collection is not in the old list yet, and only
      // the drawing of the new list can find it.
      wantedId = saved.id;
      void page.refresh();
    });
    findElement('collection-add').addEventListener('click', () => openModal());
    findElement('collection-edit').addEventListener('click', () => {
      // Does nothing until the details of the shown collection have been read, as the dialog is
      // filled from them.
      const collection = getShown();
      if (collection) openModal(collection);
    });
    findElement('collection-delete').addEventListener('click', () => void deleteShown());
  },
  load: () => window.api.getCollectionProjects(),
  showLoading: createWaiting(() => {
    if (!drawnList) showNotice(() => createLoadingText('loadingCollection'));
  }),
  draw(collections) {
    // Drawing the same array again, as for another language, writes only the cards and the notice
    // and does not read the details anew.
    const isNew = collections !== drawnList;
    drawnList = collections;
    drawCards(collections, findWanted());
    // What could not be read is tried again when the page is shown again.
    if (isNew || detail.hasFailed()) showWanted();
    else showNotice(notice);
  },
  showFailure: showLoadError,
});

const detail = definePart<{ id: number; collection: CollectionDetail | null }, { id: number }>({
  name: 'collections',
  area: 'collection-detail',
  readQuery: () => (shownId === null ? null : { id: shownId }),
  // The id travels with the answer because the collection itself may be null, and the answer must
  // still be matched with what is shown.
  load: async ({ id }) => ({ id, collection: await window.api.getCollectionProject(id) }),
  draw({ id, collection }) {
    // Drops a late answer: if the user chose 3 and then 5, the figures of 3 must not appear under
    // the card of 5.
    if (id !== shownId) return;
    if (!collection) {
      showNotice(createInvitation);
      return;
    }
    showNotice(null);
    drawNews('collection-detail', collection, drawDetail);
  },
  showLoading: createWaiting(() => {
    // The figures of the same collection stay while they are read anew.
    if (!getShown()) showNotice(() => createLoadingText('loadingCollection'));
  }),
  showFailure: showLoadError,
});

/** Reads the wanted collection, also when it is shown already. */
function showWanted(): void {
  shownId = findWanted();
  showChosen(shownId);
  if (shownId === null) showNotice(createInvitation);
  else void detail.refresh();
}

function findWanted(): number | null {
  const list = drawnList ?? [];
  // With the ids 4, 7 and 9, a wanted 7 gives 7, while 8 or null gives 4. An empty list gives
  // null.
  return (list.find(({ id }) => id === wantedId) ?? list[0])?.id ?? null;
}

function getShown(): CollectionDetail | null {
  // The data may still belong to the collection shown before. Comparing the ids keeps editing and
  // deleting from reaching the wrong one.
  const answer = detail.getData();
  return answer && answer.id === shownId ? answer.collection : null;
}

async function deleteShown(): Promise<void> {
  const collection = getShown();
  if (!collection) return;
  if (!await askToConfirm(tr('deleteWarning', { name: collection.name }), tr('deleteCollection'))) return;
  try {
    await window.api.deleteCollectionProject(collection.id);
  } catch (error) {
    console.error('[collections] Could not delete:', error);
    showMessage(describeFailure(error), 'error');
    // After a failure the choice and the list stay as they were.
    return;
  }
  wantedId = null;
  await page.refresh();
}

function createInvitation(): HTMLElement {
  const button = createButton('button--primary', () => openModal(), tr('addCollection'));
  return createEmptyState(tr('selectOrCreate'), tr('selectOrCreateHelp'), button);
}

/** Figures that were read before stay below the message. */
function showLoadError(error: unknown): void {
  showNotice(() => createEmptyState(tr('loadError'), (error as Error).message));
}

/**
 * Keeps the function and not its element, so that draw can build the notice again. Null empties
 * the place. The figures are hidden unless those of the shown collection have been read.
 */
function showNotice(shown: typeof notice): void {
  notice = shown;
  findElement('collection-notice').replaceChildren(...(notice ? [notice()] : []));
  findElement('collection-figures').hidden = !getShown();
}
