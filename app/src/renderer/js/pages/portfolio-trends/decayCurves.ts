import type { DecayGroup, MediaGroup } from '../../../../shared/portfolioTrends.ts';
import { type Plot, scaleTo } from '../../charts/layout.ts';
import type { Point } from '../../charts/smoothing.ts';

/** The curves in a plot, for the page as for a picture. */
interface DecayCurves {
  /** Each with the group's place, which gives its colour. */
  lines: { series: number; points: Point[] }[];
  grid: { y: number; value: number }[];
  labels: { x: number; month: number }[];
  /** Where the established level of every batch lies. */
  levelY: number;
  lastMonth: number;
  xOf(month: number): number;
}

const LEAST_MONTHS = 12;
/** A batch that sells far better later on would else press all other curves flat. */
const HIGHEST_PERCENT = 250;

/** The groups that have a curve and aren't switched off. */
export function listShown(groups: DecayGroup[], hidden: ReadonlySet<MediaGroup>): DecayGroup[] {
  return groups.filter(({ id, eligible, points }) => eligible && points.length > 0 && !hidden.has(id));
}

export function layOutCurves(groups: DecayGroup[], shown: DecayGroup[], plot: Plot): DecayCurves {
  const points = shown.flatMap(group => group.points);
  const lastMonth = points.reduce((last, { month }) => Math.max(last, month), LEAST_MONTHS);
  const highest = points.reduce((most, { value }) => Math.max(most, value), 100);
  const top = Math.min(Math.ceil(highest / 25) * 25, HIGHEST_PERCENT);
  const yOf = scaleTo(plot, top);
  const xOf = (month: number) => plot.left + (month / lastMonth) * (plot.right - plot.left);
  const step = lastMonth > 36 ? 12 : 6;
  return {
    lines: shown.map(group => ({
      series: groups.indexOf(group),
      points: group.points.map(({ month, value }) => ({ x: xOf(month), y: yOf(Math.min(value, top)) })),
    })),
    grid: [...new Set([top, 100, 50, 25, 0])].map(value => ({ y: yOf(value), value })),
    labels: Array.from({ length: Math.floor(lastMonth / step) + 1 }, (_, index) => (
      { x: xOf(index * step), month: index * step })),
    levelY: yOf(100),
    lastMonth,
    xOf,
  };
}
