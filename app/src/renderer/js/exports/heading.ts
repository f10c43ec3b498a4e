import type { Point } from '../charts/smoothing.ts';
import { createSvgElement, findElement } from '../elements.ts';
import { readThemeColour } from './colours.ts';
import { writeText } from './text.ts';

/** The logo of the sidebar as a data address; null when it can't be had. */
export async function readBrandMark(): Promise<string | null> {
  try {
    const image = findElement<HTMLImageElement>('sidebar-brand-icon');
    await image.decode();
    const canvas = document.createElement('canvas');
    canvas.width = image.naturalWidth;
    canvas.height = image.naturalHeight;
    canvas.getContext('2d')!.drawImage(image, 0, 0);
    return canvas.toDataURL('image/png');
  } catch (error) {
    console.warn('[exports] The logo is missing in the picture:', error);
    return null;
  }
}

/** Logo and name of the program; without the logo, the name stands in its place. */
export function drawBrand(mark: string | null, { x, y }: Point, size: number): SVGElement[] {
  const name = writeText({ x: mark ? x + size * 1.27 : x, y: y + size * 0.67 }, 'Brindlemark', {
    size: size / 2, weight: 700, colour: readThemeColour('--text-primary'),
  });
  return mark ? [createSvgElement('image', { href: mark, x, y, width: size, height: size }), name] : [name];
}

/** The first lines of a picture: what it shows, by which choices, and from which program it is. */
export function drawHeading(width: number, title: string, subtitle: string, mark: string | null): SVGElement[] {
  const [left, brandLeft] = [44, width - 235];
  return [
    writeText({ x: left, y: 51 }, title, {
      size: 28, weight: 750, colour: readThemeColour('--text-primary'), maximumWidth: brandLeft - left - 20,
    }),
    writeText({ x: left, y: 80 }, subtitle, {
      size: 15, weight: 400, colour: readThemeColour('--text-secondary'),
      // Programs that leave the font out may have a broader one.
      maximumWidth: (width - 2 * left) * 0.9,
    }),
    ...drawBrand(mark, { x: brandLeft, y: 27 }, 34),
  ];
}
