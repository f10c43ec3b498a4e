/*
 * Fills the results area in one of two ways. For a single item it draws a table with a row for
 * each agency of the tracker; for a keyword it draws a folding section per agency, whose cards are
 * grouped by result page and open the item's history. Both take their items from the latest run
 * and their changes from `createComparison`, which looks up the run before. An agency whose search
 * failed is told apart from one that found nothing.
 */
import {
  countPages, type RankTrackerDetails, type RankTrackingRun, type SearchedAgencyId,
} from '../../../../shared/rankTracking.ts';
import { createEmptyState } from '../../controls/emptyState.ts';
import { drawTable } from '../../controls/table.ts';
import { createElement, createIcon, createSwatch, findElement } from '../../elements.ts';
import { getAgencyName } from '../../texts/agencyNames.ts';
import { formatNumber } from '../../texts/formats.ts';
import { keyFor } from '../../texts/plurals.ts';
import { openAssetHistory } from './assetHistory.ts';
import {
  type Change, type FoundObservation, hasFailed, identify, latestRuns, listFound, listMissing,
} from './history.ts';
import { movement } from './insights.ts';
import { createPreview, shortDate, tr } from './texts.ts';

/** Where the latest run has found the item, or all the items that it has found. */
export function renderResults(details: RankTrackerDetails): void {
  const isAsset = details.tracker.type === 'asset';
  const { latest } = latestRuns(details);
  const list = findElement('rank-results');
  findElement('rank-results-title').textContent = tr(isAsset ? 'latestObservations' : 'latestAssets');
  findElement('rank-results-description').textContent = isAsset ? tr('observationHelp') : '';
  // The same element holds the table, the sections or an empty state, so the frame's look must be
  // switched off again when there is no table.
  list.classList.toggle('data-table-frame', isAsset && latest !== undefined);
  list.replaceChildren();
  if (!latest) {
    list.append(createEmptyState(tr('noHistory')));
  } else if (isAsset) {
    drawObservations(list, details, latest);
  } else {
    // An agency with nothing to tell gives null, which becomes an empty list and so vanishes in
    // the flattening.
    const sections = details.tracker.agencies.flatMap(agencyId => createSection(details, latest, agencyId) ?? []);
    list.append(...(sections.length > 0 ? sections : [createEmptyState(tr('noOwnedAssetsFound'))]));
  }
}

function drawObservations(frame: HTMLElement, details: RankTrackerDetails, latest: RankTrackingRun): void {
  const { tracker } = details;
  const current = listFound(details, latest);
  // Made once for all rows, since making it lists the whole previous run.
  const changeOf = createComparison(details);
  const rows = tracker.agencies.map(agencyId => {
    const found = current.find(each => each.agencyId === agencyId) ?? null;
    // Three cases: an item not found keeps null and shows a dash, one found now but not before
    // shows as new, and one found both times shows its movement.
    return { agencyId, found, change: found && movement(changeOf(found)) };
  });
  const describeMissing = (agencyId: SearchedAgencyId) => {
    // Checked first: after a failed search, "not found in so many pages" would claim something
    // that was not established.
    if (hasFailed(latest, agencyId)) return tr('failed');
    const pages = countPages(agencyId, tracker.pageDepth);
    return tr(keyFor('notFoundInPages', pages), { pages: formatNumber(pages) });
  };
  drawTable(frame, {
    rows,
    columns: [
      { name: 'date', heading: tr('date'), createContent: () => shortDate(latest.startedAt) },
      { name: 'agency', heading: tr('agency'), createContent: ({ agencyId }) => getAgencyName(agencyId) },
      {
        name: 'rank',
        heading: tr('exactPosition'),
        createContent: ({ agencyId, found }) => (found ? formatNumber(found.rank) : describeMissing(agencyId)),
      },
      { name: 'page', heading: tr('pageAndPlace'), createContent: ({ found }) => (found ? writePlace(found) : '—') },
      {
        name: 'change',
        heading: tr('change'),
        createContent: ({ change }) => createElement('span', { className: change?.look ?? '' }, change?.text ?? '—'),
      },
    ],
  });
}

/** The agency's items by the page on which they stand, and those that have gone; null when there are none. */
function createSection(
  details: RankTrackerDetails, latest: RankTrackingRun, agencyId: SearchedAgencyId,
): HTMLElement | null {
  const current = listFound(details, latest).filter(each => each.agencyId === agencyId);
  const missing = listMissing(details, agencyId, current);
  const isFailed = hasFailed(latest, agencyId);
  // A failed agency keeps its section even without items, so that the failure can be seen.
  if (current.length + missing.length === 0 && !isFailed) return null;

  // Starts empty and hidden; the cards are made at the first opening and then kept, so later
  // clicks only toggle them.
  const groups = createElement('div', { className: 'rank-groups', hidden: true });
  const button = createElement('button', { type: 'button', className: 'rank-agency', ariaExpanded: 'false' },
    createSwatch(),
    createElement('strong', {}, getAgencyName(agencyId)),
    createElement('span', { className: isFailed ? 'is-down' : '' }, isFailed ? tr('failed') : formatNumber(current.length)),
    createIcon('chevron-down'));
  button.addEventListener('click', () => {
    // There can be thousands of cards, of which nobody may want to see any.
    if (!groups.firstChild) groups.append(...createGroups(details, current, missing));
    groups.hidden = !groups.hidden;
    button.ariaExpanded = String(!groups.hidden);
  });
  const section = createElement('section', {}, button, groups);
  section.dataset.agency = agencyId;
  return section;
}

function createGroups(
  details: RankTrackerDetails, current: FoundObservation[], missing: FoundObservation[],
): HTMLElement[] {
  // Built per agency at the first opening, although the map inside covers the whole previous run;
  // the keys contain the agency, so items of different agencies don't mix.
  const changeOf = createComparison(details);
  // An item without a page counts as page 1, and the filter below needs the same fallback or the
  // item would be in no group. The sort compares numbers, as the default order would put 10 before
  // 2.
  const pages = [...new Set(current.map(({ page }) => page ?? 1))].sort((a, b) => a - b);
  const groups = pages.map(page => createGroup(`${tr('page')} ${formatNumber(page)}`,
    current.filter(each => (each.page ?? 1) === page).map(each => createCard(details, each, changeOf(each)))));
  if (missing.length === 0) return groups;
  // Gone items are somewhere beyond the searched pages: with 5 pages searched the heading says
  // "6+". The first item speaks for all, because the caller passes the items of one agency; the
  // return above guarantees that it exists.
  const next = formatNumber(countPages(missing[0]!.agencyId, details.tracker.pageDepth) + 1);
  const cards = missing.map(each => createMissingCard(details, each));
  const group = createGroup(`${tr('page')} ${next}+`, cards, tr('missingHistoryHelp'));
  group.classList.add('is-missing');
  return [...groups, group];
}

function createGroup(name: string, cards: HTMLElement[], help = ''): HTMLElement {
  return createElement('div', { className: 'rank-group' },
    createElement('h4', {}, name, ' ', createElement('span', {}, formatNumber(cards.length))),
    ...(help ? [createElement('p', { className: 'field-help' }, help)] : []),
    createElement('div', { className: 'rank-cards' }, ...cards));
}

function createCard(details: RankTrackerDetails, item: FoundObservation, change: Change): HTMLElement {
  const { text, look } = movement(change);
  return createItemButton(details, item,
    createElement('strong', {}, `#${formatNumber(item.rank)}`),
    createElement('b', { className: look }, text),
    createElement('small', {}, `${tr('page')} ${writePlace(item)}`));
}

/**
 * The rank and date on this card are those of the item's last sighting, so it shows no change.
 */
function createMissingCard(details: RankTrackerDetails, item: FoundObservation): HTMLElement {
  return createItemButton(details, item,
    createElement('strong', {}, tr('notFound')),
    createElement('small', {}, `${tr('lastKnownRank')} #${formatNumber(item.rank)}`),
    createElement('small', {}, shortDate(item.observedAt)));
}

function createItemButton(details: RankTrackerDetails, item: FoundObservation, ...content: HTMLElement[]): HTMLElement {
  // Serves as the button's tooltip and as the preview's name; empty when the item has neither.
  const title = item.title ?? item.originalFilename ?? '';
  const button = createElement('button', { type: 'button', className: 'rank-card', title },
    createElement('span', { className: 'thumb' }, createPreview(item.thumbnailUrl, title)), ...content);
  button.addEventListener('click', () => openAssetHistory(details, item));
  return button;
}

/** Compares a place with that of the same item in the run before. */
function createComparison(details: RankTrackerDetails): (item: FoundObservation) => Change {
  // Without an earlier run the map stays empty, and each item then compares as null, which
  // `movement` words as new.
  const { earlier: [previous] } = latestRuns(details);
  const isAsset = details.tracker.type === 'asset';
  // An item tracker is compared by agency alone, so its rank there is matched whatever `identify`
  // would give. A keyword has many items per agency and needs both parts. Should two entries share
  // a key, the later one wins.
  const keyOf = (each: FoundObservation) => `${each.agencyId} ${isAsset ? '' : identify(each)}`;
  const ranks = new Map(previous ? listFound(details, previous).map(each => [keyOf(each), each.rank]) : []);
  return item => {
    const before = ranks.get(keyOf(item));
    // From 14 to 9 gives 5, which is up; from 9 to 14 gives -5.
    return before === undefined ? null : before - item.rank;
  };
}

/**
 * The page and the place on it: page 2, place 7 becomes "2 · 7".
 */
function writePlace({ page, pagePosition }: FoundObservation): string {
  return `${formatNumber(page)} · ${formatNumber(pagePosition)}`;
}
