import { findElement } from '../elements.ts';
import { appPageLoadTimer } from '../shell/appPageLoadTimer.ts';
import type { PageName } from '../shell/fragments.ts';
import { type Reading, type ReadingDefinition, createReading } from './reading.ts';

interface FollowedPage {
  name: PageName;
  /** What else changes the drawing: by default the interface language. Colours come from the style sheets. */
  redrawOn?: ('lang' | 'color-theme')[];
}

interface PartDefinition<Data, Query> extends FollowedPage, ReadingDefinition<Data, Query> {}

interface PageDefinition<Data, Query> extends Omit<PartDefinition<Data, Query>, 'area'> {
  /** By default the whole page: a page that reads its parts separately names each part's own element. */
  area?: string;
  /** What the data is timed under: a page that reads its parts separately has a definition for each, as `sales:assets`. */
  dataKey?: string;
  /**
   * Whether a page that is shown reads again: by default when its data is old or an agency has brought new sales. After a
   * failed read, and for controls that ask for something else, it always does.
   */
  isDue?(): boolean;
  /** Called once, when the page's elements are there: connects the controls. */
  bind?(page: Page<Data>): void;
}

export type Page<Data> = Omit<Reading<Data>, 'isRunning'>;

/**
 * A page of the main window that shows data. When it is shown it reads what is due, and is else as it was drawn before; it
 * reads too when a new day begins while it is shown. During a read, elements of the class data-area in it are paled.
 *
 *     definePage({
 *       name: 'hot-sales',
 *       bind: page => bindFilters(findElement('hot-filters'), page.refresh),
 *       readQuery: () => ({ media: findElement<HTMLSelectElement>('hot-media').value }),
 *       load: query => window.api.getHotSalesOverview(query),
 *       draw: overview => drawMonths(layOutMonths(overview)),
 *       showFailure: () => showNotice(t('hotSales.loadError')),
 *     });
 */
export function definePage<Data, Query = undefined>(definition: PageDefinition<Data, Query>): Page<Data> {
  const { name, dataKey = name, isDue = () => appPageLoadTimer.shouldRefresh(dataKey) } = definition;
  let isBound = false;
  let isShownAgain = false;

  const area = definition.area ?? `page-${name}`;
  const reading = createReading({ ...definition, area }, {
    dataKey,
    // Shown after an agency's refresh, the page must not stay with an answer from before it.
    isOutdated: () => isShownAgain && isDue(),
  });

  followPage(definition, reading.redraw, () => {
    if (!isBound) {
      isBound = true;
      definition.bind?.(reading);
    }
    isShownAgain = reading.isRunning();
    // `hasNewQuery`: while the page was out of sight, a filter can have lost its agency, and now asks for all of them.
    const isOld = reading.hasFailed() || reading.hasNewQuery() || isDue();
    if (!isShownAgain && isOld) void reading.refresh();
  });
  window.addEventListener('app:day-changed', () => {
    if (isShown(name)) void reading.refresh();
  });
  // A new user who waits on this page sees the first figures come. Captured, the event arrives here before `.next-step`, by
  // which the waiting user is known, is taken away.
  window.addEventListener('app:agency-state-changed', ({ detail: { phase } }) => {
    if (phase === 'completed' && isShown(name) && findElement(area).querySelector('.next-step')) void reading.refresh();
  }, { capture: true });
  return reading;
}

/** A part of a page that reads for itself, when its page or its own controls ask for it. */
export function definePart<Data, Query = undefined>(definition: PartDefinition<Data, Query>): Page<Data> {
  const reading = createReading(definition);
  followPage(definition, reading.redraw, () => {
    // As for a page: a filter can have lost its agency, and what could not be read is tried again.
    if (reading.hasFailed() || (reading.getData() && reading.hasNewQuery())) void reading.refresh();
  });
  return reading;
}

/**
 * Calls `show` when the page is shown or is to read its first data ahead. Out of sight nothing is drawn anew: what has
 * changed meanwhile is drawn when the page is shown.
 */
function followPage({ name, redrawOn = ['lang'] }: FollowedPage, redraw: () => void, show: () => void): void {
  let needsRedraw = false;
  const showWhenLoaded = (announced: string) => {
    if (announced !== name || !findPage(name)?.firstElementChild) return;
    if (needsRedraw) redraw();
    needsRedraw = false;
    show();
  };
  window.addEventListener('app:ready', ({ detail }) => showWhenLoaded(detail.activePage));
  window.addEventListener('app:page-changed', ({ detail }) => showWhenLoaded(detail.page));
  new MutationObserver(() => {
    if (isShown(name)) redraw();
    else needsRedraw = true;
  }).observe(document.documentElement, { attributes: true, attributeFilter: redrawOn });
}

function isShown(name: PageName): boolean {
  return findPage(name)?.classList.contains('active') ?? false;
}

function findPage(name: PageName): HTMLElement | null {
  return document.getElementById(`page-${name}`);
}
