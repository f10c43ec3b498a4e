/*
 * Builds the list items for files on the sales highlights page, one kind for first sales and one
 * for top performers. Both share a picture block that can take the focus and explains itself with
 * a tip; the first kind adds the upload day and the waiting time. Dates, amounts and missing
 * values go through the small formatters at the end, so card and tip word them alike.
 */
import type { FirstSaleItem, HotSalesFile, TopPerformerItem, WaitingStats } from '../../../../shared/hotSales.ts';
import { createMeter } from '../../charts/lengths.ts';
import type { Tip } from '../../charts/tooltip.ts';
import { createPicture } from '../../controls/picture.ts';
import { explain } from '../../controls/tips.ts';
import { createElement } from '../../elements.ts';
import { t } from '../../shell/translations.ts';
import { getAgencyName } from '../../texts/agencyNames.ts';
import { formatDate, formatMoney, formatNumber } from '../../texts/formats.ts';
import { getTone } from './waiting.ts';

/** A file that sold for the first time: when it was uploaded, and how long it waited. */
export function createFirstSaleCard(item: FirstSaleItem, name: string, stats: WaitingStats): HTMLElement {
  const { uploadDate, waitingDays } = item;
  const card = createElement('li', { className: 'hot-file' },
    createPictureBlock(item, name, () => describeFirstSale(item)),
    createElement('span', {}, `${text('uploaded')}: `, createElement('time', {}, formatDay(uploadDate))),
    createElement('span', { className: 'hot-waiting' }, ...emphasizeDays(waitingDays)));
  // Without a known waiting time the card has neither a tone nor a bar; zero days still gets both.
  if (waitingDays !== null) {
    card.classList.add(`is-${getTone(waitingDays, stats)}`);
    // The bar is a percentage of stats.barMax: 300 days beside a barMax of 1200 fill 25.
    card.append(createMeter((waitingDays / stats.barMax) * 100, { isThin: true }));
  }
  return card;
}

/**
 * A top performer shows just its picture; its figures are in the tip.
 */
export function createTopPerformerCard(item: TopPerformerItem, name: string): HTMLElement {
  return createElement('li', { className: 'hot-file' }, createPictureBlock(item, name, () => describeSales(item)));
}

function createPictureBlock({ thumbnailUrl }: HotSalesFile, name: string, tip: () => Tip): HTMLElement {
  // A plain div takes no focus, so the tabIndex lets keyboard users reach the tip, and the label
  // gives the picture its name.
  const block = createElement('div', { className: 'hot-picture', tabIndex: 0, role: 'img', ariaLabel: name },
    createPicture(thumbnailUrl, text('noThumbnail')));
  // The tip is passed as a function, so its texts need not be built along with the card.
  explain(block, tip, 'beside');
  return block;
}

function describeFirstSale({ firstSaleDate, firstSaleValue, firstSaleAgency, waitingDays }: FirstSaleItem): Tip {
  return createTip([
    ['firstSaleDate', formatDay(firstSaleDate)],
    ['firstSaleValue', formatMoney(firstSaleValue)],
    ['timeToFirstSale', formatWaiting(waitingDays)],
    ['firstSaleAgency', firstSaleAgency ? getAgencyName(firstSaleAgency) : text('notAvailable')],
  ]);
}

function describeSales({ earnings, downloads, rpd }: TopPerformerItem): Tip {
  return createTip([
    ['monthlyEarnings', formatMoney(earnings)],
    ['monthlyDownloads', formatNumber(downloads)],
    ['monthlyRpd', formatMoney(rpd)],
  ]);
}

/**
 * Each key serves as the label's translation key under hotSales, with a colon added.
 */
function createTip(lines: [key: string, value: string][]): Tip {
  return { lines: lines.map(([key, value]) => ({ label: `${text(key)}:`, value })) };
}

/** The number of days stands out, wherever the language puts it. */
function emphasizeDays(days: number | null): (Node | string)[] {
  const label = formatWaiting(days);
  if (days === null) return [label];
  const number = formatNumber(days);
  // The number is found in the finished sentence, so it must be formatted just as in
  // formatWaiting. For 1200 days the label "1,200 days to first sale" is cut into an empty start,
  // the bold "1,200" and the rest.
  const start = label.indexOf(number);
  return [label.slice(0, start), createElement('b', {}, number), label.slice(start + number.length)];
}

function formatWaiting(days: number | null): string {
  if (days === null) return text('waitingUnavailable');
  // One day has a sentence of its own; 0 takes the plural.
  return t(days === 1 ? 'hotSales.dayToFirstSale' : 'hotSales.daysToFirstSale', { days: formatNumber(days) });
}

/** The day of a time in UTC, by which the months are counted too. */
function formatDay(value: string | null): string {
  // Cutting the text avoids a shift by the local time zone: "2026-02-28T23:30:00.000Z" stays 28
  // February, also where it is already March. Null and an empty text both count as not available.
  return value ? formatDate(value.slice(0, 10)) : text('notAvailable');
}

function text(key: string): string {
  return t(`hotSales.${key}`);
}
