import { STARTUP_PAGES, type StartupPage } from '../../shared/application.ts';

const QUIET_MS = 500;
const MINIMUM_DISPLAY_MS = 5000;
const FALLBACK_MS = 30_000;

const startupProgressPages: ReadonlySet<unknown> = new Set(STARTUP_PAGES);

/**
 * Decides when the main window may show: when its pages have asked for their first data and none of these reads has
 * been open for a while. Runs `onOpen` once.
 */
export function createStartupGate(onOpen: () => void) {
  const openReads = new Set<string>();
  const loadedPages = new Set<StartupPage>();
  let startedAt = 0;
  let isOpen = false;
  let isPreloadFinished = false;
  let quietTimer: NodeJS.Timeout | undefined;
  let fallbackTimer: NodeJS.Timeout | undefined;

  /** Both limits count from here: call it when the windows are made. */
  function start(): void {
    startedAt = Date.now();
    fallbackTimer = setTimeout(open, FALLBACK_MS).unref();
  }

  function startRead(id: string): void {
    clearTimeout(quietTimer);
    openReads.add(id);
  }

  function finishRead(id: string): void {
    openReads.delete(id);
    openWhenQuiet();
  }

  function finishPreload(): void {
    isPreloadFinished = true;
    openWhenQuiet();
  }

  /** Returns whether the page is one that the welcome window lists. */
  function reportPage(page: unknown): boolean {
    if (!startupProgressPages.has(page)) return false;
    loadedPages.add(page as StartupPage);
    return true;
  }

  function openWhenQuiet(): void {
    if (!isQuiet() || isOpen) return;
    clearTimeout(quietTimer);
    quietTimer = setTimeout(() => {
      if (isQuiet()) openAfterMinimum();
    }, QUIET_MS);
  }

  function isQuiet(): boolean {
    return isPreloadFinished && openReads.size === 0;
  }

  /** Reads that begin during the rest of the minimum no longer hold the gate. */
  function openAfterMinimum(): void {
    const remaining = startedAt + MINIMUM_DISPLAY_MS - Date.now();
    if (remaining > 0) setTimeout(open, remaining);
    else open();
  }

  function open(): void {
    if (isOpen) return;
    isOpen = true;
    clearTimeout(quietTimer);
    clearTimeout(fallbackTimer);
    onOpen();
  }

  return {
    start, startRead, finishRead, finishPreload, reportPage, open,
    isOpen: () => isOpen,
    getLoadedPages: () => [...loadedPages],
  };
}
