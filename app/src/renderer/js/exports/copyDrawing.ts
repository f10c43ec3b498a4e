import type { Size } from '../charts/layout.ts';
import { paint } from './colours.ts';
import { measureFont } from './text.ts';

/** What belongs to the page and means nothing in a picture. */
const PAGE_ATTRIBUTES = /^(class|style|role|tabindex|visibility|aria-.*|data-.*)$/;

const SHAPE_STYLES = ['stroke-width', 'stroke-linecap', 'stroke-linejoin', 'stroke-dasharray', 'paint-order'];
const TEXT_STYLES = ['font-size', 'font-weight', 'text-anchor'];

type Styles = Record<string, string | number>;

/**
 * A drawing of the page as it looks now, complete without the page and its style sheets. The copy leaves out what isn't seen
 * and what is there for the pointer: all elements with an attribute `pointer-events`.
 */
export function copyDrawing(live: SVGSVGElement): SVGSVGElement {
  return copyElement(live, {}) as SVGSVGElement;
}

/**
 * The same for a page's main chart, drawn as large as it will stand in the picture: its letters are as large in every
 * picture, whatever the window. All of it happens before the next frame, so nobody sees it.
 */
export function copyMainChart(live: SVGSVGElement, { width, height }: Size, redraw: () => void): SVGSVGElement {
  const frame = live.parentElement!;
  // The page keeps its length, or it would scroll.
  const marginBottom = `${frame.offsetHeight - height}px`;
  frame.classList.add('is-exporting');
  Object.assign(frame.style, { width: `${width}px`, height: `${height}px`, marginBottom });
  try {
    redraw();
    return copyDrawing(live);
  } finally {
    frame.classList.remove('is-exporting');
    Object.assign(frame.style, { width: '', height: '', marginBottom: '' });
    redraw();
  }
}

function copyElement(live: Element, inherited: Styles): Element {
  const computed = getComputedStyle(live);
  const copy = live.cloneNode(false) as Element;
  for (const { name } of [...copy.attributes]) if (PAGE_ATTRIBUTES.test(name)) copy.removeAttribute(name);

  const styles = readStyles(computed);
  for (const [name, value] of Object.entries(styles)) {
    if (value === inherited[name]) copy.removeAttribute(name);
    else copy.setAttribute(name, String(value));
  }
  if (computed.opacity !== '1') copy.setAttribute('opacity', computed.opacity);
  if (live instanceof SVGCircleElement) copy.setAttribute('r', withoutUnit(computed.r));
  if (live instanceof SVGTextElement) setOnBaseline(copy, computed);

  for (const child of live.childNodes) {
    if (!(child instanceof Element)) copy.append(child.cloneNode());
    else if (isSeen(child)) copy.append(copyElement(child, styles));
  }
  return copy;
}

/** What an element hands on to those inside it. */
function readStyles(computed: CSSStyleDeclaration): Styles {
  const names = [...SHAPE_STYLES, ...TEXT_STYLES];
  return {
    ...readPaint('fill', computed.fill, computed.fillOpacity),
    ...readPaint('stroke', computed.stroke, computed.strokeOpacity),
    ...Object.fromEntries(names.map(name => [name, withoutUnit(computed.getPropertyValue(name))])),
  };
}

function readPaint(name: 'fill' | 'stroke', value: string, opacity: string): Styles {
  const opacityName = `${name}-opacity`;
  const attributes = paint(name, value);
  return { ...attributes, [opacityName]: Number(attributes[opacityName] ?? 1) * Number(opacity) };
}

function withoutUnit(value: string): string {
  return value.replace(/(?<=\d)px/g, '');
}

function isSeen(element: Element): boolean {
  const { display, visibility, opacity } = getComputedStyle(element);
  const isForPage = element.matches('title, [pointer-events]');
  return !isForPage && display !== 'none' && visibility !== 'hidden' && opacity !== '0';
}

/** Few programs centre letters on their point; all of them put them on a line. */
function setOnBaseline(text: Element, computed: CSSStyleDeclaration): void {
  if (computed.dominantBaseline !== 'central') return;
  const { ascent, descent } = measureFont(computed);
  text.setAttribute('y', String(Number(text.getAttribute('y')) + (ascent - descent) / 2));
}
