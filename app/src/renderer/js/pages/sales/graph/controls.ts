/*
 * Sets the graph's controls by its mode and by the choices made in them, and swaps the two
 * compared periods. The syncing works everything out anew from the shared graph state and the
 * present form values, so it can run after any change.
 */
import { allowStacking } from '../../../controls/choice.ts';
import { readDay, showOwnPeriods } from '../../../controls/filters.ts';
import { findElement, markPressed, setDisabled } from '../../../elements.ts';
import { t } from '../../../shell/translations.ts';
import { addsUp } from './answer.ts';
import { syncExpandedButton } from './expanded.ts';
import { readChoice } from './filters.ts';
import { minimumOneYearEnd } from './ranges.ts';
import { type GraphMode, graphState } from './state.ts';

const MODES: GraphMode[] = ['overview', 'compare', 'table'];

/** Brings every control of the graph in line with the mode and with the others. */
export function syncControls(): void {
  const { mode } = graphState;
  for (const name of MODES) {
    const bar = findElement(`sales-${name}-controls`);
    bar.hidden = name !== mode;
    showOwnPeriods(bar);
  }
  findElement('sales-expand-chart').hidden = mode === 'table';
  syncExpandedButton();
  // A table has no picture to save, so the entries for pictures go with the expand button.
  for (const entry of document.querySelectorAll<HTMLElement>('#sales-analytics-export-menu [data-picture]')) {
    entry.hidden = mode === 'table';
  }
  syncSecondaryMetricAvailability();
  // Metrics that are a share of something, such as rpd, can't be stacked, because their values
  // make no sum. Each list of styles follows the metric of its own mode.
  allowStacking(findElement('sales-overview-styles'), addsUp(readChoice('sales-primary-metric', 'earnings')));
  allowStacking(findElement('sales-compare-styles'), addsUp(readChoice('sales-compare-metric', 'earnings')));
  syncTableControls();
  for (const id of ['sales-overview-average', 'sales-compare-average']) markPressed(findElement(id), graphState.showAverage);
}

/** An empty date moves as an empty one. */
export function swapPeriods(): void {
  for (const end of ['from', 'to']) {
    const [a, b] = ['a', 'b'].map(period => findElement<HTMLInputElement>(`sales-compare-${period}-${end}`));
    // The right side is read in full before either field is written. Values set by a script fire
    // no change event, so listeners on these fields don't hear of the swap.
    [a!.value, b!.value] = [b!.value, a!.value];
  }
}

/** A metric has one axis: the second one is another, and only the overview has it. */
function syncSecondaryMetricAvailability(): void {
  const list = findElement<HTMLSelectElement>('sales-secondary-metric');
  const primary = readChoice('sales-primary-metric', 'earnings');
  for (const option of list.options) option.disabled = option.value === primary;
  // Disabling an option doesn't deselect it, so a list that stands on the primary metric has to be
  // reset. Leaving the overview resets it too, and coming back doesn't restore the earlier choice.
  if (graphState.mode !== 'overview' || list.value === primary) list.value = 'none';
}

function syncTableControls(): void {
  const from = readDay(findElement('sales-table-period-from'));
  // Without a first day the limit is cleared, or that of an earlier day would remain.
  findElement<HTMLInputElement>('sales-table-period-to').min = from ? minimumOneYearEnd(from) : '';
  const isMonthly = readChoice('sales-table-grouping', 'monthly') === 'monthly';
  setDisabled(findElement<HTMLInputElement>('sales-table-year-totals'), !isMonthly);
  const order = findElement<HTMLInputElement>('sales-table-newest-first');
  const text = t(order.checked ? 'sales.newestFirst' : 'sales.oldestFirst');
  // The text names the present order, not the one that a click would bring.
  order.ariaLabel = order.parentElement!.title = text;
}
