import type { Point } from '../charts/smoothing.ts';
import { createSvgElement } from '../elements.ts';
import { paint } from './colours.ts';

const context = document.createElement('canvas').getContext('2d')!;

export interface TextLook {
  size: number;
  weight: number;
  colour: string;
  anchor?: 'start' | 'middle' | 'end';
  /** A wider text gets smaller letters. */
  maximumWidth?: number;
}

/** A line of text in a picture; the point is on its baseline. */
export function writeText({ x, y }: Point, text: string, look: TextLook): SVGTextElement {
  const { size, weight, colour, anchor = 'start', maximumWidth = Infinity } = look;
  const scale = Math.min(maximumWidth / measureText(text, size, weight), 1);
  return createSvgElement('text', {
    x, y, 'font-size': size * scale, 'font-weight': weight, ...paint('fill', colour), 'text-anchor': anchor,
  }, text);
}

/** How wide a text will be in a picture. */
export function measureText(text: string, size = 12, weight = 600): number {
  context.font = `${weight} ${size}px ${getComputedStyle(document.body).fontFamily}`;
  return context.measureText(text).width;
}

/** How far the letters of an element reach above and below their line. */
export function measureFont({ fontWeight, fontSize, fontFamily }: CSSStyleDeclaration): { ascent: number; descent: number } {
  // Their `font` as one text is empty where digits are equally wide.
  context.font = `${fontWeight} ${fontSize} ${fontFamily}`;
  const { fontBoundingBoxAscent, fontBoundingBoxDescent } = context.measureText('x');
  return { ascent: fontBoundingBoxAscent, descent: fontBoundingBoxDescent };
}
