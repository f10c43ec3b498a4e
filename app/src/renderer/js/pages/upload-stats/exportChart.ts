/*
 * Turns a chart of the page into a picture with heading, drawing and legend, and saves it in the
 * requested format. The caption comes from the report and the current filter choices, the drawing
 * from the same render functions that the page uses. Widths and heights are added up from the
 * constants here, so the picture grows with the rows of its legend.
 */
import type { UploadStatsReport } from '../../../../shared/uploadStats.ts';
import { findElement, readChoice } from '../../elements.ts';
import { readSeriesColour, readThemeColour } from '../../exports/colours.ts';
import { copyMainChart } from '../../exports/copyDrawing.ts';
import { drawHeading, readBrandMark } from '../../exports/heading.ts';
import { type PictureLegendEntry, drawLegendEntry, layOutLegend } from '../../exports/legend.ts';
import { saveChart } from '../../exports/output.ts';
import { type Picture, composePicture, placeDrawing } from '../../exports/picture.ts';
import { MEDIA_COLOURS, isTypeHidden, listContentTypes, renderContentChart } from './contentChart.ts';
import { hiddenMain, isCumulative, renderMainChart } from './mainChart.ts';
import { mediaLabel, metricLabel, tr } from './texts.ts';

type ChartName = 'main' | 'content';

interface Caption {
  title: string;
  /** The choices that the chart answers to. */
  subtitle: string[];
  legend: PictureLegendEntry[];
}

/**
 * Names of the saved files, without an extension.
 */
const NAMES = { main: 'upload-history', content: 'content-uploaded-over-time' };

const LEAST_WIDTH = 1000;
const MARGIN = 42;
const CHART_TOP = 126;
const LEGEND_ROW = 28;
const MOST_LEGEND_COLUMNS = 4;
const FADED = 0.45;

export async function exportUploadChart(report: UploadStatsReport, chart: ChartName, format: string): Promise<void> {
  // The mark is awaited before prepareChartExport is called. That function has no pause of its
  // own, so caption and drawing are taken from the page at one moment.
  await saveChart(prepareChartExport(report, chart, await readBrandMark()), NAMES[chart], format);
}

/** The chart as the page shows it, between what it is about and its legend. */
export function prepareChartExport(report: UploadStatsReport, chart: ChartName, mark: string | null): Picture {
  const { title, subtitle, legend } = chart === 'main' ? captionHistory(report) : captionContent(report);
  const svg = findElement<SVGSVGElement>(`upload-${chart}-chart`);
  const { width: shownWidth, height: chartHeight } = svg.viewBox.baseVal;
  // A chart that is narrower on the page is drawn wider here; its height stays.
  const width = Math.max(shownWidth, LEAST_WIDTH);
  const drawing = copyMainChart(svg, { width, height: chartHeight }, () => (
    chart === 'main' ? renderMainChart(report.main) : renderContentChart(report.content)));
  const legendTop = CHART_TOP + chartHeight + 11;
  const { points, height: legendHeight } = layOutLegend(legend, {
    left: MARGIN, right: width - MARGIN, top: legendTop, rowHeight: LEGEND_ROW,
    columns: Math.min(legend.length, MOST_LEGEND_COLUMNS),
  });
  // A content chart 340 high with one legend row of 28 gives 126 + 340 + 11 + 28 + 37 = 542.
  return composePicture(width, legendTop + legendHeight + 37, [
    ...drawHeading(width, title, subtitle.join(' · '), mark),
    placeDrawing(drawing, { x: 0, y: CHART_TOP, width, height: chartHeight }),
    ...points.map((point, index) => drawLegendEntry(point, legend[index]!)),
  ]);
}

function captionHistory({ main }: UploadStatsReport): Caption {
  return {
    title: tr('historyTitle'),
    subtitle: [
      tr('historySubtitle'), readChoice('upload-main-period'), readChoice('upload-main-agency'),
      tr(isCumulative() ? 'cumulativeBars' : 'stackedBars'),
    ],
    legend: main.series.map(({ id, name }) => (
      { label: name, colour: readSeriesColour(`agency-${id}`), opacity: hiddenMain.has(id) ? FADED : 1 })),
  };
}

function captionContent({ content }: UploadStatsReport): Caption {
  const { metric, period, start, end } = content;
  // Hidden types stay in the legend but faded, so that the picture tells what its bars leave out.
  const types = listContentTypes(content).map((type): PictureLegendEntry => (
    { label: mediaLabel(type), colour: readSeriesColour(MEDIA_COLOURS[type]), opacity: isTypeHidden(type) ? FADED : 1 }));
  // The days of an own period come from the answer and not from the input fields, so they are the
  // ones the chart was drawn for.
  return {
    title: tr('contentTitle'),
    subtitle: [
      tr('contentSubtitle'), readChoice('upload-content-period'), ...(period === 'custom' ? [`${start} – ${end}`] : []),
      readChoice('upload-content-agency'), readChoice('upload-content-media'), metricLabel(metric),
    ],
    legend: [...types, { label: metricLabel(metric), colour: readThemeColour('--text-secondary'), mark: 'line' }],
  };
}
