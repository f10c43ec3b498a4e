/*
 * Fills the overview tab: a preview, tiles with the main figures, the sale that was clicked and
 * the chart of the history. All of it is drawn anew on each call except the preview, which stays
 * as long as its address is the same.
 */
import type { SoldFileDetails } from '../../../../../../shared/soldFiles.ts';
import { createPicture } from '../../../../controls/picture.ts';
import { createElement, findElement } from '../../../../elements.ts';
import { t } from '../../../../shell/translations.ts';
import { getAgencyName } from '../../../../texts/agencyNames.ts';
import { formatMoney, formatNumber } from '../../../../texts/formats.ts';
import { shortDate } from '../formatting.ts';
import { historyChart } from './chart.ts';
import { isPayment, writeTerm } from './texts.ts';

export function overviewDetail(details: SoldFileDetails): void {
  showPreview(details);
  // The keys are those of the translations, and their order is that of the tiles. For a payment of
  // the account the count is labelled as payouts.
  const tiles = {
    'salesDetail.totalEarnings': formatMoney(details.totalEarnings),
    [isPayment(details) ? 'sales.payouts' : 'salesDetail.downloads']: formatNumber(details.downloads),
    'sales.rpd': formatMoney(details.rpd),
    'salesDetail.firstUpload': shortDate(details.firstUploadDate),
    'salesDetail.firstSale': shortDate(details.firstSaleDate),
    'salesDetail.latestSale': shortDate(details.lastSaleDate),
  };
  findElement('asset-tiles').replaceChildren(...Object.entries(tiles).map(([key, value]) => (
    createElement('div', {}, createElement('dt', {}, t(key)), createElement('dd', {}, value)))));
  showSelectedSale(details);
  historyChart(details);
}

/** A film goes on while the rest is drawn anew. */
function showPreview({ mediaType, videoPreviewUrl, thumbnailUrl }: SoldFileDetails): void {
  const frame = findElement('asset-picture');
  // Matches types such as ai-videos; a photo shows its thumbnail even if it has a film's address.
  const film = mediaType.includes('video') ? videoPreviewUrl : null;
  const shown = film ?? thumbnailUrl ?? '';
  // Replacing the same film would start it from the beginning. The check for a child lets an empty
  // frame be filled in any case.
  if (frame.dataset.shown === shown && frame.firstChild) return;
  frame.dataset.shown = shown;
  // Made for films too, as the substitute if one can't be loaded.
  const picture = createPicture(thumbnailUrl, t('sales.noPreview'));
  frame.replaceChildren(film ? createFilm(film, thumbnailUrl, picture) : picture);
}

/** Agencies take some of their films away. */
function createFilm(address: string, poster: string | null, substitute: HTMLElement): HTMLElement {
  const film = createElement('video', { controls: true, preload: 'metadata', poster: poster ?? '' });
  // Bound before the address is set, so that no failure is missed. The frame keeps the film's
  // address, so a redraw leaves the substitute in place and doesn't try again.
  film.addEventListener('error', () => film.replaceWith(substitute), { once: true });
  film.src = address;
  return film;
}

function showSelectedSale({ selectedTransaction: sale }: SoldFileDetails): void {
  const section = findElement('asset-selected');
  // Hidden when the details name no sale, so that the one of an earlier file doesn't show.
  section.hidden = sale === null;
  if (!sale) return;
  const { agencyId, date, earnings, productType, licenseType } = sale;
  section.replaceChildren(
    createElement('h3', {}, t('salesDetail.selected')),
    createElement('p', {}, createElement('strong', {},
      [getAgencyName(agencyId), shortDate(date), formatMoney(earnings)].join(' · '))),
    createElement('p', {}, [productType, licenseType].map(writeTerm).join(' · ')));
}
