// Draws the world map of the sales geography card from Natural Earth's shapes (public domain, npm package world-atlas):
//   npm install --no-save d3-geo topojson-client topojson-simplify world-atlas && node scripts/draw-world-map.mjs
import { readFileSync, writeFileSync } from 'node:fs';
import { fileURLToPath } from 'node:url';
import { geoCentroid, geoNaturalEarth1, geoPath } from 'd3-geo';
import { feature } from 'topojson-client';
import { presimplify, simplify, sphericalTriangleArea } from 'topojson-simplify';

const [WIDTH, HEIGHT] = [2756, 1214];
const MARGIN = 8;
/** Countries smaller than a dot of this radius are drawn as that dot, so that they can be seen and pointed at. */
const DOT_RADIUS = 5;
const ANTARCTICA = '010';
/** In steradians: bends and islands below it would not be seen. */
const SMALLEST_DETAIL = 1.5e-6;
/** Shapes without a country number in the source; the rest of them stays land without a country. */
const CODES_BY_NAME = { Kosovo: 'xk', Somaliland: 'so', 'N. Cyprus': 'cy' };
/** Great Britain is one shape in the source. These lines, from coast to coast, part Wales and Scotland from it. */
const BRITISH_BORDERS = {
  wales: [[-3.09, 53.26], [-2.9, 53.1], [-3.12, 52.85], [-3.0, 52.55], [-3.1, 52.1], [-2.67, 51.8], [-2.7, 51.58]],
  scotland: [[-2.03, 55.8], [-2.3, 55.63], [-2.2, 55.45], [-2.7, 55.2], [-3.05, 54.98]],
};

const source = JSON.parse(readFileSync(fileURLToPath(import.meta.resolve('world-atlas/countries-50m.json')), 'utf8'));
const atlas = simplify(presimplify(source, sphericalTriangleArea), SMALLEST_DETAIL);
const countries = feature(atlas, atlas.objects.countries).features.filter(({ id }) => id !== ANTARCTICA);

// Turned by 11 degrees, the edge of the map runs through the Bering Strait and cuts no land.
const projection = geoNaturalEarth1().rotate([-11, 0])
  .fitExtent([[MARGIN, MARGIN], [WIDTH - MARGIN, HEIGHT - MARGIN]], { type: 'FeatureCollection', features: countries });

const shapes = countries.flatMap(country => (country.id === '826' ? partUnitedKingdom(country) : [[getCode(country), country]]));
const measure = geoPath(projection);
const paths = shapes
  .map(([code, shape]) => ({ code, shape, area: measure.area(shape) }))
  .sort((a, b) => b.area - a.area)
  .map(({ code, shape, area }) => `<path class="${`l ${code}`.trim()}" d="${area < Math.PI * DOT_RADIUS ** 2 / 3 ? drawDot(shape) : drawShape(shape)}"/>`);

writeFileSync(new URL('../app/src/renderer/Media/sales/world-map-cc0.svg', import.meta.url), `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 ${WIDTH} ${HEIGHT}" fill="#cbd3df" stroke="#fff" stroke-width="1.4" stroke-linejoin="round">
${paths.join('\n')}
</svg>
`);

/** The platform knows which letters belong to a country's number. */
function getCode({ id, properties }) {
  return id ? new Intl.Locale(`und-${id}`).region.toLowerCase() : CODES_BY_NAME[properties.name] ?? '';
}

function partUnitedKingdom({ geometry }) {
  const islands = geometry.coordinates.toSorted((a, b) => b[0].length - a[0].length);
  const [wales, rest] = cut(islands.shift()[0], BRITISH_BORDERS.wales);
  const [scotland, england] = cut(rest, BRITISH_BORDERS.scotland);
  const parts = { england: [[england]], scotland: [[scotland]], wales: [[wales]], northernireland: [] };
  for (const island of islands) {
    const [longitude, latitude] = geoCentroid({ type: 'Polygon', coordinates: island });
    const isIrish = longitude < -5.5 && latitude < 55.3 && latitude > 54;
    parts[isIrish ? 'northernireland' : latitude > 55 ? 'scotland' : latitude > 53 ? 'wales' : 'england'].push(island);
  }
  return Object.entries(parts).map(([name, coordinates]) => [name, { type: 'MultiPolygon', coordinates }]);
}

/** Two rings: the coast from the border's end round to its start, closed by the border; and what is left. */
function cut(ring, border) {
  const open = ring.slice(1);
  const [start, end] = [border[0], border.at(-1)].map(point => open.indexOf(findNearest(open, point)));
  const walk = (from, to) => (from <= to ? open.slice(from, to + 1) : [...open.slice(from), ...open.slice(0, to + 1)]);
  const inner = border.slice(1, -1);
  const close = points => [...points, points[0]];
  return [close([...walk(end, start), ...inner]), close([...walk(start, end), ...inner.toReversed()])];
}

function findNearest(points, [x, y]) {
  const getDistance = point => Math.hypot((point[0] - x) * 0.57, point[1] - y);
  return points.reduce((best, point) => (getDistance(point) < getDistance(best) ? point : best));
}

/** On the largest island: the middle of scattered ones can lie in another ocean. */
function drawDot({ geometry: { type, coordinates } }) {
  const islands = (type === 'Polygon' ? [coordinates] : coordinates).map(rings => ({ type: 'Polygon', coordinates: rings }));
  const largest = islands.reduce((best, island) => (measure.area(island) > measure.area(best) ? island : best));
  const [x, y] = measure.centroid(largest).map(Math.round);
  return `M${x - DOT_RADIUS} ${y}a${DOT_RADIUS} ${DOT_RADIUS} 0 1 1 0 .1z`;
}

/** Tenths of a unit, written as steps from point to point, keep the picture small. */
function drawShape(shape) {
  let path = '';
  let last = [0, 0];
  const write = points => {
    const steps = points.map(point => {
      const step = point.map((value, axis) => (value - last[axis]) / 10);
      last = point;
      return step.join(' ');
    });
    path += `m${steps.join(' ')}z`.replaceAll(/(?<=^|[^\d])0\./g, '.').replaceAll(' -', '-');
    last = points[0];
  };
  let ring = [];
  geoPath(projection, {
    moveTo(x, y) { ring = []; this.lineTo(x, y); },
    lineTo(x, y) {
      const point = [Math.round(x * 10), Math.round(y * 10)];
      if (String(point) !== String(ring.at(-1))) ring.push(point);
    },
    closePath() { if (ring.length > 2) write(ring); },
  })(shape);
  return path;
}
