import type { SalesAnalyticsData, SalesAnalyticsPoint, SalesMetric } from '../../../../../shared/sales.ts';
import { getChoice } from '../../../controls/choice.ts';
import { findElement } from '../../../elements.ts';
import { t } from '../../../shell/translations.ts';
import { getAgencyName } from '../../../texts/agencyNames.ts';
import { type GraphQuery, readChoice } from './filters.ts';
import { type ChartStyle, graphState } from './state.ts';

/** An answer with the question that it belongs to: its labels are those of the question, whatever is chosen since. */
export interface GraphAnswer extends GraphQuery {
  data: SalesAnalyticsData;
}

export interface GraphSeries {
  id: string;
  name: string;
  /** The class that gives its colour. */
  colour: string;
  points: SalesAnalyticsPoint[];
}

/** How an answer is shown: by its question, and by the present choices that need no new read. */
export interface GraphLook {
  primaryMetric: SalesMetric;
  secondaryMetric: SalesMetric | 'none';
  style: ChartStyle;
  showAverage: boolean;
  /** Whether the series make a total: earnings of agencies do, two periods or revenues per download don't. */
  hasTotal: boolean;
}

/** All series of an answer, in the order of the legend. */
export function getSeries({ mode, data }: GraphAnswer): GraphSeries[] {
  if (mode !== 'compare') {
    return data.series.map(({ id, points }) => ({ id, name: getAgencyName(id), colour: `agency-${id}`, points }));
  }
  const { periodA, periodB } = data.comparison!.series;
  return [
    { id: 'period-a', name: t('sales.periodA'), colour: 'sales-series-0', points: periodA.points },
    { id: 'period-b', name: t('sales.periodB'), colour: 'sales-series-1', points: periodB.points },
  ];
}

/** Without those that are switched off in the legend. */
export function getVisibleSeries(answer: GraphAnswer): GraphSeries[] {
  return getSeries(answer).filter(({ id }) => !canHideSeries(answer) || !graphState.hiddenAgencies.has(id));
}

/** With a second metric, one series of everything that is selected. */
export function getDrawnSeries(answer: GraphAnswer, { secondaryMetric }: GraphLook): GraphSeries[] {
  const combined = answer.data.combinedSeries;
  if (secondaryMetric === 'none' || !combined) return getVisibleSeries(answer);
  return [{ id: 'combined', name: t('sales.combinedSelection'), colour: 'sales-series-0', points: combined.points }];
}

/** Whether the legend switches agencies off and on: in the overview of all of them, while each has its own series. */
export function canHideSeries(answer: GraphAnswer): boolean {
  const { mode, filters } = answer;
  return mode === 'overview' && filters.agencies.length === 0 && readLook(answer).secondaryMetric === 'none';
}

export function hasPoints(answer: GraphAnswer): boolean {
  return getSeries(answer).some(({ points }) => points.length > 0);
}

export function readLook({ mode, filters }: GraphAnswer): GraphLook {
  const primaryMetric = filters.primaryMetric ?? readChoice<SalesMetric>('sales-primary-metric', 'earnings');
  return {
    primaryMetric,
    secondaryMetric: filters.secondaryMetric === primaryMetric ? 'none' : filters.secondaryMetric,
    style: getChoice<ChartStyle>(findElement(`sales-${mode === 'compare' ? mode : 'overview'}-styles`)),
    showAverage: graphState.showAverage,
    hasTotal: mode !== 'compare' && addsUp(primaryMetric),
  };
}

/** What a metric is a share of, if it is one: of several columns or agencies it then makes an average, but no sum. */
export const SHARE_OF: Partial<Record<SalesMetric, 'downloads' | 'portfolioItems' | 'sellingAssets'>> = {
  rpd: 'downloads', rpi: 'portfolioItems', earningsPerAsset: 'sellingAssets',
};

export function addsUp(metric: SalesMetric): boolean {
  return !(metric in SHARE_OF);
}
