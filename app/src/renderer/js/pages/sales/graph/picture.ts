/*
 * Builds the sales graph's export picture from SVG parts: title and brand at the top, then legend,
 * chart, footer, a divider and the figure cards. Legend, footer and cards are read from the page
 * as it stands, texts and computed styles alike, so they must be rendered before this runs. The
 * vertical positions are added up from top to bottom, because the height of the legend is known
 * only once its entries are laid out.
 */
import { createSvgElement, findElement } from '../../../elements.ts';
import { paint, readThemeColour } from '../../../exports/colours.ts';
import { copyMainChart } from '../../../exports/copyDrawing.ts';
import { drawBrand, readBrandMark } from '../../../exports/heading.ts';
import { drawLegendEntry, layOutLegend } from '../../../exports/legend.ts';
import { type Picture, composePicture, placeDrawing } from '../../../exports/picture.ts';
import { measureText, writeText } from '../../../exports/text.ts';
import { t } from '../../../shell/translations.ts';
import type { GraphAnswer } from './answer.ts';
import { renderAnalyticsChart } from './chart.ts';
import { settleFigures } from './figures.ts';

const WIDTH = 1600;
const MARGIN = 34;
const INNER_WIDTH = WIDTH - 2 * MARGIN;
/**
 * Used for copying the chart as well as for its place in the picture, so a change here reaches
 * both.
 */
const CHART = { width: INNER_WIDTH, height: 430 };
const FOOTER_HEIGHT = 26;
const CARD_HEIGHT = 112;
const CARD_GAP = 16;

/** The graph as the panel shows it, with its legend and figures, as a picture that is complete without the page. */
export async function createExportPicture(answer: GraphAnswer): Promise<Picture> {
  // The cards are read from the page further down, so this wait has to come before they are drawn.
  await settleFigures();
  const mark = await readBrandMark();
  const legend = drawPictureLegend(66);
  // Each position builds on the one above. With a legend 25 high, the chart starts at 93, the
  // footer at 533, the divider at 575 and the cards at 595, and the picture is 735 high.
  const chartTop = 66 + legend.height + 2;
  const footerTop = chartTop + CHART.height + 10;
  const dividerY = footerTop + FOOTER_HEIGHT + 16;
  const cardsTop = dividerY + 20;
  const chart = copyMainChart(findElement('sales-chart'), CHART, () => renderAnalyticsChart(answer));
  return composePicture(WIDTH, cardsTop + CARD_HEIGHT + 28, [
    writeText({ x: MARGIN, y: 46 }, t('page.sales.title'), {
      size: 22, weight: 750, colour: readThemeColour('--text-primary'),
    }),
    ...drawBrand(mark, { x: WIDTH - MARGIN - 176, y: 24 }, 30),
    ...legend.entries,
    placeDrawing(chart, { x: MARGIN, y: chartTop, ...CHART }),
    ...drawFooter(footerTop),
    createSvgElement('path', {
      d: `M${MARGIN} ${dividerY}h${INNER_WIDTH}`, ...paint('stroke', readThemeColour('--divider')),
    }),
    ...drawCards(cardsTop),
  ]);
}

/** The entries as they look on the page: the series that are switched off stay faded. */
function drawPictureLegend(top: number): { entries: SVGElement[]; height: number } {
  const entries = [...findElement('sales-chart-legend').children].map(entry => {
    const swatch = entry.firstElementChild!;
    // A dashed swatch has its colour in its border, a plain one in its background; reading the
    // wrong property would lose the colour of the series.
    const isDashed = swatch.classList.contains('is-dashed');
    return {
      label: entry.textContent!,
      colour: getComputedStyle(swatch)[isDashed ? 'borderTopColor' : 'backgroundColor'],
      mark: isDashed ? 'dashes' as const : 'line' as const,
      opacity: Number(getComputedStyle(entry).opacity),
    };
  });
  // The entries stay between x = 94 and x = 1506. The points come back in the order of the
  // entries, which is how the two are matched below.
  const { points, height } = layOutLegend(entries, { left: MARGIN + 60, right: WIDTH - MARGIN - 60, top, rowHeight: 25 });
  return { entries: entries.map((entry, index) => drawLegendEntry(points[index]!, entry)), height };
}

/** What the graph shows, and at the right end how finely. */
function drawFooter(top: number): SVGElement[] {
  const colour = readThemeColour('--text-muted');
  const summary = findElement('sales-chart-filter-summary').textContent!;
  const granularity = findElement('sales-chart-granularity').textContent!;
  // The outline is 20 wider than its text, which is centred in it, so 10 stay free on either side.
  // The text is measured with the size and weight it is written in below; these must change
  // together.
  const width = measureText(granularity, 11, 650) + 20;
  const left = WIDTH - MARGIN - width;
  return [
    writeText({ x: MARGIN, y: top + 17 }, summary, { size: 11, weight: 500, colour }),
    createSvgElement('rect', {
      x: left, y: top, width, height: FOOTER_HEIGHT, rx: FOOTER_HEIGHT / 2, fill: 'none',
      ...paint('stroke', readThemeColour('--card-border')),
    }),
    writeText({ x: left + width / 2, y: top + 17 }, granularity, { size: 11, weight: 650, colour, anchor: 'middle' }),
  ];
}

function drawCards(top: number): SVGElement[] {
  // The selector skips a group of cards that is hidden, so the picture has the cards that belong
  // to the view on the page.
  const cards = [...document.querySelectorAll('#sales-graph > .figure-cards:not([hidden]) > .kpi')];
  // The cards share the inner width evenly: four of them are (1532 - 3 * 16) / 4 = 371 wide, and
  // the last ends at 1566, the right margin. Without cards the result is not used.
  const width = (INNER_WIDTH - CARD_GAP * (cards.length - 1)) / cards.length;
  return cards.flatMap((card, index) => {
    const left = MARGIN + index * (width + CARD_GAP);
    const [label, value] = [card.querySelector('[data-i18n]')!, card.querySelector('.kpi-value')!];
    const { backgroundColor, borderTopColor } = getComputedStyle(card);
    return [
      createSvgElement('rect', {
        x: left, y: top, width, height: CARD_HEIGHT, rx: 14,
        ...paint('fill', backgroundColor), ...paint('stroke', borderTopColor),
      }),
      writeText({ x: left + 22, y: top + 34 }, label.textContent!, {
        size: 13, weight: 650, colour: getComputedStyle(label).color,
      }),
      writeText({ x: left + 22, y: top + 83 }, value.textContent!, {
        size: 28, weight: 750, colour: getComputedStyle(value).color, maximumWidth: width - 44,
      }),
    ];
  });
}
