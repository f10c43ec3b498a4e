/*
 * Draws the table of keywords with its count and pager, and supplies the columns that the months'
 * leaders use as well. The two tables differ in one column, which each caller passes in, and in
 * the help on how assets are counted. Sorting and opening a row are left to the callbacks of the
 * caller.
 */
import type { KeywordAnalysisResult, KeywordFigures, KeywordMetric, KeywordSort } from '../../../../shared/keywords.ts';
import { createMeter } from '../../charts/lengths.ts';
import { showPager } from '../../controls/pager.ts';
import { type Column, drawTable, type Sorting } from '../../controls/table.ts';
import { createElement, findElement } from '../../elements.ts';
import { formatMoney, formatNumber, formatPercent } from '../../texts/formats.ts';
import { keyFor } from '../../texts/plurals.ts';
import { drawNews } from '../drawNews.ts';
import { tr } from './texts.ts';

/**
 * Leaves out the one figure that the months' leaders need not have, so rows of both tables fit the
 * shared columns.
 */
type Row = Omit<KeywordFigures, 'earningsPerAssetDay'> & { keyword: string; agencies: number };

interface TableActions {
  sorting: Sorting;
  onSort(sorting: Sorting): void;
  onOpen(row: Row): void;
}

export function renderTable({ rows, pagination }: KeywordAnalysisResult, actions: TableActions): void {
  // Rows and sorting go along as what this drawing depends on. The count and the pager below stand
  // outside the callback and are written on each call.
  drawNews('keyword-table', { rows, sorting: actions.sorting }, () => drawTable<KeywordMetric>(findElement('keyword-table'), {
    ...actions,
    rows,
    empty: tr('noData'),
    columns: createColumns(rows, {
      name: 'earningsPerAssetDay', heading: tr('epadShort'), isNumber: true,
      // Six decimals keep tiny amounts apart: 0.0004 would be zero with two.
      createContent: row => formatMoney(row.earningsPerAssetDay, { decimals: 6 }),
    }),
  }));
  // The page number comes from the result rather than from the request, so the pager names the
  // page whose rows are shown.
  const { page, pageCount, total } = pagination;
  findElement('keyword-result-count').textContent = `${formatNumber(total)} ${tr(keyFor('keywordsLower', total))}`;
  const label = tr('pageOf', { page: formatNumber(page), total: formatNumber(pageCount) });
  showPager(findElement('keyword-pager'), { page, pages: pageCount, label });
}

/**
 * The columns of this table and of the months' leaders. Each measures what an item brings in its own way: `perAsset`.
 * `assetsHelp` says how the items are counted.
 */
export function createColumns<Shown extends Row>(
  rows: readonly Shown[], perAsset: Column<Shown>, assetsHelp?: string,
): Column<Shown>[] {
  // The greatest earnings among the given rows, not among all keywords. The meters therefore
  // compare the rows of one page: 50 beside a greatest of 200 fills 25 percent.
  const most = Math.max(...rows.map(({ earnings }) => earnings));
  // The name must be a `KeywordSort`, since a click on the heading sends it back as the order to
  // sort by.
  const column = (name: KeywordSort, heading: string, write: (row: Shown) => Node | string, look = ''): Column<Shown> => (
    { name, heading, isNumber: true, look, createContent: write });
  // The order here is the order on the screen. `perAsset` has its place between the earnings per
  // download and the agencies in both tables.
  return [
    {
      name: 'keyword', heading: tr('keyword'), fixed: 'is-fixed',
      createContent: ({ keyword }) => createElement('span', { className: 'keyword-name', title: keyword }, keyword),
    },
    { ...column('assets', tr('assets'), ({ assets }) => formatNumber(assets)), help: assetsHelp },
    { ...column('soldAssets', tr('soldShort'), ({ soldAssets }) => formatNumber(soldAssets)), help: assetsHelp },
    column('soldPercent', tr('soldPercent'), ({ soldPercent }) => formatPercent(soldPercent, 1)),
    column('downloads', tr('downloads'), ({ downloads }) => formatNumber(downloads)),
    column('earnings', tr('earnings'), ({ earnings }) => (
      createElement('span', {}, createMeter((earnings / most) * 100), formatMoney(earnings))), 'is-sum is-up has-meter'),
    column('rpd', 'RPD', ({ rpd }) => formatMoney(rpd)),
    perAsset,
    column('agencies', tr('agencies'), ({ agencies }) => formatNumber(agencies)),
  ];
}
