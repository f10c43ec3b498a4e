import { STARTUP_PAGES, type StartupPage } from '../../../shared/application.ts';
import type { PageName } from './fragments.ts';
import { activePage } from './router.ts';
import { appState } from './state.ts';

/** The pages that read their first data while the welcome window shows; the dashboard starts by being shown. */
export const STARTUP_DATA_PAGES = [
  'sales', 'portfolio', 'collections', 'goals', 'portfolio-trends', 'sales-stats', 'upload-stats', 'keywords', 'hot-sales',
  'rank-tracking',
] as const satisfies PageName[];

export const DEFAULT_PAGE_DATA_MAX_AGE = 300_000;

/** One read of a page's data. A page that reads its parts separately has a key for each, such as `sales:assets`. */
export interface PageDataToken {
  id: number;
  page: string;
  startedAt: number;
  receivedAt?: number;
}

/** The last drawn load of a key. */
export interface PageDataTiming {
  page: string;
  requestedAfterMs: number;
  requestMs: number;
  renderMs: number;
  totalMs: number;
  /** Wall clock: the age of the data counts from here. */
  loadedAt: number;
  stale: boolean;
  paintedAfterMs?: number;
}

/** How long a page's fragment took to load. */
export interface PageLoadTiming {
  page: string;
  file: string;
  durationMs: number;
  loadedAfterMs: number;
}

interface PageClock {
  startedAt: number;
  /** Milliseconds of a clock that never jumps. */
  now(): number;
  wallClock(): number;
  afterPaint(callback: () => void): void;
}

export const rendererStartedAt = performance.now();

const browserClock: PageClock = {
  startedAt: rendererStartedAt,
  now: () => performance.now(),
  wallClock: () => Date.now(),
  afterPaint: callback => requestAnimationFrame(() => requestAnimationFrame(callback)),
};

export type PageLoadTimer = ReturnType<typeof createPageLoadTimer>;

export function createPageLoadTimer(clock = browserClock, reportLoaded = reportStartupPage) {
  const timings = new Map<string, PageDataTiming>();
  /** Always empty: the fragments come from the computer's own disk. */
  const fragmentTimings: PageLoadTiming[] = [];
  /** By page, the last read that had begun when its data became old: the answer may be older than the change. */
  const lastOldReads = new Map<string, number>();

  function startDataLoad(page: string): PageDataToken {
    const token = { id: ++appState.pageDataRequestId, page, startedAt: clock.now() };
    console.debug(`[page-data] ${page} requested at ${inMs(token.startedAt - clock.startedAt)}`);
    return token;
  }

  function dataReceived(token?: PageDataToken | null): void {
    if (!token) return;
    token.receivedAt = clock.now();
    console.debug(`[page-data] ${token.page} data received in ${inMs(token.receivedAt - token.startedAt)}`);
  }

  function dataRendered(token?: PageDataToken | null): PageDataTiming | undefined {
    if (!token) return undefined;
    const renderedAt = clock.now();
    const receivedAt = token.receivedAt ?? renderedAt;
    const timing: PageDataTiming = {
      page: token.page,
      requestedAfterMs: token.startedAt - clock.startedAt,
      requestMs: receivedAt - token.startedAt,
      renderMs: renderedAt - receivedAt,
      totalMs: renderedAt - token.startedAt,
      loadedAt: clock.wallClock(),
      stale: [...lastOldReads].some(([name, lastId]) => token.id <= lastId && concerns(name, token.page)),
    };
    timings.set(token.page, timing);
    if (isStartupPage(token.page)) reportLoaded(token.page);
    const recorded = { ...timing };
    clock.afterPaint(() => {
      const paintedAt = clock.now();
      timing.renderMs = paintedAt - receivedAt;
      timing.totalMs = paintedAt - token.startedAt;
      timing.paintedAfterMs = paintedAt - clock.startedAt;
      console.debug(`[page-data] ${token.page} visible in ${inMs(timing.totalMs)} `
        + `(${inMs(timing.requestMs)} data, ${inMs(timing.renderMs)} render + paint)`);
    });
    return recorded;
  }

  function dataFailed(token: PageDataToken | null | undefined, error: unknown): void {
    if (!token) return;
    console.warn(`[page-data] ${token.page} failed after ${inMs(clock.now() - token.startedAt)}`, error);
  }

  function shouldRefresh(page: string, maxAge = DEFAULT_PAGE_DATA_MAX_AGE): boolean {
    const timing = timings.get(page);
    return !timing || timing.stale || clock.wallClock() - timing.loadedAt > maxAge;
  }

  /** Marks what has been read for a page, or for every page, as old. */
  function invalidateData(page = ''): void {
    lastOldReads.set(page, appState.pageDataRequestId);
    for (const timing of timings.values()) {
      if (concerns(page, timing.page)) timing.stale = true;
    }
    console.debug(`[page-data] ${page || 'all page caches'} invalidated`);
  }

  function displaySummary() {
    const rows = fragmentTimings.map(timing => ({
      'Page': timing.page,
      'Load duration (ms)': timing.durationMs.toFixed(1),
      'Loaded after startup (ms)': timing.loadedAfterMs.toFixed(1),
    }));
    console.groupCollapsed(`[page-load] Startup page timings (${rows.length} pages)`);
    console.table(rows);
    console.groupEnd();
    return rows;
  }

  return {
    getTimings: () => fragmentTimings.map(timing => ({ ...timing })),
    displaySummary,
    getDataTimings: () => [...timings.values()].map(timing => ({ ...timing })),
    startDataLoad,
    dataReceived,
    dataRendered,
    dataFailed,
    shouldRefresh,
    invalidateData,
    activePage,
  };
}

function concerns(invalidatedPage: string, key: string): boolean {
  return !invalidatedPage || key === invalidatedPage || key.startsWith(`${invalidatedPage}:`);
}

function isStartupPage(key: string): key is StartupPage {
  return STARTUP_PAGES.some(page => page === key);
}

function reportStartupPage(page: StartupPage): void {
  window.api.reportStartupPageLoaded?.(page);
}

function inMs(duration: number): string {
  return `${duration.toFixed(1)} ms`;
}
