import type { Box } from '../charts/layout.ts';
import { createSvgElement } from '../elements.ts';
import { paint, readThemeColour } from './colours.ts';
import { FONT_STYLES } from './font.ts';

/** A drawing that is complete without the page: with its colours, its font and its logo. */
export interface Picture {
  svg: SVGSVGElement;
  width: number;
  height: number;
  background: string;
  /** Where a sheet of paper can end, from the top; the last one is where the content ends. */
  breaks?: number[];
}

/** The parts are drawn before, as only then the picture's height is known. */
export function composePicture(width: number, height: number, parts: Element[]): Picture {
  const background = readThemeColour('--bg-main') || '#ffffff';
  const fontFamily = getComputedStyle(document.body).fontFamily.replaceAll('"', "'");
  const svg = createSvgElement('svg', { width, height, viewBox: `0 0 ${width} ${height}`, 'font-family': fontFamily },
    createSvgElement('style', {}, FONT_STYLES),
    createSvgElement('rect', { width, height, ...paint('fill', background) }),
    ...parts);
  return { svg, width, height, background };
}

/** A copied drawing in its place. */
export function placeDrawing(drawing: SVGSVGElement, { x, y, width, height }: Box): SVGSVGElement {
  const attributes = { x, y, width, height, overflow: 'visible' };
  for (const [name, value] of Object.entries(attributes)) drawing.setAttribute(name, String(value));
  return drawing;
}
