/*
 * Saves what the graph shows: in table mode as a CSV or PDF table, otherwise the drawn series as
 * CSV rows, a PDF or a picture. Both kinds of table are filled from columns and rows and leave
 * through saveTable, which rounds their numbers on the way. PDF and picture files of the graph
 * share one export picture instead.
 */
import { type FileColumn, fillTable } from '../../../../../shared/fileTable.ts';
import { type SalesAnalyticsPoint, type SalesExportPayload, pointChangePercent } from '../../../../../shared/sales.ts';
import { saveImagePdf, savePicture } from '../../../exports/output.ts';
import { t } from '../../../shell/translations.ts';
import { metricLabel } from '../labels.ts';
import { type GraphAnswer, getDrawnSeries, readLook } from './answer.ts';
import { summarizeFilters } from './footer.ts';
import { chartDateLabel } from './formatting.ts';
import { createExportPicture } from './picture.ts';
import { listMetrics } from './pointTip.ts';
import { readTable } from './table.ts';
import type { SalesColumn } from './tableColumns.ts';

export type ExportFormat = 'csv' | 'pdf' | 'png' | 'svg';

/** A row of the graph's file. */
interface SeriesPoint {
  name: string;
  point: SalesAnalyticsPoint;
  /**
   * Undefined for the first point of a series.
   */
  previous: SalesAnalyticsPoint | undefined;
}

const PICTURE_NAME = 'sales-analytics';
const PNG_SCALE = 2;

/** On paper the table has the same colours whatever the theme. */
const salesTablePdfColors = {
  text: '#292724', secondary: '#665f58', border: '#dedbd6', success: '#23885e', danger: '#c54550',
};

export async function exportAnalyticsGraph(answer: GraphAnswer, format: ExportFormat): Promise<void> {
  // The table mode is settled first: it has no picture, so any format other than PDF becomes CSV
  // there.
  if (answer.mode === 'table') await saveTable(createTableExport(answer, format === 'pdf' ? 'pdf' : 'csv'));
  else if (format === 'csv') await saveTable(createGraphExport(answer));
  else if (format === 'pdf') await saveImagePdf(await createExportPicture(answer), PICTURE_NAME);
  else await savePicture(await createExportPicture(answer), format, PICTURE_NAME, PNG_SCALE);
}

/** The points of the drawn series, one below the other. */
function createGraphExport(answer: GraphAnswer): SalesExportPayload {
  const look = readLook(answer);
  const isComparison = answer.mode === 'compare';
  const columns: FileColumn<SeriesPoint, string | number | null>[] = [
    { heading: t('sales.period'), getCell: ({ point }) => chartDateLabel(point, answer.data.granularity, isComparison) },
    { heading: t('sales.series'), getCell: ({ name }) => name },
    ...listMetrics(look.primaryMetric, look.secondaryMetric).map(metric => (
      { heading: metricLabel(metric), getCell: ({ point }: SeriesPoint) => point[metric] })),
  ];
  // Only outside a comparison does a row also tell its change from the point before, always in the
  // primary metric, even when a second one has a column.
  if (!isComparison) {
    columns.push({
      heading: t('sales.vsPreviousPoint'),
      getCell: ({ point, previous }) => pointChangePercent(point[look.primaryMetric], previous?.[look.primaryMetric]),
    });
  }
  // The previous point is looked up within its own series, so the first row of the second agency
  // isn't measured against the last row of the first. Series that are switched off in the legend
  // are missing here as well, as they are in the graph.
  const rows = getDrawnSeries(answer, look).flatMap(({ name, points }) => (
    points.map((point, index): SeriesPoint => ({ name, point, previous: points[index - 1] }))));
  return {
    format: 'csv',
    title: 'brindlemark',
    period: summarizeFilters(answer),
    ...fillTable(columns, rows, 'csv'),
  };
}

/** As on the page; a CSV file has plain amounts to calculate with. */
function createTableExport(answer: GraphAnswer, format: 'csv' | 'pdf'): SalesExportPayload {
  const { columns, rows } = readTable(answer);
  // Places count from 0: if the second and third of four columns are amounts, the result is [1,
  // 2]. A column of another kind adds an empty list, which flatMap drops.
  const placesOf = (kind: SalesColumn['kind']) => columns.flatMap((column, place) => (column.kind === kind ? [place] : []));
  return {
    format,
    title: 'sales-table',
    heading: t('page.sales.title'),
    period: summarizeFilters(answer),
    ...fillTable(columns, rows, format),
    tablePdf: true,
    monthlyTable: columns.some(({ merged }) => merged),
    valueColumns: placesOf('amount'),
    percentColumns: placesOf('change'),
    yearTotalRows: rows.flatMap(({ isYearTotal }, index) => (isYearTotal ? [index] : [])),
    tableColors: salesTablePdfColors,
  };
}

/** A sum of floating-point amounts can be 1764.2999999999981, which a file would show. */
function saveTable(table: SalesExportPayload): Promise<unknown> {
  // Six decimals remove the noise and keep small amounts: 1764.2999999999981 becomes 1764.3.
  // Number turns the text of toFixed back into a number, without trailing zeros; cells that aren't
  // numbers pass unchanged.
  const rows = table.rows.map(row => row.map(cell => (typeof cell === 'number' ? Number(cell.toFixed(6)) : cell)));
  // The rounded rows replace those of a copy, so the table that was passed in keeps its own.
  return window.api.exportSales2History({ ...table, rows });
}
