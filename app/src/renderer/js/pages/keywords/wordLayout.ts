import type { Size } from '../../charts/layout.ts';
import type { Point } from '../../charts/smoothing.ts';

/** Red, green and blue from 0 to 1. */
export type Rgb = readonly [number, number, number];

interface WordLook {
  /** Of the letters, in pixels. */
  size: number;
  /** From 0 for the lightest word to 1. */
  ratio: number;
  isUpright: boolean;
}

const MOST_STEPS = 1900;
const MARGIN = 5;
/** A little more than the 4.5 that small letters need: the screen rounds colours. */
const LEAST_CONTRAST = 4.55;

/** The more a word sells, the larger it is. Now and then one stands upright, which fills the gaps. */
export function chooseLooks(weights: readonly number[]): WordLook[] {
  const [least, most] = [Math.min(...weights), Math.max(...weights)];
  return weights.map((weight, index) => {
    const ratio = most === least ? 0.55 : (weight - least) / (most - least);
    return { ratio, size: 11 + ratio ** 0.72 * 52, isUpright: index > 2 && (index % 7 === 0 || index % 11 === 0) };
  });
}

/**
 * Gives each word, one after the other, the first free place on a spiral around the middle: its upper left corner, or null
 * when there is none.
 */
export function packCloud(words: readonly Size[], area: Size): (Point | null)[] {
  const placed: (Point & Size)[] = [];
  return words.map((word, index) => {
    const [width, height] = [Math.ceil(word.width) + MARGIN, Math.ceil(word.height) + MARGIN];
    for (let step = 0; step < MOST_STEPS; step += 1) {
      const angle = 0.43 * step + 0.7 * index;
      const radius = 2 + 0.28 * step;
      const x = Math.round(area.width / 2 + Math.cos(angle) * radius - width / 2);
      const y = Math.round(area.height / 2 + Math.sin(angle) * radius * 0.62 - height / 2);
      const isInside = x >= MARGIN && y >= MARGIN && x + width <= area.width - MARGIN && y + height <= area.height - MARGIN;
      const isFree = (other: Point & Size) => (
        x + width < other.x || x > other.x + other.width || y + height < other.y || y > other.y + other.height);
      if (!isInside || !placed.every(isFree)) continue;
      placed.push({ x, y, width, height });
      return { x, y };
    }
    return null;
  });
}

/**
 * Six hues in turn; heavier words are stronger and stand out more. On a dark ground that means lighter. Where a colour
 * would be hard to read on the ground, its lightness gives way.
 */
export function chooseColour(index: number, ratio: number, ground: Rgb): string {
  const [hue, saturation] = [72 + (index % 6) * 17, 54 + 25 * ratio];
  const isDark = getLuminance(ground) < 0.18;
  let lightness = 39 - 16 * ratio;
  if (isDark) lightness = 100 - lightness;
  while (getContrast(toRgb(hue, saturation, lightness), ground) < LEAST_CONTRAST) lightness += isDark ? 1 : -1;
  return `hsl(${hue} ${saturation.toFixed(1)}% ${lightness.toFixed(1)}%)`;
}

/** As accessibility rules measure it: from 1 to 21. */
function getContrast(one: Rgb, other: Rgb): number {
  const [darker, lighter] = [getLuminance(one), getLuminance(other)].sort((first, second) => first - second);
  return (lighter! + 0.05) / (darker! + 0.05);
}

function getLuminance(colour: Rgb): number {
  const [red, green, blue] = colour.map(part => (part <= 0.04045 ? part / 12.92 : ((part + 0.055) / 1.055) ** 2.4));
  return 0.2126 * red! + 0.7152 * green! + 0.0722 * blue!;
}

function toRgb(hue: number, saturation: number, lightness: number): Rgb {
  const [full, light] = [saturation / 100, lightness / 100];
  const getPart = (offset: number) => {
    const place = (offset + hue / 30) % 12;
    return light - full * Math.min(light, 1 - light) * Math.max(-1, Math.min(place - 3, 9 - place, 1));
  };
  return [getPart(0), getPart(8), getPart(4)];
}
