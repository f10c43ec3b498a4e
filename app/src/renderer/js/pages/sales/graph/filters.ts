/*
 * Reads the controls of the current graph mode into the question that is sent for sales data, and
 * tells whether its custom days may be asked for. The mode in graphState selects which controls
 * count. findRangeFault builds the same filters again and answers with a translation key, so
 * callers check it before they send anything.
 */
import type { AgencyId } from '../../../../../shared/agencies.ts';
import type {
  MediaFilter, SalesAnalyticsFilters, SalesAnalyticsPeriod, SalesGranularity, SalesMetric,
} from '../../../../../shared/sales.ts';
import { getCustomRange, isImpossibleDay } from '../../../controls/filters.ts';
import { findElement, readValue } from '../../../elements.ts';
import { validateOneYearRange, validateSevenDayRange } from './ranges.ts';
import { type GraphMode, graphState } from './state.ts';

/** What the graph is asked for. In the overview the answer serves every primary metric, so none is part of the question. */
interface GraphFilters extends SalesAnalyticsFilters {
  period: SalesAnalyticsPeriod;
  media: MediaFilter;
  /**
   * An empty list asks for all agencies. readAgencies puts at most one in it.
   */
  agencies: AgencyId[];
  secondaryMetric: SalesMetric | 'none';
}

/**
 * The mode stands beside the filters because the table also asks with the filter mode 'overview',
 * so the filters' own mode can't tell the two apart.
 */
export interface GraphQuery {
  mode: GraphMode;
  filters: GraphFilters;
}

export function analyticsFilters(): GraphFilters {
  switch (graphState.mode) {
    case 'overview': return {
      mode: 'overview',
      ...readPeriod('sales-period', readChoice('sales-period-filter', 'month')),
      media: readChoice('sales-media-filter', 'all'),
      agencies: readAgencies('sales-agency-filter'),
      secondaryMetric: readChoice('sales-secondary-metric', 'none'),
    };
    case 'compare': return {
      mode: 'compare',
      period: 'custom',
      media: readChoice('sales-compare-media', 'all'),
      agencies: readAgencies('sales-compare-agency'),
      primaryMetric: readChoice('sales-compare-metric', 'earnings'),
      secondaryMetric: 'none',
      compare: { customA: getCustomRange('sales-compare-a'), customB: getCustomRange('sales-compare-b') },
    };
    // The primary metric and the grouping are part of this question, unlike in the overview, so
    // another table metric makes another question.
    case 'table': return {
      mode: 'overview',
      ...readPeriod('sales-table-period', readChoice('sales-table-period', 'all')),
      media: readChoice('sales-table-media', 'all'),
      agencies: readAgencies('sales-table-agency'),
      primaryMetric: readChoice('sales-table-metric', 'earnings'),
      secondaryMetric: 'none',
      granularity: readChoice<SalesGranularity>('sales-table-grouping', 'monthly'),
    };
  }
}

/** The text that says why the chosen days can't be asked for; null when they can. */
export function findRangeFault(): string | null {
  const { period, customPeriod, compare } = analyticsFilters();
  if (period !== 'custom') return null;
  // Only the inputs of the current mode are checked, so a wrong day left in another mode doesn't
  // block this one.
  const controls = findElement(`sales-${graphState.mode}-controls`);
  if ([...controls.querySelectorAll('input')].some(isImpossibleDay)) return 'common.impossibleDay';
  if (compare) {
    const areLong = validateSevenDayRange(compare.customA) && validateSevenDayRange(compare.customB);
    return areLong ? null : 'sales.bothCompareSevenDays';
  }
  // A custom period without a comparison comes from readPeriod, which then always fills
  // customPeriod. The assertions here and below rest on that.
  if (graphState.mode === 'table') return validateOneYearRange(customPeriod!) ? null : 'sales.tableYearRangeHelp';
  return validateSevenDayRange(customPeriod!) ? null : 'sales.helpSevenDays';
}

/** A list without a choice, after a saved value that it no longer offers, counts as its first one. */
export function readChoice<Value extends string>(id: string, fallback: Value): Value {
  return readValue<Value>(id) || fallback;
}

/**
 * Days still standing in the inputs are left out while a preset period is chosen.
 */
function readPeriod(prefix: string, period: SalesAnalyticsPeriod) {
  return { period, customPeriod: period === 'custom' ? getCustomRange(prefix) : null };
}

function readAgencies(id: string): AgencyId[] {
  const agency = readChoice<AgencyId | 'all'>(id, 'all');
  return agency === 'all' ? [] : [agency];
}
