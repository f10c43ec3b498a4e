/*
 * Shows how a keyword sells over the months of the year: a row of tinted cells, a few insights
 * and, on demand, the same cells for each past year. The field in the form is the source of truth
 * for the keyword: callers write it there through `loadSeasonality`, and the part reads it back
 * when it builds its query. Answers are checked against the field again before they are drawn, as
 * it may have changed in the meantime. Either the result or the hint for an empty field is
 * visible.
 */
import type {
  KeywordSeasonality, KeywordSeasonalityQuery, KeywordSeasonMetric, SeasonalityMonth,
} from '../../../../shared/keywords.ts';
import { bindChoice, getChoice } from '../../controls/choice.ts';
import { showFacts } from '../../controls/facts.ts';
import { bindFilters } from '../../controls/filters.ts';
import { getSearch, setSearch } from '../../controls/searchField.ts';
import { explain } from '../../controls/tips.ts';
import { createElement, findElement, readValue } from '../../elements.ts';
import { showMessage } from '../../shell/toasts.ts';
import { formatDate, formatMoney, formatMonthName, formatNumber } from '../../texts/formats.ts';
import { definePart } from '../definePage.ts';
import { getLevel } from './months.ts';
import { tr } from './texts.ts';

const LEVELS = 8;

/**
 * Outlives a change of keyword, so an opened history stays open for the next one.
 */
let isHistoryShown = false;

const season = definePart<KeywordSeasonality, KeywordSeasonalityQuery>({
  name: 'keywords',
  area: 'keyword-season-result',
  readQuery: () => {
    // An empty field gives null instead of a query, as there is no keyword to ask about.
    const keyword = getSearch(findField());
    return keyword === '' ? null : {
      keyword,
      agency: readValue('keyword-season-agency'),
      media: readValue('keyword-season-media'),
      metric: getChoice<KeywordSeasonMetric>(findElement('keyword-season-metric')),
    };
  },
  load: query => window.api.getKeywordSeasonality(query),
  draw: renderSeasonality,
  showFailure() {
    // The old result stays when it belongs to the keyword in the field, for example after a failed
    // change of metric. Without data, or with data of another keyword, it is hidden.
    showMessage(tr('loadError'), 'error');
    // Another keyword's season would pass for that of the one in the field.
    if (season.getData()?.keyword !== getSearch(findField())) showResult(false);
  },
});

export function bindSeasonality(): void {
  const form = findElement('keyword-season-form');
  // Takes the trimmed text and hands it on, which also writes it back into the field.
  const ask = () => loadSeasonality(findField().value.trim());
  form.addEventListener('submit', event => {
    // Without this the browser would submit the form itself and leave the page.
    event.preventDefault();
    ask();
  });
  bindFilters(form, ask);
  bindChoice(findElement('keyword-season-metric'), ask);
  findElement('keyword-season-history-toggle').addEventListener('click', () => {
    isHistoryShown = !isHistoryShown;
    // The data holds the history already, so a redraw is enough and nothing is loaded.
    season.redraw();
  });
}

/** The page's other figures are new: an update can have brought sales. */
export function updateSeasonality(): void {
  // Only a season that was loaded before is read again, and only while the form asks for nothing
  // new. A keyword that is still being typed is thus not sent off by a refresh of the page.
  if (season.getData() && !season.hasNewQuery()) void season.refresh();
}

export function loadSeasonality(keyword: string): void {
  // The field comes first, because the query is read from it. An empty keyword hides the result
  // and loads nothing.
  setSearch(findField(), keyword);
  if (keyword === '') showResult(false);
  else void season.refresh();
}

function renderSeasonality({ keyword, metric, months, history, ...insights }: KeywordSeasonality): void {
  // The field may have been emptied since, or hold a keyword that could not be read.
  if (getSearch(findField()) !== keyword) return;
  showResult(true);
  // At least 1, which avoids a division by zero in a year without sales. It also means that small
  // rates are measured against 1: a greatest rate of 0.4 gives 0.4 × 8 = 3.2 and so level 4, not
  // 8.
  const most = Math.max(...months.map(month => month[metric]), 1);
  findElement('keyword-season-months').replaceChildren(...months.map(month => (
    createCell(month, metric, most, formatMonthName(month.month), createElement('strong', {}, seasonValue(month, metric))))));

  const { matchedAssets, seasonStart, peakMonth, recommendedUploadMonth, firstSale } = insights;
  // Months count from 0, so the test is for null: January must not read as not available.
  const nameMonth = (month: number | null) => (month === null ? tr('notAvailable') : formatMonthName(month, 'long'));
  showFacts('keyword-season-insights', [
    { label: tr('matchedAssets'), value: [formatNumber(matchedAssets)] },
    { label: tr('seasonStarts'), value: [nameMonth(seasonStart)] },
    { label: tr('peakMonth'), value: [nameMonth(peakMonth)] },
    { label: tr('uploadBy'), value: [createElement('span', { className: 'is-advice' }, nameMonth(recommendedUploadMonth))] },
    { label: tr('firstSale'), value: [firstSale === null ? tr('notAvailable') : formatDate(firstSale)] },
  ]);

  const toggle = findElement('keyword-season-history-toggle');
  toggle.textContent = tr(isHistoryShown ? 'hideHistory' : 'showHistory');
  toggle.ariaExpanded = String(isHistoryShown);
  const grid = findElement('keyword-season-history');
  grid.hidden = !isHistoryShown;
  // The cells of a hidden history are not built. The toggle redraws, which makes them when they
  // are wanted.
  if (isHistoryShown) grid.replaceChildren(...createHistory(history, metric));
}

function createHistory(history: KeywordSeasonality['history'], metric: KeywordSeasonMetric): HTMLElement[] {
  // One greatest value for all years together, so that the same tint means the same amount in
  // every row. With a greatest value per year, a weak year would look as strong as a good one.
  const most = Math.max(...history.flatMap(({ months }) => months.map(month => month[metric])), 1);
  const names = Array.from({ length: 12 }, (_, month) => createElement('small', {}, formatMonthName(month)));
  return [
    createElement('div', {}, createElement('span'), createElement('div', { className: 'months' }, ...names)),
    ...history.map(({ year, months }) => createElement('div', {},
      createElement('strong', {}, String(year)),
      createElement('div', { className: 'months' }, ...months.map(month => (
        createCell(month, metric, most, createElement('small', {}, seasonValue(month, metric)))))))),
  ];
}

function createCell(
  month: SeasonalityMonth, metric: KeywordSeasonMetric, most: number, ...content: (Node | string)[]
): HTMLElement {
  // The tint follows the chosen metric alone, while the tip lists all the figures of the month.
  const cell = createElement('div', { className: `heat-${getLevel(month[metric], most, LEVELS)}` }, ...content);
  explain(cell, () => seasonTip(month));
  return cell;
}

function seasonValue(month: SeasonalityMonth, metric: KeywordSeasonMetric): string {
  // Rates get two decimals, as whole numbers would hide most of their differences. The other
  // counts get none.
  if (metric !== 'earnings') return formatNumber(month[metric], metric === 'rate' ? 2 : 0);
  // A cell has no room for the cents of hundreds of dollars: the tip tells them.
  return formatMoney(month.earnings, { isNarrow: true, decimals: month.earnings < 100 ? 2 : 0 });
}

function seasonTip(month: SeasonalityMonth) {
  return {
    title: formatMonthName(month.month, 'long'),
    lines: [
      { label: tr('downloads'), value: formatNumber(month.downloads) },
      { label: tr('earnings'), value: formatMoney(month.earnings) },
      { label: tr('soldAssets'), value: formatNumber(month.soldAssets) },
      { label: tr('assetsOnline'), value: formatNumber(month.assetsOnline) },
      { label: tr('salesRate'), value: formatNumber(month.rate, 2) },
    ],
  };
}

function showResult(isShown: boolean): void {
  // Both are set together, so the result and the hint never show side by side.
  findElement('keyword-season-result').hidden = !isShown;
  findElement('keyword-season-empty').hidden = isShown;
}

function findField(): HTMLInputElement {
  return findElement<HTMLInputElement>('keyword-season-keyword');
}
