/*
 * Shows the figures of one chosen keyword in a panel: its facts, its earnings by agency, media and
 * upload year, and the keywords that go with it. bindDetails comes first, as it supplies the
 * page's filters and the listener for clicks. From then on showDetails remembers a keyword and
 * refreshes the part, whose query joins that keyword with the filters and whose answer goes to
 * renderDetails. A selected keyword of null stands for the closed panel, which an answer that
 * arrives late does not open again.
 */
import type { KeywordBreakdownRow, KeywordDetails, KeywordDetailsQuery, KeywordQuery } from '../../../../shared/keywords.ts';
import { createFact } from '../../controls/facts.ts';
import { createElement, createIcon, createSwatch, findElement, scrollToElement } from '../../elements.ts';
import { showMessage } from '../../shell/toasts.ts';
import { t } from '../../shell/translations.ts';
import { formatMoney, formatNumber, formatPercent } from '../../texts/formats.ts';
import { definePart } from '../definePage.ts';
import { tr } from './texts.ts';

/**
 * Further rows of a breakdown are left out, without a sum for the rest.
 */
const MOST_ROWS = 8;

let selected: string | null = null;
/** What the page's filters choose. */
let readFilters = (): KeywordQuery => ({});
/**
 * True from the choice of a keyword until its figures are first drawn. The page scrolls to the
 * panel then, but not when a filter changes the figures of an open one.
 */
let isNew = false;
/** What the keyboard goes back to when the panel is closed. */
let opener: Element | null = null;

const details = definePart<KeywordDetails | null, KeywordDetailsQuery>({
  name: 'keywords',
  area: 'keyword-details',
  // An answer for other items than the filters choose by now is asked for again; what is shown already stays.
  readQuery: () => (selected === null ? null : { ...readFilters(), keyword: selected }),
  load: query => window.api.getKeywordDetails(query),
  draw: renderDetails,
  // A message apart from the panel, so the figures that are already there need not make room for
  // it.
  showFailure: () => showMessage(tr('loadError'), 'error'),
});

/** Shows a keyword's figures among the items that the filters choose. */
export function showDetails(keyword: string): void {
  selected = keyword;
  isNew = true;
  // Taken now, while the focus is still on what the user chose; the answer comes later, when it
  // may have moved.
  opener = document.activeElement;
  void details.refresh();
}

/** For every change of the table's figures, which the open panel must not contradict. */
export function updateDetails(): void {
  void details.refresh();
}

/** The panel calls `onSelect` for a keyword that goes with the shown one. */
export function bindDetails(readQuery: () => KeywordQuery, onSelect: (keyword: string) => void): void {
  readFilters = readQuery;
  // One listener on the panel outlives its content, which every drawing replaces. A related
  // keyword's button carries the keyword as its value; the closing button is known by its name.
  findElement('keyword-details').addEventListener('click', ({ target }) => {
    const button = (target as Element).closest('button');
    if (button?.name === 'close') close();
    else if (button) onSelect(button.value);
  });
}

function close(): void {
  selected = null;
  // Hidden at once and without a read. The old content stays in the element until the next
  // drawing.
  findElement('keyword-details').hidden = true;
  // The opener may have left the page in the meantime, for example when its list was drawn anew;
  // the focus is then left where it is.
  if (opener?.isConnected) (opener as HTMLElement).focus({ preventScroll: true });
}

function renderDetails(shown: KeywordDetails | null): void {
  const panel = findElement('keyword-details');
  panel.hidden = !shown || selected === null;
  // Leaves isNew as it is, so the scrolling waits for the first answer that has figures.
  if (!shown || selected === null) return;
  const { metric, byAgency, byMedia, byUploadYear, related } = shown;
  panel.replaceChildren(
    createHeading(metric.keyword),
    createElement('dl', { className: 'facts' }, ...[
      [tr('assets'), formatNumber(metric.assets)],
      [tr('soldAssets'), formatNumber(metric.soldAssets)],
      [tr('soldPercent'), formatPercent(metric.soldPercent, 1)],
      [tr('downloads'), formatNumber(metric.downloads)],
      [tr('earnings'), formatMoney(metric.earnings)],
      ['RPD', formatMoney(metric.rpd)],
      [tr('epadShort'), formatDaily(metric)],
    ].map(([label, value]) => createFact({ label: label!, value: [value!] }))),
    createElement('div', { className: 'keyword-breakdowns' },
      createBreakdown(tr('byAgency'), byAgency, ({ label }) => label, true),
      createBreakdown(tr('byMedia'), byMedia, ({ key }) => tr(key.replace('-', ''))),
      createBreakdown(tr('byUploadYear'), byUploadYear, ({ key, label }) => (key === 'unknown' ? tr(key) : label))),
    createElement('h3', {}, tr('combinations')),
    createElement('p', { className: 'field-help' }, tr('combinationsSubtitle')),
    createElement('div', { className: 'chips' }, ...(related.length === 0 ? [tr('notAvailable')] : related.map(other => (
      createElement('button', { type: 'button', className: 'badge', value: other.keyword },
        other.keyword, ' ', createElement('small', {}, formatDaily(other))))))));
  if (isNew) scrollToElement(panel, 'start');
  isNew = false;
}

function createHeading(keyword: string): HTMLElement {
  return createElement('header', { className: 'panel-bar' },
    createElement('div', { className: 'panel-title' },
      createElement('p', { className: 'eyebrow' }, tr('selectedKeyword')),
      createElement('h2', { id: 'keyword-details-title' }, keyword)),
    createElement('button', {
      type: 'button', name: 'close', className: 'button button--ghost button--icon button--small',
      ariaLabel: t('settings.close'),
    }, createIcon('close')));
}

function createBreakdown(
  title: string, rows: KeywordBreakdownRow[], getLabel: (row: KeywordBreakdownRow) => string, isByAgency = false,
): HTMLElement {
  // Takes the rows in the order in which they come, without sorting them. The key, not the label,
  // chooses the colour of an agency's swatch.
  const lines = rows.slice(0, MOST_ROWS).map(row => {
    const swatch = isByAgency ? [createSwatch(`agency-${row.key}`)] : [];
    return createElement('div', {},
      createElement('dt', {}, ...swatch, getLabel(row)),
      createElement('dd', {}, formatMoney(row.earnings)), createElement('dd', {}, formatDaily(row)));
  });
  return createElement('section', {}, createElement('h3', {}, title),
    lines.length > 0 ? createElement('dl', { className: 'pairs' }, ...lines) : tr('notAvailable'));
}

/**
 * Earnings for one file and one day can be far below a cent: 0.001234 would read as nothing with
 * two decimals.
 */
function formatDaily({ earningsPerAssetDay }: { earningsPerAssetDay: number }): string {
  return formatMoney(earningsPerAssetDay, { decimals: 6 });
}
