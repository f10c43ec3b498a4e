/*
 * Draws a card for each month of a hot-sales overview and divides the month's files into blocks of
 * at most FILES_AT_ONCE, each held by an empty room until it comes near. drawMonths puts the cards
 * in the page and gives the rooms to fillRooms, which calls their isUnread, read and create. Files
 * that are read go into the overview's own items, so another drawing of the same object finds them
 * there. The module remembers how to leave the rooms of the last drawing and does so before the
 * next.
 */
import {
  FILES_AT_ONCE, type FirstSaleItem, type HotSalesMonth, type HotSalesOverview,
} from '../../../../shared/hotSales.ts';
import { createElement, findElement } from '../../elements.ts';
import { t } from '../../shell/translations.ts';
import { formatDate, formatNumber } from '../../texts/formats.ts';
import { createFirstSaleCard, createTopPerformerCard } from './cards.ts';
import { fillRooms, type Room } from './rooms.ts';

let leaveRooms = (): void => {};

/** A card for each month. Its files come when it comes near: those of ten years at once would take seconds. */
export function drawMonths(overview: HotSalesOverview): void {
  const list = findElement('hot-months');
  // The old rooms are about to leave the page; their observer would go on, and reads that wait in
  // line would still start.
  leaveRooms();
  const rooms: Room[] = [];
  const cards = overview.months.map(({ count }, month) => {
    const card = createElement('section', { className: 'card panel hot-month' },
      createElement('header', {},
        createElement('h2', {}, formatMonth(overview, month)),
        createElement('p', {}, countFiles(overview, count))));
    // A month without sales gets one room too, whose strip says so. If FILES_AT_ONCE were 24, a
    // month of 60 files would have rooms at 0, 24 and 48.
    for (let start = 0; start === 0 || start < count; start += FILES_AT_ONCE) {
      const room = createRoom(overview, month, start);
      rooms.push(room);
      card.append(room.element);
    }
    return card;
  });
  list.replaceChildren(...(overview.view === 'hot' ? [createRanks(overview.limit)] : []), ...cards);
  // The rooms are in the page before they are observed. Where no ancestor matches, null makes the
  // viewport the root.
  leaveRooms = fillRooms(rooms, list.closest('.main-content'));
}

function createRoom(overview: HotSalesOverview, month: number, start: number): Room {
  const { count, items } = overview.months[month]!;
  return {
    element: keepRoom(createElement('div', { className: 'hot-room' }), Math.min(count - start, FILES_AT_ONCE)),
    // Looking at the block's first index is enough, as readFiles stores a block whole or throws
    // before it stores anything. An empty month has nothing to read.
    isUnread: () => start < count && !(start in items),
    read: async () => {
      if (overview.view === 'first') await readFiles(overview, overview.months[month]!, start);
    },
    create: () => createStrip(createFiles(overview, month, start)),
  };
}

/** The element is about as high as so many files, whether it holds them yet or not: the scroll bar tells the truth. */
function keepRoom(element: HTMLElement, files: number): HTMLElement {
  element.style.setProperty('--files', String(files));
  return element;
}

/** Adds the next files of a month to the answer, so that another language needs no new read. */
async function readFiles(
  { view, period, agency, media, metric, limit }: HotSalesOverview, month: HotSalesMonth<FirstSaleItem>, start: number,
): Promise<void> {
  const { key, count, items } = month;
  const files = await window.api.getHotSalesFiles({ view, period, agency, media, metric, limit, month: key, start });
  // At 24 files at once, a month of 60 must give 12 from 48 on. Another number means that the
  // count is out of date, and fillRooms then shows a failure in place of wrongly numbered files.
  if (files.length !== Math.min(count - start, FILES_AT_ONCE)) throw new Error(`${key} has other files by now.`);
  // Stored by place and not appended, because blocks can be read in any order.
  files.forEach((file, index) => { items[start + index] = file; });
}

function createFiles(overview: HotSalesOverview, month: number, start: number): HTMLElement[] {
  const end = start + FILES_AT_ONCE;
  const nameFile = (index: number) => `${formatMonth(overview, month)}, ${formatNumber(start + index + 1)}`;
  return overview.view === 'hot'
    ? overview.months[month]!.items.slice(start, end).map((item, index) => createTopPerformerCard(item, nameFile(index)))
    : overview.months[month]!.items.slice(start, end).map((item, index) => (
      createFirstSaleCard(item, nameFile(index), overview.waiting)));
}

function createStrip(files: readonly HTMLElement[]): HTMLElement {
  return files.length === 0
    ? createElement('p', { className: 'not-available' }, t('hotSales.noSalesThisMonth'))
    : keepRoom(createElement('ol', { className: 'hot-strip' }, ...files), files.length);
}

/** The heads of the columns in which equal ranks stand below each other. */
function createRanks(limit: number): HTMLElement {
  const ranks = Array.from({ length: limit }, (_, index) => createElement('li', {}, formatNumber(index + 1)));
  return createElement('div', { className: 'hot-ranks', ariaHidden: 'true' }, createElement('ol', {}, ...ranks));
}

function formatMonth({ view, months }: HotSalesOverview, month: number): string {
  return formatDate(months[month]!.key, view === 'hot' ? 'month' : 'longMonth');
}

function countFiles({ view }: HotSalesOverview, count: number): string {
  const noun = view === 'hot' ? 'rankedAssets' : count === 1 ? 'firstSeller' : 'firstSellers';
  return `${formatNumber(count)} ${t(`hotSales.${noun}`)}`;
}
