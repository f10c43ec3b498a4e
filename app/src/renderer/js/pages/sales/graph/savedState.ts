/*
 * Keeps the settings of the sales page in local storage and puts part of them back. Saving reads
 * the controls and the shared graph state into one JSON object; restoring writes stored values
 * into the controls, then fills the comparison dates that are still empty. Both work on the page's
 * elements, so these must exist before either is called. Stored data is treated as unknown:
 * choices from a fixed list are checked against it and fall back to a default.
 */
import { addDays } from '../../../../../shared/calendar.ts';
import { getChoice, setChoice } from '../../../controls/choice.ts';
import { findElement, readValue } from '../../../elements.ts';
import { readChoice } from './filters.ts';
import { localDateInputValue } from './ranges.ts';
import { type ChartStyle, graphState } from './state.ts';

/** Users have these settings stored under the name `pallorin`: with another one, they would be forgotten. */
const STORAGE_KEY = 'pallorin:sales-page-state';

/**
 * The styles accepted from storage. The compiler does not notice when a new member of ChartStyle
 * is absent here; a saved one would then come back as 'line'.
 */
const CHART_STYLES: ChartStyle[] = ['line', 'bar', 'stacked-bar', 'stacked-lines'];

/** Saved fields that hold just a control's value, and the control's id. */
const KEPT_VALUES = {
  periodFrom: 'sales-period-from',
  periodTo: 'sales-period-to',
  tablePeriodFrom: 'sales-table-period-from',
  tablePeriodTo: 'sales-table-period-to',
  tableMedia: 'sales-table-media',
  tableAgency: 'sales-table-agency',
  tableMetric: 'sales-table-metric',
  compareAFrom: 'sales-compare-a-from',
  compareATo: 'sales-compare-a-to',
  compareBFrom: 'sales-compare-b-from',
  compareBTo: 'sales-compare-b-to',
  compareAgency: 'sales-compare-agency',
  compareMedia: 'sales-compare-media',
  compareMetric: 'sales-compare-metric',
};

type SavedState = Partial<Record<string, unknown>>;

export function persistState(): void {
  // One control holds both whether there are percentages and what they compare with. It is stored
  // as two fields: 'none' becomes false with the basis 'previous', 'last-year' becomes true with
  // 'last-year'.
  const basis = readChoice('sales-table-include-percent', 'none');
  localStorage.setItem(STORAGE_KEY, JSON.stringify({
    mode: graphState.mode,
    agency: readChoice('sales-agency-filter', 'all'),
    period: readValue('sales-period-filter'),
    media: readValue('sales-media-filter'),
    primaryMetric: readValue('sales-primary-metric'),
    secondaryMetric: readValue('sales-secondary-metric'),
    overviewChartStyle: getChoice(findElement('sales-overview-styles')),
    showAverage: graphState.showAverage,
    ...Object.fromEntries(Object.entries(KEPT_VALUES).map(([field, id]) => [field, readValue(id)])),
    tablePeriod: readValue('sales-table-period'),
    tableGrouping: readValue('sales-table-grouping'),
    tableIncludePercent: basis !== 'none',
    tableChangeBasis: basis === 'none' ? 'previous' : basis,
    tableNewestFirst: findElement<HTMLInputElement>('sales-table-newest-first').checked,
    tableYearTotals: findElement<HTMLInputElement>('sales-table-year-totals').checked,
    compareChartStyle: getChoice(findElement('sales-compare-styles')),
  }));
}

/** Every start of the program begins with the same overview; the table and the comparison are as they were left. */
export function restoreState(): void {
  const text = localStorage.getItem(STORAGE_KEY);
  // Text that is no JSON, or JSON that is just null, ends in the catch with a warning, so the page
  // still starts. Controls set before an error keep their new values.
  try {
    if (text !== null) applyState(JSON.parse(text));
  } catch (error) {
    console.warn('Could not restore Sales page state:', error);
  }
  // Runs after the stored dates are in their fields, as it fills empty ones only, and outside the
  // try, so that it also follows a failed restore.
  ensureCompareDateDefaults();
}

function applyState(saved: SavedState): void {
  // A field that is absent or an empty string leaves its control as it is.
  for (const [field, id] of Object.entries(KEPT_VALUES)) if (saved[field]) setValue(id, saved[field]);
  if (saved.tablePeriod) setValue('sales-table-period', pick(saved.tablePeriod, ['year', 'all', 'custom'], 'all'));
  if (saved.tableGrouping) setValue('sales-table-grouping', pick(saved.tableGrouping, ['monthly', 'yearly'], 'monthly'));
  const basis = pick(saved.tableChangeBasis, ['previous', 'last-year'], 'previous');
  // Joins the two stored fields into the one control again; the basis counts only where
  // percentages were on.
  setValue('sales-table-include-percent', saved.tableIncludePercent === true ? basis : 'none');
  // The two checkboxes differ when nothing is stored: newest first is then on, year totals are
  // off.
  findElement<HTMLInputElement>('sales-table-newest-first').checked = saved.tableNewestFirst !== false;
  findElement<HTMLInputElement>('sales-table-year-totals').checked = saved.tableYearTotals === true;
  // Older versions kept the style as `compareStyle`.
  const style = pick(saved.compareChartStyle ?? saved.compareStyle, CHART_STYLES, 'line');
  setChoice(findElement('sales-compare-styles'), style);
}

/** Two periods of thirty days up to today, one directly after the other; days that are already there stay. */
function ensureCompareDateDefaults(): void {
  const today = localDateInputValue(new Date());
  // Both ends count, so 59 to 30 days ago and 29 to 0 days ago are thirty days each. On 30 June
  // that gives 2 to 31 May and 1 to 30 June.
  const daysAgo = { 'a-from': 59, 'a-to': 30, 'b-from': 29, 'b-to': 0 };
  for (const [name, count] of Object.entries(daysAgo)) {
    const field = findElement<HTMLInputElement>(`sales-compare-${name}`);
    field.value ||= addDays(today, -count);
  }
}

/**
 * Returns the matching entry of the list rather than the stored value, which gives the result its
 * type without a cast.
 */
function pick<Value extends string>(wanted: unknown, offered: Value[], fallback: Value): Value {
  return offered.find(value => value === wanted) ?? fallback;
}

function setValue(id: string, value: unknown): void {
  // A select takes only a value that one of its options has, so the options must be there before
  // this is called.
  findElement<HTMLSelectElement | HTMLInputElement>(id).value = String(value);
}
