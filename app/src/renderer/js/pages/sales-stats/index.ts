/*
 * Binds the sales statistics page to its controls and spreads one answer over its cards. The
 * filters lead to a new query through readQuery and load, while the measure, the media switches
 * and the licence agency just draw the present answer again. render hands the figures and the
 * chosen measure to the card modules. Kept here is what the answer can't tell: the last query, and
 * the user's own choices on two cards, which must outlive the times when a filter overrules them.
 */
import type { AgencyId } from '../../../../shared/agencies.ts';
import type { SalesStats, SalesStatsQuery } from '../../../../shared/salesStats.ts';
import { offerAgencies } from '../../controls/agencyLists.ts';
import { bindChoice, getChoice, setChoice } from '../../controls/choice.ts';
import { bindFilters, getCustomRange } from '../../controls/filters.ts';
import { createFirstStep } from '../../controls/firstStep.ts';
import { findElement, readValue, setDisabled } from '../../elements.ts';
import { syncAgencyDropdown } from '../../shell/agencyFilters.ts';
import { showText, t } from '../../shell/translations.ts';
import { getAgencyName } from '../../texts/agencyNames.ts';
import { formatDate, formatMoney, formatNumber, formatPercent } from '../../texts/formats.ts';
import { definePage } from '../definePage.ts';
import { drawNews } from '../drawNews.ts';
import { renderBars } from './bars.ts';
import { renderGeography } from './geography.ts';
import { bindLineCharts, renderLine } from './lineChart.ts';
import { type Measure, metricText, metricValue } from './measures.ts';
import { renderMedia } from './mediaDonut.ts';
import { bindPayoutExports, renderUnattributed } from './payouts.ts';
import { tr } from './texts.ts';

type Media = 'image' | 'video';

/** The question that was asked last: the page shows its answer, or soon will. */
let asked: SalesStatsQuery = {};
/** What the user has chosen on the licence card. While the filters name an agency, the card shows that one instead. */
let licenseAgency: AgencyId = 'adobe';
/** What the switches of two cards show while the filters name no medium. */
const ownMedia: Record<'license' | 'dimension', Media> = { license: 'image', dimension: 'image' };

const page = definePage<SalesStats, SalesStatsQuery>({
  name: 'sales-stats',
  bind({ refresh, redraw, redrawPart, hasNewQuery }) {
    bindLineCharts();
    bindFilters(findElement('sales-stats-filters'), () => {
      if (hasNewQuery()) void refresh();
    });
    bindChoice(findElement('sales-stats-measures'), redraw);
    for (const card of ['license', 'dimension'] as const) {
      bindChoice<Media>(findElement(`sales-stats-${card}-media`), media => {
        ownMedia[card] = media;
        redraw();
      });
    }
    // The answer holds the licences by agency, so another agency needs a redraw and no read.
    findElement('sales-stats-license-agency').addEventListener('change', event => {
      licenseAgency = (event.target as HTMLSelectElement).value as AgencyId;
      redraw();
    });
    // The agency of that card can be logged out of while the page is out of sight.
    window.addEventListener('app:agency-state-changed', redrawPart(stats => renderLicenses(stats, getMeasure())));
    bindPayoutExports(readQuery);
  },
  readQuery,
  load(query) {
    // Set when the question goes out, not when its answer arrives, so that a period left
    // incomplete in the meantime falls back on the newest question.
    asked = query;
    return window.api.getSalesStats(query);
  },
  draw: render,
  showFailure: () => showNotice('salesStatsPage.loadError'),
});

/** While an own period lacks a day, the last complete period is asked for, with the other filters as they are now. */
function readQuery(): SalesStatsQuery {
  const query: SalesStatsQuery = {
    period: readValue('sales-stats-period'),
    agency: readValue('sales-stats-agency'),
    assetType: readValue('sales-stats-asset-type'),
    ...getCustomRange('sales-stats'),
  };
  const isComplete = query.period !== 'custom' || (query.from && query.to);
  // Replaces the period and both days together. If all was asked last and custom has just its
  // first day, this gives all with its null days, the same query as before unless another filter
  // has changed.
  return isComplete ? query : { ...query, period: asked.period, from: asked.from, to: asked.to };
}

function render(stats: SalesStats): void {
  const measure = getMeasure();
  // Goes by earnings, so sales that brought in nothing count as empty too. The negated comparison
  // also takes in NaN.
  const isEmpty = !(stats.kpis.earnings > 0);
  findElement('page-sales-stats').classList.toggle('is-empty', isEmpty);
  // The failure goes first: the old figures stay in view, and drawing them again must not wipe the
  // notice.
  showNotice(page.hasFailed() ? 'salesStatsPage.loadError' : isEmpty ? 'salesStatsPage.noData' : null);
  findElement('sales-stats-updated').textContent = `${tr('updated')} ${formatDate(stats.generatedAt, 'dateTime')}`;
  findElement('sales-stats-kpi-sales').textContent = formatNumber(stats.kpis.sales);
  findElement('sales-stats-kpi-earnings').textContent = formatMoney(stats.kpis.earnings);
  findElement('sales-stats-kpi-rpd').textContent = formatMoney(stats.kpis.rpd);

  for (const field of ['rpd', 'rpi'] as const) {
    // An empty list makes renderLine give the reason instead of drawing periods of zeros.
    drawNews(`sales-stats-${field}`, isEmpty ? [] : stats.trends, points => renderLine(field, points));
  }
  renderProducts(stats, measure);
  renderLicenses(stats, measure);
  renderUnattributed(stats);
  renderGeography(stats.countries, measure);
  drawNews('sales-stats-media', { items: stats.media, measure }, renderMedia);
  renderDimensions(stats, measure);
  renderBars('sales-stats-values', stats.saleValues, measure, { missing: tr('missingDownloads') });
  renderBars('sales-stats-fps', stats.fps, measure, { missing: tr('missingFps') });
  renderBars('sales-stats-duration', stats.duration, measure, { missing: tr('missingDuration') });
  renderBars('sales-stats-sizes', stats.fileSizes, measure, { missing: tr('missingFileSize') });
  for (const label of document.querySelectorAll<HTMLElement>('#page-sales-stats [data-coverage]')) {
    // The label names its figure in data-coverage, which has to be a key of coverages; with
    // another name the destructuring would throw.
    const { percent } = stats.coverages[label.dataset.coverage as keyof SalesStats['coverages']];
    label.textContent = `${tr('coverage')}: ${formatPercent(percent, 1)}`;
  }
}

function getMeasure(): Measure {
  return getChoice(findElement('sales-stats-measures'));
}

function renderProducts({ productTypes }: SalesStats, measure: Measure): void {
  // Sums before dividing, because RPDs can't be averaged: 10 sales for 5 and 1 sale for 100 give
  // 105 / 11 = 9.55, not the mean of 0.50 and 100.
  const all = productTypes.reduce((sum, { sales, earnings }) => (
    { label: '', sales: sum.sales + sales, earnings: sum.earnings + earnings }), { label: '', sales: 0, earnings: 0 });
  findElement('sales-stats-product-total').textContent = metricText(metricValue(all, measure), measure);
  renderBars('sales-stats-products', productTypes, measure, { missing: tr('missingDownloads') });
}

function renderLicenses({ agencies, filters, licensesByAgencyAndMedia: licenses }: SalesStats, measure: Measure): void {
  const list = findElement<HTMLSelectElement>('sales-stats-license-agency');
  offerAgencies(list, agencies);
  // The options have to be in place first, since a select can't take a value that none of them
  // has. Setting it from code fires no change event, so licenseAgency keeps the user's choice
  // while a filter stands in for it.
  list.value = filters.agency === 'all' ? licenseAgency : filters.agency;
  // One that the user doesn't have gives way to the first that the user has.
  syncAgencyDropdown(list);
  // Before the first login there is none to choose.
  list.hidden = !list.value;
  const media = syncMedia('license', filters);
  const missing = media === 'image' ? 'missingImageLicenses' : 'missingVideoLicenses';
  // An agency or medium without an entry gives an empty list, for which renderBars shows the
  // reason.
  renderBars('sales-stats-licenses', licenses[list.value as AgencyId]?.[media] ?? [], measure, {
    missing: list.value ? tr(missing, { agency: getAgencyName(list.value) }) : t('dashboard.trend.loginAgency'),
  });
}

function renderDimensions({ dimensionsByMedia, filters }: SalesStats, measure: Measure): void {
  const media = syncMedia('dimension', filters);
  const missing = tr(media === 'image' ? 'missingImageDimensions' : 'missingVideoDimensions');
  renderBars('sales-stats-dimensions', dimensionsByMedia[media], measure, { missing });
}

/** The medium of a card: that of the filters, which leave its switch nothing to choose, or its own. */
function syncMedia(card: 'license' | 'dimension', { assetType }: SalesStats['filters']): Media {
  const isFiltered = assetType !== 'all';
  // ai-video ends in video and counts as such; what doesn't end so counts as image. ownMedia is
  // left untouched, so the user's choice returns when the filter is back at all.
  const media = !isFiltered ? ownMedia[card] : assetType.endsWith('video') ? 'video' : 'image';
  const row = findElement(`sales-stats-${card}-media`);
  for (const button of row.querySelectorAll('button')) setDisabled(button, isFiltered);
  setChoice(row, media);
  return media;
}

function showNotice(key: string | null): void {
  const notice = findElement('sales-stats-notice');
  notice.hidden = key === null;
  notice.classList.toggle('notice--error', page.hasFailed());
  if (key === null) return;
  showText(findElement('sales-stats-notice-text'), key);
  // The first step belongs to the notice of no data. For a failure its place is emptied, as an
  // earlier notice may have filled it.
  findElement('sales-stats-first-step').replaceChildren(...(key === 'salesStatsPage.noData' ? createFirstStep() : []));
}
