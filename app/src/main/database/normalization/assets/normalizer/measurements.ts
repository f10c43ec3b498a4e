/*
 * Reads the size, length, frame rate, file size and views of an item from its raw record. Tables
 * name the keys of each agency, `readFirst` picks the value, and `toInteger` or `toNumber` makes
 * it a number or null. Two agencies differ: Adobe's duration is converted, and Shutterstock's file
 * size is searched for in nested records.
 */
import { readFirst, toInteger, toNumber, type KeysByAgency, type RawRecord } from './generalHelpers.ts';

// Getty's sizes are those of the preview and Pond5's an aspect ratio: neither tells the pixels of the file.
const WIDTH_KEYS: KeysByAgency = {
  adobe: ['originalVideoWidth', 'width'],
  depositphotos: ['width'],
  shutterstock: ['masterWidth'],
  dreamstime: ['width'],
};

/**
 * Keep the agencies in step with `WIDTH_KEYS`: the two sides are read separately.
 */
const HEIGHT_KEYS: KeysByAgency = {
  adobe: ['originalVideoHeight', 'height'],
  depositphotos: ['height'],
  shutterstock: ['masterHeight'],
  dreamstime: ['height'],
};

const DURATION_KEYS: KeysByAgency = {
  getty: ['clipLength'],
  adobe: ['videoDurationInMs'],
  pond5: ['durationSeconds'],
  shutterstock: ['duration'],
};

const FPS_KEYS: KeysByAgency = {
  pond5: ['fps'],
  shutterstock: ['fps'],
};

const FILE_SIZE_KEYS: KeysByAgency = {
  pond5: ['fileSizeBytes'],
  dreamstime: ['fileSizeBytes'],
};

const VIEWS_KEYS: KeysByAgency = {
  adobe: ['nbViews', 'nb_views'],
  depositphotos: ['views'],
  pond5: ['views'],
};

export function getDimensions(agencyId: string, raw: RawRecord): { width_px: number | null; height_px: number | null } {
  return {
    width_px: toInteger(readFirst(raw, WIDTH_KEYS[agencyId])),
    height_px: toInteger(readFirst(raw, HEIGHT_KEYS[agencyId])),
  };
}

export function getDurationSeconds(agencyId: string, raw: RawRecord): number | null {
  const duration = toNumber(readFirst(raw, DURATION_KEYS[agencyId]));
  // Adobe's value is in milliseconds: 15500 gives 15.5. Without the check for null, a missing
  // duration would become 0, as `null / 1000` is 0 in JavaScript.
  return agencyId === 'adobe' && duration !== null ? duration / 1000 : duration;
}

export function getFps(agencyId: string, raw: RawRecord): number | null {
  return toNumber(readFirst(raw, FPS_KEYS[agencyId]));
}

export function getFileSizeBytes(agencyId: string, raw: RawRecord): number | null {
  if (agencyId !== 'shutterstock') return toInteger(readFirst(raw, FILE_SIZE_KEYS[agencyId]));
  // The largest rendition is the original.
  const sizes = collectFileSizes(raw.sizes);
  // `Math.max` of nothing is -Infinity, so an empty list must be caught first. Sizes 1200 and
  // 5400.9 give 5400.
  return sizes.length === 0 ? null : Math.trunc(Math.max(...sizes));
}

export function getViews(agencyId: string, raw: RawRecord): number | null {
  return toInteger(readFirst(raw, VIEWS_KEYS[agencyId]));
}

/** Every readable `fileSize` at any depth below a value. */
export function collectFileSizes(value: unknown): number[] {
  // Plain values end the recursion; lists and records are both entered through `Object.values`.
  if (typeof value !== 'object' || value === null) return [];
  const ownSize = Array.isArray(value) ? null : toNumber((value as RawRecord).fileSize);
  const innerSizes = Object.values(value).flatMap(collectFileSizes);
  // An unreadable size is left out, but what lies below is still searched: `{ fileSize: "10",
  // parts: [{ fileSize: 20 }] }` gives [10, 20].
  return ownSize === null ? innerSizes : [ownSize, ...innerSizes];
}
