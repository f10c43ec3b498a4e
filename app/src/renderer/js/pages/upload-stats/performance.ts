/*
 * Draws the table that compares upload periods by what their uploads have sold and earned since.
 * renderPerformance finds the best earnings per upload first, because the bars of that column are
 * measured against it, then hands rows and column definitions to drawTable. Each column writes its
 * own cell from a row, and the numeric ones share a small builder.
 */
import type { UploadPerformanceRow, UploadPerformanceTable } from '../../../../shared/uploadStats.ts';
import { createMeter } from '../../charts/lengths.ts';
import { type Column, drawTable } from '../../controls/table.ts';
import { createElement, findElement } from '../../elements.ts';
import { formatMoney, formatNumber, formatPercent } from '../../texts/formats.ts';
import { formatBucket, tr } from './texts.ts';

/** More rows than these scroll in the panel. */
const MOST_WITHOUT_SCROLLING = 12;

/** How the uploads of each period have sold since. The two columns that say whether they paid off have bars. */
export function renderPerformance({ rows }: UploadPerformanceTable): void {
  // The bar of the best period is full and the others are shares of it: with a best of 5, a period
  // that earns 2 per upload gets a bar of 40.
  const best = Math.max(...rows.map(({ earningsPerUpload }) => earningsPerUpload));
  const frame = findElement('upload-performance');
  // The second argument sets the class either way, so a shorter table drawn later loses it again.
  // 12 rows do not scroll, 13 do.
  frame.classList.toggle('is-long', rows.length > MOST_WITHOUT_SCROLLING);
  // Builds a numeric column; the name doubles as the translation key of its heading.
  const column = (
    name: string, help: string, write: (row: UploadPerformanceRow) => Node | string, look = '',
  ): Column<UploadPerformanceRow> => (
    { name, heading: tr(name), help: tr(help), isNumber: true, look, createContent: write });
  drawTable(frame, {
    rows,
    empty: tr('noPerformanceData'),
    columns: [
      {
        name: 'uploadPeriod',
        heading: tr('uploadPeriod'),
        help: tr('uploadPeriodHelp'),
        look: 'is-sum',
        createContent: ({ period }) => performancePeriodLabel(period),
      },
      column('uploaded', 'uploadedHelp', ({ uploaded }) => formatNumber(uploaded)),
      column('soldShort', 'soldAtLeastOnceHelp', ({ sold }) => formatNumber(sold)),
      column('soldPercent', 'soldPercentHelp', ({ soldPercent }) => (
        createElement('span', {}, createMeter(soldPercent), formatPercent(soldPercent, 1))), 'has-meter is-up'),
      column('medianDailyEarningsShort', 'medianDailyEarningsHelp', ({ medianDailyEarningsPerSoldAsset: median }) => (
        formatMoney(median, { decimals: median !== null && median < 0.01 ? 4 : 2 }))),
      column('downloads', 'downloadsHelp', ({ downloads }) => formatNumber(downloads)),
      column('downloadsPerAssetShort', 'downloadsPerAssetHelp', ({ downloadsPerUpload }) => (
        formatNumber(downloadsPerUpload, 2))),
      column('earnings', 'earningsHelp', ({ earnings }) => formatMoney(earnings), 'is-up'),
      column('earningsPerAsset', 'earningsPerAssetHelp', ({ earningsPerUpload }) => (
        createElement('span', {}, createMeter((earningsPerUpload / best) * 100), formatMoney(earningsPerUpload))
      ), 'has-meter'),
    ],
  });
}

/** A month, or a year with its half or quarter. */
function performancePeriodLabel(period: string): string {
  // Four digits, a hyphen and two digits are a month. Anything else only has its first hyphen
  // replaced, so 2024-Q1 becomes 2024 · Q1.
  return /^\d{4}-\d\d$/.test(period) ? formatBucket(period, 'month') : period.replace('-', ' · ');
}
