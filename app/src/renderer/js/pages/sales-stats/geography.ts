/*
 * Draws the buyers' countries twice from one sorted copy: the leading ones as bars, and the whole
 * list as shades on a world map. Bars, legend and map share one scale, so a full bar and the
 * strongest shade mean the same amount. The map follows once its promise resolves.
 */
import type { SalesBreakdownItem } from '../../../../shared/salesStats.ts';
import { createElement, findElement } from '../../elements.ts';
import { getCountryName } from '../../texts/countries.ts';
import { formatMoney, formatNumber } from '../../texts/formats.ts';
import { getScale, renderBars } from './bars.ts';
import { bestRpdIndex, type Measure, metricText, metricValue } from './measures.ts';
import { tr } from './texts.ts';
import { ensureWorldMap, paintWorldMap, shade } from './worldMap.ts';

const LISTED = 10;
const SCALE_STEPS = [0.12, 0.3, 0.5, 0.75, 1];

/** Of several drawings before the map is there, it shows the last. */
let latest: readonly SalesBreakdownItem[] = [];

/** Where the buyers are: the leading countries, and all of them on the map. */
export function renderGeography(source: readonly SalesBreakdownItem[], measure: Measure): void {
  const countries = source.toSorted((one, other) => metricValue(other, measure) - metricValue(one, measure));
  const scale = getScale(countries, measure);
  renderBars('sales-stats-countries', countries.slice(0, LISTED), measure, {
    missing: tr('missingCountries'), scale, best: source[bestRpdIndex(source)] ?? null, getName: getCountryName,
  });
  drawScale(countries.length > 0 ? scale : null, measure);
  // toSorted makes a new array at each call, so the array itself tells which drawing is the
  // newest. A map that arrives late is painted by the last call and skipped by the earlier ones.
  latest = countries;
  void ensureWorldMap().then(map => {
    if (map && latest === countries) paintWorldMap(map, countries, measure, scale);
  });
}

function drawScale(scale: number | null, measure: Measure): void {
  const legend = findElement('sales-stats-scale');
  legend.hidden = scale === null;
  if (scale === null) return;
  const steps = SCALE_STEPS.map(intensity => {
    const step = createElement('b');
    shade(step, intensity);
    return step;
  });
  const least = measure === 'sales' ? formatNumber(0) : formatMoney(0, { decimals: 0 });
  legend.replaceChildren(least, createElement('i', {}, ...steps), metricText(scale, measure));
}
