import type { Size } from './layout.ts';

/**
 * Calls back when an element has a new size, before that is painted. An element that is hidden calls back when it is
 * shown: a page may draw while nobody sees it.
 */
export function watchSize(element: Element, onChange: () => void): void {
  let known = { width: 0, height: 0 };
  new ResizeObserver(([entry]) => {
    const { width, height } = entry!.contentRect;
    const isSame = Math.abs(width - known.width) < 2 && Math.abs(height - known.height) < 2;
    if (width <= 0 || height <= 0 || isSame) return;
    known = { width, height };
    onChange();
  }).observe(element);
}

/**
 * Gives the main chart of a page its coordinate system: 390 units high, and as wide as the shape of its frame asks for,
 * so that nothing in it is stretched. Without a size on the screen it is 1000 wide.
 */
export function chartViewport(svg: SVGSVGElement): Size {
  const box = svg.getBoundingClientRect();
  const viewport = chooseViewport(box.width, box.height);
  svg.setAttribute('viewBox', `0 0 ${viewport.width} ${viewport.height}`);
  return viewport;
}

/**
 * Gives a drawing of given height a unit for each pixel of its place, so that nothing in it is scaled. In a narrower place
 * it shrinks; without a size on the screen it is 900 wide.
 */
export function matchPixels(svg: SVGSVGElement, height: number, leastWidth: number): Size {
  const width = Math.max(svg.parentElement!.clientWidth || 900, leastWidth);
  svg.setAttribute('viewBox', `0 0 ${width} ${height}`);
  return { width, height };
}

export function chooseViewport(shownWidth: number, shownHeight: number): Size {
  const height = 390;
  const shape = (shownWidth > 0 ? shownWidth : 1000) / (shownHeight > 0 ? shownHeight : height);
  return { width: Math.max(Math.round(height * shape), 720), height };
}
