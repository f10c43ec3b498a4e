import type { EarningsVintage, PortfolioTrendsReport, UploadEarningsDecay } from '../../../../shared/portfolioTrends.ts';
import type { Plot } from '../../charts/layout.ts';
import { type Point, chartSmoothing } from '../../charts/smoothing.ts';
import { createSvgElement, readChoice } from '../../elements.ts';
import { paint, readSeriesColour, readThemeColour } from '../../exports/colours.ts';
import { drawHeading, readBrandMark } from '../../exports/heading.ts';
import { drawLegendEntry, layOutLegend } from '../../exports/legend.ts';
import { saveChart } from '../../exports/output.ts';
import { composePicture, type Picture } from '../../exports/picture.ts';
import { type TextLook, writeText } from '../../exports/text.ts';
import { formatDate, formatPercent } from '../../texts/formats.ts';
import { describeHalfLife, describeQuarterLife, hiddenGroups } from './decay.ts';
import { layOutCurves, listShown } from './decayCurves.ts';
import { tr, writeUploadPeriod } from './texts.ts';
import { formatTotal, getTone, getValueMode, layOutMonths } from './vintage.ts';

const WIDTH = 1440;
const NAMES = { vintage: 'earnings-by-upload-vintage', decay: 'upload-earnings-decay' };

const TRACK = { x: 182, width: 1118, height: 20 };
const ROW_HEIGHT = 32;
const ROWS_TOP = 126;
const LEAST_HEIGHT = 420;
const MOST_LEGEND_COLUMNS = 6;

const DECAY_HEIGHT = 760;
const DECAY_PLOT: Plot = { left: 90, right: 1392, top: 205, bottom: 605 };

/** Draws a chart of the page as a picture of its own, with the choices of the moment, and saves it. */
export async function exportPortfolioHealthChart(
  { vintage, decay }: PortfolioTrendsReport, chart: keyof typeof NAMES, format: string,
): Promise<void> {
  const mark = await readBrandMark();
  const picture = chart === 'vintage' ? drawVintagePicture(vintage, mark) : drawDecayPicture(decay, mark);
  await saveChart(picture, NAMES[chart], format);
}

function drawVintagePicture(vintage: EarningsVintage, mark: string | null): Picture {
  const { months, labels } = vintage;
  const mode = getValueMode();
  const choices = ['sales-period', 'agency', 'cohort-group'].map(name => readChoice(`portfolio-health-${name}`));
  const subtitle = [tr('vintageSubtitle'), ...choices, mode === 'share' ? '%' : 'US$'].join(' · ');

  const background = readThemeColour('--bg-main');
  const colours = labels.map((_, series) => readSeriesColour(getTone(series)));
  const rows = layOutMonths(vintage, mode).flatMap((segments, index) => {
    const { key, total } = months[index]!;
    const y = ROWS_TOP + index * ROW_HEIGHT;
    let { x } = TRACK;
    return [
      write({ x: 164, y: y + 16 }, formatDate(key, 'month'), '--text-secondary', { anchor: 'end' }),
      createSvgElement('rect', { ...TRACK, y: y + 1, rx: 5, ...paint('fill', readThemeColour('--divider')) }),
      ...segments.flatMap(({ series, length }, place) => {
        const start = x;
        x += length * TRACK.width;
        // Neighbours can have nearly the same colour.
        const border = createSvgElement('path', {
          d: `M${start} ${y + 1}v${TRACK.height}`, ...paint('stroke', background),
        });
        return [createSvgElement('rect', {
          x: start, y: y + 1, width: x - start, height: TRACK.height, ...paint('fill', colours[series]!),
        }), ...(place > 0 ? [border] : [])];
      }),
      write({ x: 1320, y: y + 16 }, formatTotal(total, mode), '--text-primary'),
    ];
  });

  const entries = labels.map((label, series) => ({ label: writeUploadPeriod(label), colour: colours[series]! }));
  const legendTop = ROWS_TOP + months.length * ROW_HEIGHT + 20;
  const columns = Math.min(Math.max(labels.length, 1), MOST_LEGEND_COLUMNS);
  const legend = layOutLegend(entries, { left: 70, right: 1370, top: legendTop, rowHeight: 27, columns });
  const legendRows = Math.max(Math.ceil(labels.length / MOST_LEGEND_COLUMNS), 1);
  const height = ROWS_TOP + (months.length + legendRows) * ROW_HEIGHT + 74;
  const picture = composePicture(WIDTH, Math.max(height, LEAST_HEIGHT), [
    ...drawHeading(WIDTH, tr('vintageTitle'), subtitle, mark),
    ...rows,
    ...legend.points.map((point, index) => drawLegendEntry(point, entries[index]!)),
  ]);
  const rowEnds = months.map((_, index) => ROWS_TOP + (index + 1) * ROW_HEIGHT);
  return { ...picture, breaks: [...rowEnds, legendTop + legend.height] };
}

/** Groups that are switched off keep their line at the top and their time at the bottom. */
function drawDecayPicture({ groups }: UploadEarningsDecay, mark: string | null): Picture {
  const drawGroup = (series: number, text: string, { x, y }: Point) => [
    createSvgElement('circle', { cx: x + 6, cy: y - 5, r: 6, ...paint('fill', readSeriesColour(getTone(series))) }),
    write({ x: x + 20, y }, text, '--text-secondary', { size: 13 }),
  ];
  return composePicture(WIDTH, DECAY_HEIGHT, [
    ...drawHeading(WIDTH, tr('decayTitle'), tr('decaySubtitle'), mark),
    ...groups.flatMap((group, series) => drawGroup(series, `${tr(group.label)} · ${describeHalfLife(group)}`, {
      x: 55 + 680 * (series % 2), y: 123 + 38 * Math.floor(series / 2),
    })),
    ...drawCurves(groups),
    createSvgElement('path', { d: 'M44 640H1396', ...paint('stroke', readThemeColour('--divider')) }),
    write({ x: 48, y: 664 }, tr('quarterLife'), '--text-primary', { size: 14, weight: 700 }),
    ...groups.flatMap((group, series) => (
      drawGroup(series, `${tr(group.label)}: ${describeQuarterLife(group)}`, { x: 49 + 337 * series, y: 698 }))),
  ]);
}

function drawCurves(groups: UploadEarningsDecay['groups']): SVGElement[] {
  const shown = listShown(groups, hiddenGroups);
  if (shown.length === 0) {
    return [write({ x: WIDTH / 2, y: 390 }, tr('noEligibleDecay'), '--text-muted', { size: 18, anchor: 'middle' })];
  }
  const { left, right } = DECAY_PLOT;
  const { lines, grid, labels, levelY } = layOutCurves(groups, shown, DECAY_PLOT);
  return [
    ...grid.flatMap(({ y, value }) => [
      createSvgElement('path', { d: `M${left} ${y}H${right}`, ...paint('stroke', readThemeColour('--divider')) }),
      write({ x: left - 12, y: y + 4 }, formatPercent(value), '--text-muted', { anchor: 'end' }),
    ]),
    createSvgElement('path', {
      d: `M${left} ${levelY}H${right}`, ...paint('stroke', readThemeColour('--text-muted')), 'stroke-dasharray': '5 5',
    }),
    ...labels.map(({ x, month }) => write({ x, y: 627 }, `${month}m`, '--text-muted', { anchor: 'middle' })),
    ...lines.map(({ series, points }) => createSvgElement('path', {
      d: chartSmoothing.smoothLinePath(points, undefined, 'M', DECAY_PLOT),
      fill: 'none', ...paint('stroke', readSeriesColour(getTone(series))),
      'stroke-width': 3, 'stroke-linecap': 'round', 'stroke-linejoin': 'round',
    })),
  ];
}

function write(point: Point, text: string, colour: string, look: Partial<TextLook> = {}): SVGTextElement {
  return writeText(point, text, { size: 12, weight: 450, colour: readThemeColour(colour), ...look });
}
