import { createSwatch } from '../elements.ts';

/** The browser paints a colour on this one pixel, to measure it: other programs can't read every way of writing a colour. */
const pixel = createPixel();
const known = new Map<string, Paint>();

interface Paint {
  colour: string;
  opacity: number;
}

/** A colour of the theme by its name in the style sheets: `--text-primary`. */
export function readThemeColour(name: string): string {
  return getComputedStyle(document.documentElement).getPropertyValue(name).trim();
}

/** The colour that a class gives to its series: `agency-adobe`, `tone-0`. */
export function readSeriesColour(look: string): string {
  const sample = createSwatch(look);
  document.body.append(sample);
  const { backgroundColor } = getComputedStyle(sample);
  sample.remove();
  return backgroundColor;
}

/** Attributes that every program understands, for a colour as style sheets and computed styles write it. */
export function paint(attribute: 'fill' | 'stroke', colour: string): Record<string, string | number> {
  if (colour === 'none') return { [attribute]: 'none' };
  if (colour.startsWith('url(')) return { [attribute]: refer(colour) };
  const measured = known.get(colour) ?? measurePaint(colour);
  known.set(colour, measured);
  return { [attribute]: measured.colour, ...(measured.opacity < 1 && { [`${attribute}-opacity`]: measured.opacity }) };
}

/** A reference to a pattern of the same drawing, without the page's address. */
function refer(value: string): string {
  return `url(#${/#([^"')]+)/.exec(value)?.[1]})`;
}

function measurePaint(colour: string): Paint {
  pixel.clearRect(0, 0, 1, 1);
  pixel.fillStyle = colour;
  pixel.fillRect(0, 0, 1, 1);
  const [red, green, blue, alpha] = pixel.getImageData(0, 0, 1, 1).data;
  const hex = [red!, green!, blue!].map(part => part.toString(16).padStart(2, '0')).join('');
  return { colour: `#${hex}`, opacity: Math.round((alpha! / 255) * 1000) / 1000 };
}

function createPixel(): CanvasRenderingContext2D {
  const canvas = document.createElement('canvas');
  canvas.width = canvas.height = 1;
  return canvas.getContext('2d', { willReadFrequently: true })!;
}
