/*
 * Composes a picture of a goal's chart from what the page shows and saves it in the asked format.
 * The drawing and the legend are taken from the page's own elements, so the goal must be drawn
 * there before the export. Heading, chart and legend are then placed at fixed heights in a picture
 * whose width follows the chart.
 */
import type { GoalView } from '../../../../shared/goals.ts';
import { findElement } from '../../elements.ts';
import { readThemeColour } from '../../exports/colours.ts';
import { copyDrawing } from '../../exports/copyDrawing.ts';
import { drawHeading, readBrandMark } from '../../exports/heading.ts';
import { drawLegendEntry, layOutLegend, type PictureLegendEntry } from '../../exports/legend.ts';
import { saveChart } from '../../exports/output.ts';
import { composePicture, placeDrawing } from '../../exports/picture.ts';
import { formatDate } from '../../texts/formats.ts';
import { FORECAST_HATCH, JOURNEY_HEIGHT } from './journey.ts';
import { countFilesPerMonth, formatTarget, tr } from './texts.ts';

const LEAST_WIDTH = 1100;
const SIDES = 80;
const HEIGHT = 365;
const [CHART_TOP, LEGEND_TOP] = [112, 322];
const LONGEST_NAME = 60;

/** Saves the goal's chart as it stands on the page, with what it is about. */
export async function exportGoalChart(goal: GoalView, format: string): Promise<void> {
  const mark = await readBrandMark();
  const drawing = copyDrawing(findElement<SVGSVGElement>('goals-journey'));
  const chartWidth = Number(drawing.getAttribute('width'));
  // A chart 1000 wide gives a picture of 1100 with 50 on each side; one of 1200 gives 1280 with
  // 40.
  const width = Math.max(LEAST_WIDTH, chartWidth + SIDES);
  const entries = readLegend();
  const room = { left: 44, right: width - 44, top: LEGEND_TOP, rowHeight: 20 };
  // Points come in the order of the entries, which are matched to them by index below.
  const { points } = layOutLegend(entries, room);
  const picture = composePicture(width, HEIGHT, [
    ...drawHeading(width, goal.name, describeGoal(goal), mark),
    placeDrawing(drawing, { x: (width - chartWidth) / 2, y: CHART_TOP, width: chartWidth, height: JOURNEY_HEIGHT }),
    ...points.map((point, index) => drawLegendEntry(point, entries[index]!)),
  ]);
  await saveChart(picture, getFileName(goal), format);
}

/**
 * Each run of other characters becomes one hyphen: "Sales & More!" gives goal-sales-more. A name
 * without any a to z or digit leaves nothing, and the id takes its place.
 */
export function getFileName({ id, name }: Pick<GoalView, 'id' | 'name'>): string {
  const words = name.toLowerCase().replace(/[^a-z\d]+/g, '-').replace(/^-|-$/g, '');
  return `goal-${words.slice(0, LONGEST_NAME) || id}`;
}

/**
 * An upload plan is described by its monthly pace, any other goal by its target, with 0 where none
 * is set.
 */
function describeGoal({ mode, metric, target, startDate, uploadsPerMonth }: GoalView): string {
  const aim = mode === 'uploads'
    ? countFilesPerMonth(uploadsPerMonth)
    : `${tr('yourTarget')}: ${formatTarget(metric, target ?? 0)}`;
  return [tr(mode === 'uploads' ? 'setPace' : 'outcomeGoal'), tr('started', { date: formatDate(startDate) }), aim].join(' · ');
}

/** The page's own legend: the bars of an upload plan have other colours than those of a target. */
function readLegend(): PictureLegendEntry[] {
  // Each entry's first child has to be its sign, from whose classes and computed style the colours
  // are read.
  return [...findElement('goals-legend').children].map(entry => {
    const sign = entry.firstElementChild!;
    const label = entry.textContent!;
    if (sign.classList.contains('level')) return { label, colour: readThemeColour('--text-secondary'), mark: 'dashes' };
    const { backgroundColor, borderColor } = getComputedStyle(sign);
    if (!sign.classList.contains('forecast')) return { label, colour: backgroundColor };
    // The fill refers to the hatch by its id, so the pattern must be within the same picture as
    // the legend.
    return { label, colour: `url(#${FORECAST_HATCH})`, outline: borderColor };
  });
}
