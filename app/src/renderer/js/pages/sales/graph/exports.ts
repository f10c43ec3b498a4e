import type { SalesExportPayload } from '../../../../../shared/sales.ts';
import { saveImagePdf, savePicture } from '../../../exports/output.ts';
import { t } from '../../../shell/translations.ts';
import { formatChange } from '../../../texts/formats.ts';
import { metricLabel, metricValue } from '../labels.ts';
import { type GraphAnswer, getDrawnSeries, pointChangePercent, readLook } from './answer.ts';
import { summarizeFilters } from './footer.ts';
import { chartDateLabel } from './formatting.ts';
import { createExportPicture } from './picture.ts';
import { listMetrics } from './pointTip.ts';
import { getPeriodCells, getPeriodHeadings, readTable } from './table.ts';

export type ExportFormat = 'csv' | 'pdf' | 'png' | 'svg';

const PICTURE_NAME = 'sales-analytics';
const PNG_SCALE = 2;

/** On paper the table has the same colours whatever the theme. */
const salesTablePdfColors = {
  text: '#292724', secondary: '#665f58', border: '#dedbd6', success: '#23885e', danger: '#c54550',
};

export async function exportAnalyticsGraph(answer: GraphAnswer, format: ExportFormat): Promise<void> {
  if (answer.mode === 'table') await saveTable(createTableExport(answer, format === 'pdf' ? 'pdf' : 'csv'));
  else if (format === 'csv') await saveTable(createGraphExport(answer));
  else if (format === 'pdf') await saveImagePdf(await createExportPicture(answer), PICTURE_NAME);
  else await savePicture(await createExportPicture(answer), format, PICTURE_NAME, PNG_SCALE);
}

/** The points of the drawn series, one below the other. */
function createGraphExport(answer: GraphAnswer): SalesExportPayload {
  const look = readLook(answer);
  const metrics = listMetrics(look.primaryMetric, look.secondaryMetric);
  const isComparison = answer.mode === 'compare';
  const series = getDrawnSeries(answer, look);
  return {
    format: 'csv',
    title: 'veltrane-sales-analytics',
    period: summarizeFilters(answer),
    headers: [
      t('sales.period'), t('sales.series'), ...metrics.map(metricLabel),
      ...(isComparison ? [] : [t('sales.vsPreviousPoint')]),
    ],
    rows: series.flatMap(({ name, points }) => points.map((point, index) => [
      chartDateLabel(point, answer.data.granularity, isComparison),
      name,
      ...metrics.map(metric => point[metric]),
      ...(isComparison ? [] : [pointChangePercent(point[look.primaryMetric], points[index - 1]?.[look.primaryMetric])]),
    ])),
  };
}

/** As on the page; a CSV file has plain amounts to calculate with. */
function createTableExport(answer: GraphAnswer, format: 'csv' | 'pdf'): SalesExportPayload {
  const { series, options, rows } = readTable(answer);
  const { metric, changeBasis, isMonthly } = options;
  const periodHeadings = getPeriodHeadings(options);
  const names = [...series.map(({ name }) => name), t('sales.total')];
  const step = changeBasis ? 2 : 1;
  const columns = names.map((_, index) => periodHeadings.length + index * step);
  return {
    format,
    title: 'sales-table',
    heading: t('page.sales.title'),
    period: summarizeFilters(answer),
    headers: [...periodHeadings, ...names.flatMap(name => (changeBasis ? [name, '%'] : [name]))],
    rows: rows.map(row => [
      ...getPeriodCells(row),
      ...row.values.flatMap((value, index) => {
        const amount = format === 'pdf' ? metricValue(metric, value) : value;
        const change = row.changes[index]!;
        return changeBasis ? [amount, change === null ? '' : formatChange(change)] : [amount];
      }),
    ]),
    tablePdf: true,
    monthlyTable: isMonthly,
    valueColumns: columns,
    percentColumns: changeBasis ? columns.map(column => column + 1) : [],
    yearTotalRows: rows.flatMap(({ isYearTotal }, index) => (isYearTotal ? [index] : [])),
    tableColors: salesTablePdfColors,
  };
}

/** A sum of floating-point amounts can be 1764.2999999999981, which a file would show. */
function saveTable(table: SalesExportPayload): Promise<unknown> {
  const rows = table.rows.map(row => row.map(cell => (typeof cell === 'number' ? Number(cell.toFixed(6)) : cell)));
  return window.api.exportSales2History({ ...table, rows });
}
