import type { PageName } from '../shell/components.ts';

export interface PageDefinition<Data, Query> {
  name: PageName;
  /** What the data is timed under: a page that reads its parts separately has a definition for each, as `sales:assets`. */
  dataKey?: string;
  /** Called once, when the page's elements are there: connects the controls. */
  bind?(page: Page<Data>): void;
  /** What the controls ask for, as plain data, and nothing else that changes. */
  readQuery?(): Query;
  /** Sends its request before it waits for anything, or the start-up does not wait for the page. */
  load(query: Query): Promise<Data>;
  draw(data: Data): void;
  showLoading?(loading: boolean): void;
  /** What was drawn before stays on the page. */
  showFailure?(error: unknown): void;
  /** What else changes the drawing: by default the interface language and the theme. */
  redrawOn?: ('lang' | 'color-theme')[];
}

export interface Page<Data> {
  /** Reads again for the controls as they are now; asked for during a read, once more after it. */
  refresh(): Promise<void>;
  /** Draws the held data again without a read. */
  redraw(): void;
  getData(): Data | null;
}

/**
 * A page of the main window that shows data. When it is announced it reads data that is due, else it draws what it holds.
 * One read runs at a time; an answer that the controls have overtaken is dropped and read anew.
 *
 *     definePage({
 *       name: 'hot-sales',
 *       bind: page => findMediaFilter().addEventListener('change', page.refresh),
 *       readQuery: () => ({ media: findMediaFilter().value }),
 *       load: query => window.api.getHotSalesOverview(query),
 *       draw: overview => drawMonths(layOutMonths(overview)),
 *       showFailure: () => showNotice(window.t('hotSales.loadError')),
 *     });
 */
export function definePage<Data, Query = undefined>(definition: PageDefinition<Data, Query>): Page<Data> {
  const { name, dataKey = name, load, draw, redrawOn = ['lang', 'color-theme'] } = definition;
  const page: Page<Data> = { refresh, redraw, getData: () => held?.data ?? null };
  let held: { data: Data } | null = null;
  let bound = false;
  let loading = false;
  let announcedWhileLoading = false;
  let askedWhileLoading = false;

  function start(): void {
    if (!document.getElementById(`page-${name}`)?.firstElementChild) return;
    if (!bound) {
      bound = true;
      definition.bind?.(page);
    }
    if (loading) announcedWhileLoading = true;
    else if (window.appPageLoadTimer.shouldRefresh(dataKey)) void refresh();
    else redraw();
  }

  function redraw(): void {
    if (held) draw(held.data);
  }

  async function refresh(): Promise<void> {
    if (loading) {
      askedWhileLoading = true;
      return;
    }
    loading = true;
    try {
      definition.showLoading?.(true);
      while (await readOnce());
    } finally {
      // Whatever fails in the page's own functions, its next read must be possible.
      loading = false;
      definition.showLoading?.(false);
    }
  }

  /** Answers whether another read must follow at once. */
  async function readOnce(): Promise<boolean> {
    const timer = window.appPageLoadTimer;
    const query = definition.readQuery?.() as Query;
    const sent = JSON.stringify(query);
    const isOvertaken = () => JSON.stringify(definition.readQuery?.()) !== sent;
    const token = timer.startDataLoad(dataKey);
    announcedWhileLoading = askedWhileLoading = false;
    try {
      const data = await load(query);
      if (isOvertaken()) return true;
      timer.dataReceived(token);
      held = { data };
      draw(data);
      timer.dataRendered(token);
      // Shown after an agency's refresh, the page must not stay with an answer from before it.
      return askedWhileLoading || (announcedWhileLoading && timer.shouldRefresh(dataKey));
    } catch (error) {
      timer.dataFailed(token, error);
      console.error(`[${name}] Could not load:`, error);
      if (askedWhileLoading || isOvertaken()) return true;
      definition.showFailure?.(error);
      return false;
    }
  }

  window.addEventListener('app:ready', ({ detail }) => {
    if (detail.activePage === name) start();
  });
  window.addEventListener('app:page-changed', ({ detail }) => {
    if (detail.page === name) start();
  });
  new MutationObserver(redraw).observe(document.documentElement, { attributes: true, attributeFilter: redrawOn });
  return page;
}
