/*
 * Turns one column of the graph into the content of its tooltip: a title with the date and a row
 * of figures for each series that has a point there. Rows for single series and for the total go
 * through the same helper, which sums whatever points it is given. The two small functions at the
 * end choose the metrics and the class for a change.
 */
import { type SalesAnalyticsPoint, type SalesMetric, pointChangePercent } from '../../../../../shared/sales.ts';
import type { Tip, TipRow } from '../../../charts/tooltip.ts';
import { t } from '../../../shell/translations.ts';
import { formatChange } from '../../../texts/formats.ts';
import { metricLabel, metricValue } from '../labels.ts';
import type { GraphAnswer, GraphLook, GraphSeries } from './answer.ts';
import { chartDateLabel } from './formatting.ts';

/** The figures of one column: a row for each series, and their total where they stand on each other. */
export function describePoint(
  { mode, data: { granularity } }: GraphAnswer, drawn: GraphSeries[], look: GraphLook, index: number,
): Tip | null {
  // Series can differ in length, for instance two periods of a comparison, so those that end
  // before this column are left out. With none left there is no tip.
  const present = drawn.filter(({ points }) => points[index]);
  if (present.length === 0) return null;
  const { primaryMetric, secondaryMetric, style } = look;
  const metrics = listMetrics(primaryMetric, secondaryMetric);
  const isComparison = mode === 'compare';
  // The first column has no point before it, and a comparison shows no change at all.
  const hasChange = !isComparison && index > 0;

  /** Of one series, or of several that stand on each other. */
  const createRow = (
    name: string, colour: string, points: SalesAnalyticsPoint[], previous: SalesAnalyticsPoint[],
  ): TipRow => {
    const sum = (metric: SalesMetric, of = points) => of.reduce((total, point) => total + point[metric], 0);
    // The change is that of the sums, not a sum or average of the single changes. It follows the
    // primary metric, whatever other metrics the row lists.
    const change = pointChangePercent(sum(primaryMetric), sum(primaryMetric, previous));
    return {
      name,
      colour,
      isTotal: points.length > 1,
      values: [
        ...metrics.map(metric => ({ label: metricLabel(metric), text: metricValue(metric, sum(metric)) })),
        ...(hasChange ? [{ label: t('sales.vsPreviousPoint'), text: formatChange(change), look: getTrend(change) }] : []),
      ],
    };
  };

  const rows = present.map(({ name, colour, points }) => {
    const point = points[index]!;
    const fullName = isComparison ? `${name} · ${chartDateLabel(point, granularity)}` : name;
    // The slice holds the one point before, and is empty at index 0, since slice(-1, 0) selects
    // nothing.
    return createRow(fullName, colour, [point], points.slice(index - 1, index));
  });
  // At least two series are present here, so the row gets more than one point and is marked as a
  // total.
  if (style.startsWith('stacked') && present.length > 1 && !isComparison) {
    const pointsAt = (at: number) => present.flatMap(({ points }) => points.slice(at, at + 1));
    rows.push(createRow(t('sales.total'), '', pointsAt(index), index > 0 ? pointsAt(index - 1) : []));
  }
  return {
    title: chartDateLabel(present[0]!.points[index]!, granularity, isComparison),
    table: rows,
  };
}

/** Earnings and downloads, and what the graph shows besides. */
export function listMetrics(...shown: (SalesMetric | 'none')[]): SalesMetric[] {
  // The set drops repeats and keeps the order of first mention: 'downloads' with 'none' gives
  // earnings and downloads, with no third entry.
  return [...new Set<SalesMetric | 'none'>(['earnings', 'downloads', ...shown])].filter(metric => metric !== 'none');
}

/** The class that colours a gain or a loss. */
export function getTrend(change: number | null): string {
  // Null, for nothing to compare with, and a change of 0 both stay without a colour.
  if (!change) return '';
  return change > 0 ? 'is-up' : 'is-down';
}
