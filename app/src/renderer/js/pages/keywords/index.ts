/*
 * Runs the keywords page: it turns the filter fields, the search, the sorting and the page number
 * into one query, loads the analysis for it and draws cloud, summary, table and months from the
 * same result. The table page and the sorting live here as module state, because no field holds
 * them. Controls change that state or a field first and then ask for a refresh, which reads
 * everything anew through `query`. Choosing a keyword in the cloud, the table or the months'
 * leaders ends in `selectKeyword`, which fills the seasonality and the details.
 */
import type { KeywordAnalysisResult, KeywordQuery, KeywordSort } from '../../../../shared/keywords.ts';
import { bindExports } from '../../controls/exportMenus.ts';
import { showFacts } from '../../controls/facts.ts';
import { bindFilters, getCustomRange } from '../../controls/filters.ts';
import { showPageMessage } from '../../controls/pageMessage.ts';
import { bindPager } from '../../controls/pager.ts';
import { bindSearch, getSearch, setSearch } from '../../controls/searchField.ts';
import type { Sorting } from '../../controls/table.ts';
import { explain } from '../../controls/tips.ts';
import { createElement, findElement, readValue } from '../../elements.ts';
import { formatDate, formatNumber } from '../../texts/formats.ts';
import { definePage } from '../definePage.ts';
import { bindCloud, renderCloud } from './cloud.ts';
import { bindDetails, showDetails, updateDetails } from './details.ts';
import { bindMonths, renderMonthly } from './months.ts';
import { bindSeasonality, loadSeasonality, updateSeasonality } from './seasonality.ts';
import { renderTable } from './table.ts';
import { tr } from './texts.ts';
import { bindThemes } from './themes.ts';

const DEFAULT_MINIMUM = 5;
/**
 * Bounds the number named in the help of the summary. The query sends the field's number without
 * this bound.
 */
const MOST_ASSETS = 1000;

/** What the table shows: an own period that lacks a day is not asked for yet. */
let asked: KeywordQuery = {};
/**
 * Sent with the query and lowered in `render` when the result has fewer pages.
 */
let tablePage = 1;
let sorting: Sorting = { column: 'earnings', direction: 'desc' };

const page = definePage<KeywordAnalysisResult, KeywordQuery>({
  name: 'keywords',
  // The cloud's words keep their distance from the background.
  redrawOn: ['lang', 'color-theme'],
  bind({ refresh, settle, redraw }) {
    bindCloud(async keyword => {
      // The search is set before the refresh, since the query reads it from the field. The season
      // and the details follow once the table's refresh is over.
      setSearch(findElement('keyword-search'), keyword);
      await refreshTable();
      selectKeyword(keyword);
    });
    bindMonths({ onYear: refresh, redraw });
    bindSeasonality();
    bindDetails(query, selectKeyword);
    bindThemes();
    bindFilters(findElement('keyword-filters'), changed => {
      // Choosing an own period fires a change before its days are filled in. A change to the
      // period or a day therefore waits until both days are there, while a change to another
      // filter refreshes at once.
      const isPeriod = changed.matches('#keyword-period, [type="date"]');
      const { salesPeriod, from, to } = query();
      if (!isPeriod || salesPeriod !== 'custom' || (from && to)) void refreshTable();
    });
    bindSearch(findElement('keyword-search'), refreshTable, { typingPauseMs: 250 });
    bindExports(findElement('keyword-export'), async () => {
      // `asked` is read only after the wait, so that a query which is still under way has its say
      // in what is exported.
      await settle();
      return window.api.exportKeywordAnalysis(asked);
    });
    bindPager(findElement('keyword-pager'), wanted => {
      // Refreshes directly, because `refreshTable` would set the wanted page back to 1.
      tablePage = wanted;
      void refresh();
    });
  },
  readQuery: query,
  async load(wanted) {
    // Remembered before the request goes out, so the export uses the very query that was sent and
    // not what the fields say by then.
    asked = wanted;
    const result = await window.api.getKeywordAnalysis(wanted);
    updateDetails();
    updateSeasonality();
    return result;
  },
  draw: render,
  showFailure: showState,
});

function query(): KeywordQuery {
  return {
    agency: 'all',
    media: 'all',
    cloudWeight: 'sales',
    salesPeriod: readValue('keyword-period'),
    ...getCustomRange('keyword'),
    uploadPeriod: readValue('keyword-upload-period'),
    status: readValue('keyword-status'),
    minimumAssets: readMinimum(),
    search: getSearch(findElement('keyword-search')),
    page: tablePage,
    pageSize: Number(readValue('keyword-rows')),
    leaderYear: readValue('keyword-leader-year'),
    sort: sorting.column as KeywordSort,
    direction: sorting.direction,
  };
}

/** Another choice of keywords begins with its first page. */
function refreshTable(): Promise<void> {
  tablePage = 1;
  return page.refresh();
}

function selectKeyword(keyword: string): void {
  loadSeasonality(keyword);
  showDetails(keyword);
}

function render(result: KeywordAnalysisResult): void {
  renderCloud(result.cloud);
  renderSummary(result.summary);
  // A result can have fewer pages than the one asked for: with page 7 wanted and 3 there, the next
  // query asks for page 3.
  tablePage = Math.min(tablePage, result.pagination.pageCount);
  const onOpen = ({ keyword }: { keyword: string }) => selectKeyword(keyword);
  renderTable(result, {
    sorting,
    onOpen,
    onSort(wanted) {
      // The new order is stored first, as `query` takes column and direction from it. Another
      // order also starts at page 1.
      sorting = wanted;
      void refreshTable();
    },
  });
  renderMonthly(result.monthly, onOpen);
  findElement('keyword-updated').textContent = `${tr('updated')} ${formatDate(result.generatedAt, 'dateTime')}`;
  showState();
}

function showState(): void {
  // Serves both after a drawing and after a failure: without a failure the text is empty, which
  // replaces an earlier error.
  showPageMessage(findElement('keyword-empty'), page.hasFailed() ? tr('loadError') : '', 'error');
}

function renderSummary({ assets, keywords, eligibleKeywords }: KeywordAnalysisResult['summary']): void {
  showFacts('keyword-summary', [
    { label: tr('assets'), value: [formatNumber(assets)] },
    { label: tr('uniqueKeywords'), value: [formatNumber(keywords)] },
    { label: tr('eligibleKeywords'), value: [formatNumber(eligibleKeywords)] },
  ]);
  // Picks the last fact, so the eligible keywords must stay at the end of the list above.
  const label = findElement('keyword-summary').querySelector<HTMLElement>('div:last-child > dt')!;
  label.append(' ', createElement('span', { className: 'help', ariaHidden: 'true' }, '?'));
  label.removeAttribute('title');
  // A `dt` takes no focus by itself. With a tab index the help can be reached by keyboard too.
  label.tabIndex = 0;
  explain(label, () => {
    // Reads the field when the tip's text is made, and keeps the number from 1 to 1000: 5000 is
    // told as 1000, and -3 as 1.
    const minimum = formatNumber(Math.min(Math.max(readMinimum(), 1), MOST_ASSETS));
    return { lines: [tr('eligibleKeywordsHelp', { minimum })] };
  });
}

function readMinimum(): number {
  // An empty field, a zero and text that is no number all give 5. Other numbers pass unchanged,
  // negative ones too.
  return Number(readValue('keyword-minimum')) || DEFAULT_MINIMUM;
}
