import type { SalesBreakdownItem } from '../../../../shared/salesStats.ts';
import { explain } from '../../controls/tips.ts';
import { createElement, findElement } from '../../elements.ts';
import { getCountryName } from '../../texts/countries.ts';
import { formatMoney, formatNumber } from '../../texts/formats.ts';
import { type Measure, metricValue } from './measures.ts';
import { tr } from './texts.ts';

const VIEW_BOX = '0 0 2756 1214';
const UNWANTED = 'style, metadata, script, foreignObject';
const LEAST_INTENSITY = 0.12;
/** The map's picture has only its parts. */
const UNITED_KINGDOM = '.england, .scotland, .wales, .northernireland';

let mapSvg: SVGSVGElement | null = null;
let mapPromise: Promise<SVGSVGElement | null> | null = null;

/** The map in its place; null when it can't be loaded, and the next drawing tries again. */
export function ensureWorldMap(): Promise<SVGSVGElement | null> {
  if (mapSvg?.isConnected) return Promise.resolve(mapSvg);
  return mapPromise ??= loadWorldMap().finally(() => { mapPromise = null; });
}

async function loadWorldMap(): Promise<SVGSVGElement | null> {
  const area = findElement('sales-stats-map');
  try {
    mapSvg = readMap(await window.api.getSalesStatsMap());
    area.replaceChildren(mapSvg);
    return mapSvg;
  } catch (error) {
    console.error('[sales-stats-map] Could not load the map:', error);
    area.replaceChildren(createElement('p', { className: 'not-available' }, tr('notAvailable')));
    return null;
  }
}

/** The window's policy refuses styles already while they are read, so they go before. */
function readMap(text: string): SVGSVGElement {
  const plain = text.replace(/<style[^]*?<\/style>/gi, '').replace(/\sstyle=("[^"]*"|'[^']*')/gi, '');
  const svg = new DOMParser().parseFromString(plain, 'image/svg+xml').documentElement as Element as SVGSVGElement;
  if (svg.localName !== 'svg') throw new Error('The map is no vector picture.');
  for (const element of svg.querySelectorAll(UNWANTED)) element.remove();
  for (const name of ['width', 'height']) svg.removeAttribute(name);
  svg.setAttribute('viewBox', VIEW_BOX);
  svg.setAttribute('role', 'img');
  svg.setAttribute('aria-label', tr('geographyTitle'));
  svg.dataset.i18nAriaLabel = 'salesStatsPage.geographyTitle';
  return document.adoptNode(svg);
}

/** Shades the countries by their measure; all others go back to the colour of land. */
export function paintWorldMap(
  map: SVGSVGElement, countries: readonly SalesBreakdownItem[], measure: Measure, scale: number,
): void {
  for (const shape of map.querySelectorAll<SVGElement>('.l')) {
    shape.removeAttribute('style');
    explain(shape, null);
  }
  for (const country of countries) {
    const intensity = Math.min(Math.max(metricValue(country, measure) / scale, LEAST_INTENSITY), 1);
    for (const shape of mapNodes(map, country.label)) {
      shade(shape, intensity);
      explain(shape, () => ({
        title: getCountryName(country.label),
        lines: [
          { label: `${tr('sales')}:`, value: formatNumber(country.sales) },
          { label: `${tr('earnings')}:`, value: formatMoney(country.earnings) },
        ],
      }));
    }
  }
}

function mapNodes(map: SVGSVGElement, code: string): Iterable<SVGElement> {
  return map.querySelectorAll<SVGElement>(code === 'GB' ? UNITED_KINGDOM : `.${code.toLowerCase()}`);
}

/** From a pale aqua to a deep green. On dark cards the sheet lets the pale ones sink back by their share. */
export function shade(element: HTMLElement | SVGElement, intensity: number): void {
  const [hue, saturation, lightness] = [175 - 28 * intensity, 48 + 28 * intensity, 89 - 43 * intensity];
  element.style.setProperty('--share', String(intensity));
  element.style.setProperty('--shade', `hsl(${hue} ${saturation}% ${lightness}%)`);
}
