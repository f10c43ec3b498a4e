import { NONE } from '../../database/salesData/index.ts';

/** From the highest. One edge of the given length is enough, whichever way the picture or video lies. */
const RESOLUTIONS = [
  { label: '8K+', longEdge: 7680, shortEdge: 4320 },
  { label: 'True 4K', longEdge: 4096, shortEdge: Infinity },
  { label: '4K / UHD', longEdge: 3840, shortEdge: 2160 },
  { label: '2.5K / QHD', longEdge: 2560, shortEdge: 1440 },
  { label: 'Full HD', longEdge: 1920, shortEdge: 1080 },
  { label: 'HD', longEdge: 1280, shortEdge: 720 },
  { label: 'Below HD', longEdge: 0, shortEdge: 0 },
];
export const RESOLUTION_ORDER = RESOLUTIONS.map(({ label }) => label);

export const DURATION_ORDER = ['< 10 s', '10–20 s', '20–30 s', '30–40 s', '> 40 s'];

/** From the highest, with the least amount in US dollars. */
const SALE_VALUES = [
  { label: '$50+', least: 50 },
  { label: '$10–$49.99', least: 10 },
  { label: '$2–$9.99', least: 2 },
  { label: '$0.50–$1.99', least: 0.5 },
  { label: '$0.10–$0.49', least: 0.1 },
  { label: '< $0.10', least: 0 },
];
export const SALE_VALUE_ORDER = SALE_VALUES.map(({ label }) => label);

/** With the size in MB that the files stay below. */
const FILE_SIZES = [
  { label: '< 5 MB', below: 5 },
  { label: '5–19 MB', below: 20 },
  { label: '20–49 MB', below: 50 },
  { label: '50–99 MB', below: 100 },
  { label: '100–249 MB', below: 250 },
  { label: '250–499 MB', below: 500 },
  { label: '500+ MB', below: Infinity },
];
export const FILE_SIZE_ORDER = FILE_SIZES.map(({ label }) => label);
const BYTES_PER_MB = 2 ** 20;

// A band is the place of its label in the list above, since a million sales are asked for theirs. What no agency tells is
// NaN here, and its band is `NONE`.

export function resolutionCategory(width: number, height: number): number {
  if (!(width > 0 && height > 0)) return NONE;
  const [long, short] = width > height ? [width, height] : [height, width];
  return RESOLUTIONS.findIndex(({ longEdge, shortEdge }) => long >= longEdge || short >= shortEdge);
}

export function soldDurationBand(seconds: number): number {
  if (!(seconds >= 0)) return NONE;
  return seconds > 40 ? 4 : Math.min(Math.floor(seconds / 10), 3);
}

export function soldFileSizeBand(bytes: number): number {
  return bytes > 0 ? FILE_SIZES.findIndex(({ below }) => bytes / BYTES_PER_MB < below) : NONE;
}

export function saleValueBand(amount: number): number {
  return SALE_VALUES.findIndex(({ least }) => amount >= least);
}
