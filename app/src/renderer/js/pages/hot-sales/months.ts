import type { HotSalesOverview } from '../../../../shared/hotSales.ts';
import { createElement } from '../../elements.ts';
import { formatDate, formatNumber } from '../../formats.ts';
import { createFirstSaleCard, createTopPerformerCard } from './cards.ts';
import { getWaitingStats, type WaitingStats } from './waiting.ts';

/** How near to the window's edge files are made, in pixels. */
const REACH = 700;
/** A month can have hundreds of new sellers. They come in parts that fill whole rows, however many stand in one. */
const FILES_AT_ONCE = 80;

let observer: IntersectionObserver | null = null;

/** A card for each month. Its files come when it comes near: those of ten years at once would take seconds. */
export function drawMonths(list: HTMLElement, overview: HotSalesOverview): void {
  const stats = getWaitingStats(overview);
  const fillers = new Map<Element, () => HTMLElement>();
  observer?.disconnect();
  observer = new IntersectionObserver(entries => {
    for (const { target: room } of entries.filter(({ isIntersecting }) => isIntersecting)) {
      observer!.unobserve(room);
      room.replaceWith(fillers.get(room)!());
    }
  }, { root: list.closest('.main-content'), rootMargin: `${REACH}px 0px` });

  const cards = overview.months.map(({ items }, month) => {
    const card = createElement('section', { className: 'card panel hot-month' },
      createElement('header', {},
        createElement('h2', {}, formatMonth(overview, month)),
        createElement('p', {}, countFiles(overview, items.length))));
    for (let start = 0; start === 0 || start < items.length; start += FILES_AT_ONCE) {
      const room = keepRoom(createElement('div', { className: 'hot-room' }), Math.min(items.length - start, FILES_AT_ONCE));
      fillers.set(room, () => createStrip(createFiles(overview, month, start, stats)));
      card.append(room);
    }
    return card;
  });
  list.replaceChildren(...(overview.view === 'hot' ? [createRanks(overview.limit)] : []), ...cards);
  for (const room of fillers.keys()) observer.observe(room);
}

/** The element is about as high as so many files, whether it holds them yet or not: the scroll bar tells the truth. */
function keepRoom(element: HTMLElement, files: number): HTMLElement {
  element.style.setProperty('--files', String(files));
  return element;
}

function createFiles(overview: HotSalesOverview, month: number, start: number, stats: WaitingStats): HTMLElement[] {
  const end = start + FILES_AT_ONCE;
  const nameFile = (index: number) => `${formatMonth(overview, month)}, ${formatNumber(start + index + 1)}`;
  return overview.view === 'hot'
    ? overview.months[month]!.items.slice(start, end).map((item, index) => createTopPerformerCard(item, nameFile(index)))
    : overview.months[month]!.items.slice(start, end).map((item, index) => createFirstSaleCard(item, nameFile(index), stats));
}

function createStrip(files: readonly HTMLElement[]): HTMLElement {
  return files.length === 0
    ? createElement('p', { className: 'not-available' }, window.t('hotSales.noSalesThisMonth'))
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
  return `${formatNumber(count)} ${window.t(`hotSales.${noun}`)}`;
}
