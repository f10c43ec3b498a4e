/*
 * Turns the screens that the browser reports into displays and picks one of them, or a place on
 * one, for a window. The async functions read the screens anew on each call; the `find` functions
 * work on a list already read, which must not be empty. All bounds share one coordinate system, so
 * displays and windows can be compared directly.
 */
import { type BrowserProcess, withBrowser } from './browserProcess.ts';
import type { Bounds, Display, Size } from './types.ts';

const FREE_SPACE = 32;

interface ScreenInfo {
  left: number;
  top: number;
  width: number;
  height: number;
  availLeft: number;
  availTop: number;
  availWidth: number;
  availHeight: number;
  isPrimary: boolean;
}

export async function readDisplays({ connection }: BrowserProcess): Promise<Display[]> {
  const { screenInfos } = await connection.send<{ screenInfos: ScreenInfo[] }>('Emulation.getScreenInfos');
  return screenInfos.map(toDisplay);
}

export async function getPrimaryDisplay(): Promise<Display> {
  return findPrimaryDisplay(await withBrowser('', readDisplays));
}

export function findPrimaryDisplay(displays: Display[]): Display {
  // Without a display marked as primary, the first in the list stands in.
  return displays.find(display => display.isPrimary) ?? displays[0]!;
}

/** The display that shows most of the bounds; for bounds beside all displays the nearest one. */
export async function getDisplayMatching(bounds: Bounds): Promise<Display> {
  return findDisplayMatching(await withBrowser('', readDisplays), bounds);
}

export function findDisplayMatching(displays: Display[], bounds: Bounds): Display {
  const ranked = displays.map(display => ({
    display,
    overlap: measureOverlap(display.bounds, bounds),
    distance: measureDistance(display.bounds, bounds),
  }));
  // Distance decides only between equal overlaps, chiefly when all are 0.
  ranked.sort((a, b) => b.overlap - a.overlap || a.distance - b.distance);
  return ranked[0]!.display;
}

/** With some free space around a window that would else cover everything. */
export function placeInCenter(workArea: Bounds, size: Size): Bounds {
  // A width of 3000 in a work area 1920 wide at x 0 becomes 1888, placed at x 16.
  const width = Math.min(size.width, workArea.width - FREE_SPACE);
  const height = Math.min(size.height, workArea.height - FREE_SPACE);
  return {
    x: Math.round(workArea.x + (workArea.width - width) / 2),
    y: Math.round(workArea.y + (workArea.height - height) / 2),
    width,
    height,
  };
}

function toDisplay(screen: ScreenInfo): Display {
  return {
    bounds: { x: screen.left, y: screen.top, width: screen.width, height: screen.height },
    workArea: { x: screen.availLeft, y: screen.availTop, width: screen.availWidth, height: screen.availHeight },
    isPrimary: screen.isPrimary,
  };
}

function measureOverlap(a: Bounds, b: Bounds): number {
  const width = Math.min(a.x + a.width, b.x + b.width) - Math.max(a.x, b.x);
  const height = Math.min(a.y + a.height, b.y + b.height) - Math.max(a.y, b.y);
  // A gap gives a negative extent. Unclamped, gaps of 10 and 20 would multiply to an overlap of
  // 200.
  return Math.max(width, 0) * Math.max(height, 0);
}

function measureDistance(a: Bounds, b: Bounds): number {
  // The gap between the two, or 0 where they share this range: a display from 0 to 1920 and bounds
  // from 2000 on give 80.
  const horizontal = Math.max(a.x - (b.x + b.width), b.x - (a.x + a.width), 0);
  const vertical = Math.max(a.y - (b.y + b.height), b.y - (a.y + a.height), 0);
  return Math.hypot(horizontal, vertical);
}
