/*
 * Runs the sales highlights page: the tabs and filters form the query, and each answer is drawn
 * with its own view and limit. The chosen view lives in a module variable, apart from the view on
 * screen, so the tabs and cards change together when the answer arrives. Months and notice share
 * one place, and showNotice decides which of them is visible.
 */
import type { HotSalesOverview, HotSalesQuery, HotSalesView } from '../../../../shared/hotSales.ts';
import { setChoice } from '../../controls/choice.ts';
import { bindFilters } from '../../controls/filters.ts';
import { createFirstStep } from '../../controls/firstStep.ts';
import { moveFocus } from '../../controls/rovingKeys.ts';
import { findElement, readValue } from '../../elements.ts';
import { showText } from '../../shell/translations.ts';
import { definePage } from '../definePage.ts';
import { drawNews } from '../drawNews.ts';
import { drawMonths } from './months.ts';

/** The chosen view. The page shows that of the last answer until the next one is there. */
let view: HotSalesView = 'first';

const page = definePage<HotSalesOverview, HotSalesQuery>({
  name: 'hot-sales',
  bind({ refresh }) {
    bindViews(refresh);
    bindFilters(findElement('hot-filters'), refresh);
  },
  // Read anew for each query, so the choices of that moment count. The limit comes from the field
  // as text and has to be made a number.
  readQuery: () => ({
    view,
    period: readValue('hot-period'),
    agency: readValue('hot-agency'),
    media: readValue('hot-media'),
    metric: readValue('hot-metric'),
    limit: Number(readValue('hot-limit')) as HotSalesQuery['limit'],
  }),
  load: query => window.api.getHotSalesOverview(query),
  draw(overview) {
    // Months that answer another question would stand below the chosen filters.
    if (!page.hasFailed()) draw(overview);
  },
  showFailure() {
    // After a failure there is no answer to take the view from, so the tabs move to the chosen
    // one.
    showView(view);
    showNotice('hotSales.loadError');
  },
});

function bindViews(refresh: () => void): void {
  const tabs = findElement('hot-views');
  tabs.addEventListener('click', ({ target }) => {
    const tab = (target as Element).closest('button');
    if (!tab || tab.value === view) return;
    // Set before refresh, because readQuery takes the view from this variable. The selected tab
    // itself is not changed here.
    view = tab.value as HotSalesView;
    refresh();
  });
  // Moving by key clicks the tab reached, so mouse and keyboard take the same path; other keys
  // must give no button.
  tabs.addEventListener('keydown', event => moveFocus(event, tabs.querySelectorAll('button'))?.click());
  setChoice(tabs, view);
}

function draw(overview: HotSalesOverview): void {
  // The view comes from the answer, not from the variable, which may already hold a newer choice.
  showView(overview.view);
  showNotice(overview.months.length === 0 ? 'hotSales.noData' : null);
  findElement('page-hot-sales').dataset.limit = String(overview.limit);
  drawNews('hot-months', overview, drawMonths);
}

function showView(shown: HotSalesView): void {
  findElement('page-hot-sales').dataset.view = shown;
  setChoice(findElement('hot-views'), shown);
}

/** Shows a message in the place of the months; null shows these again. */
function showNotice(key: string | null): void {
  findElement('hot-months').hidden = key !== null;
  findElement('hot-notice').hidden = key === null;
  if (key === null) return;
  showText(findElement('hot-notice-text'), key);
  // The first step belongs to the empty result alone. For another message the call has no
  // arguments and removes one left from before.
  findElement('hot-first-step').replaceChildren(...(key === 'hotSales.noData' ? createFirstStep() : []));
}
