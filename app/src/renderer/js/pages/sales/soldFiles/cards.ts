/*
 * Builds the card of a sold file or of a single sale. An item with a saleId is one sale, and that
 * decides the wording of the milestone, the date, and whether a count of downloads is shown. The
 * card has no state beyond its short pressed look; a click hands the item to onOpen.
 */
import type { SoldFileItem } from '../../../../../shared/soldFiles.ts';
import { createPicture } from '../../../controls/picture.ts';
import { createElement, createIcon } from '../../../elements.ts';
import { t } from '../../../shell/translations.ts';
import { formatMoney, formatNumber } from '../../../texts/formats.ts';
import { agencyText, countSales, mediaIcon, shortDate } from './formatting.ts';

const PRESS_MS = 240;

/** One sold file, or one sale of it, as a button that opens all that is known of the file. */
export function card(item: SoldFileItem, onOpen: (item: SoldFileItem) => void): HTMLElement {
  const name = item.title || item.originalFilename || t('sales.asset');
  const button = createElement('button', { type: 'button', className: 'sold-card', ariaLabel: name, title: name },
    createElement('span', { className: 'sold-picture' },
      createPicture(item.thumbnailUrl, t('sales.noPreview')), ...createBadges(item)),
    createIcon(mediaIcon(item.mediaType)),
    createElement('strong', {}, formatMoney(item.earnings)),
    ...(item.saleId === undefined ? [createDownloads(item)] : []),
    createElement('span', { className: 'sold-agencies' }, agencyText(item.agencies)),
    createElement('time', {}, shortDate(getDate(item))));
  // The pressed look is taken away by a timer while onOpen runs at once, so opening doesn't wait
  // for the 240 ms.
  button.addEventListener('click', () => {
    button.classList.add('is-pressed');
    setTimeout(() => button.classList.remove('is-pressed'), PRESS_MS);
    onOpen(item);
  });
  return button;
}

function createDownloads({ downloads, isSyntheticPayout }: SoldFileItem): HTMLElement {
  return createElement('span', { className: 'sold-downloads' }, countSales(downloads, isSyntheticPayout ? 'payout' : 'download'));
}

/** What is special about a file, over its picture. */
function createBadges({ saleId, milestone, isVeryHot, isHot, isRising }: SoldFileItem): HTMLElement[] {
  // A count of 1 is the first sale for files and sales alike; a count of 100 gives salesReached on
  // a file and nthSale on a sale.
  const milestoneKey = milestone?.count === 1 ? 'firstSale' : saleId === undefined ? 'salesReached' : 'nthSale';
  // Each badge is the list of its children. Very hot takes the place of hot, so at most three
  // badges appear.
  const badges = [
    ...(milestone ? [[t(`sales.${milestoneKey}`, { count: formatNumber(milestone.count) })]] : []),
    ...(isHot || isVeryHot ? [[createIcon('fire'), t(isVeryHot ? 'sales.veryHot' : 'sales.hot')]] : []),
    ...(isRising ? [['↗ ', t('sales.rising')]] : []),
  ];
  if (badges.length === 0) return [];
  return [createElement('span', { className: 'sold-badges' }, ...badges.map(badge => createElement('span', {}, ...badge)))];
}

/** Of a file when it was uploaded; what was never uploaded has the day of its last payout. */
function getDate({ saleId, saleDate, uploadDate, lastSaleDate, isSyntheticPayout }: SoldFileItem): string | null | undefined {
  if (saleId !== undefined) return saleDate;
  return isSyntheticPayout ? lastSaleDate : uploadDate;
}
