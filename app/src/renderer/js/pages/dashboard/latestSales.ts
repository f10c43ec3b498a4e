import type { DashboardSale } from '../../../../shared/dashboard.ts';
import { createElement, createIcon, findElement } from '../../elements.ts';
import { t } from '../../shell/translations.ts';
import { getAgencyName } from '../../texts/agencyNames.ts';
import { NO_VALUE } from '../../texts/formats.ts';
import { drawNews } from '../drawNews.ts';
import { currency, dateTime } from './formatting.ts';
import { dashboardState } from './state.ts';

const SHOWN_SALES = 5;
const VIDEO_TYPES = ['video', 'footage', 'film', 'clip'];
const MEDIA_ICONS = { image: 'image', video: 'video', payment: 'agencies' };

export function renderSales(): void {
  const sales = dashboardState.data?.latestSales.slice(0, SHOWN_SALES) ?? [];
  findElement('dashboard-no-sales').hidden = sales.length > 0;
  drawNews('dashboard-sales', sales, () => findElement('dashboard-sales').replaceChildren(...sales.map(createSaleItem)));
}

function createSaleItem(sale: DashboardSale): HTMLElement {
  const title = sale.title || t('dashboard.untitledAsset');
  return createElement('li', {},
    createSalePicture(sale),
    createElement('p', { className: 'dashboard-sale-title', title }, title),
    createElement('strong', { className: 'is-up' }, currency(sale.amount)),
    createElement('p', { className: 'dashboard-sale-meta' },
      createSaleMediaBadge(sale),
      createElement('span', {}, `${getAgencyName(sale.agency) || NO_VALUE} • ${dateTime(sale.soldAt)}`)));
}

/** Agencies refuse some of their pictures to other pages: the file's first letter takes their place. */
function createSalePicture({ thumbnail, title, agency }: DashboardSale): HTMLElement {
  const letter = [...(title.trim() || agency.trim() || '?')][0]!.toUpperCase();
  const box = createElement('span', { className: 'dashboard-sale-picture', ariaHidden: 'true' }, letter);
  if (!thumbnail) return box;
  const picture = createElement('img', { src: thumbnail, alt: '' });
  picture.addEventListener('error', () => box.replaceChildren(letter), { once: true });
  box.replaceChildren(picture);
  return box;
}

function createSaleMediaBadge({ mediaType, isSyntheticPayout }: DashboardSale): HTMLElement {
  const isVideo = VIDEO_TYPES.includes(mediaType?.trim().toLowerCase() ?? '');
  const kind = isSyntheticPayout ? 'payment' : isVideo ? 'video' : 'image';
  const icon = createIcon(MEDIA_ICONS[kind]);
  const label = t(`dashboard.media.${kind}`);
  return Object.assign(icon, { role: 'img', ariaHidden: null, ariaLabel: label, title: label });
}
