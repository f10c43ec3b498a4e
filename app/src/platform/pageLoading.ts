import type { DevtoolsSession } from './devtools.ts';
import { LoadError } from './errors.ts';
import { runScript } from './pageScripts.ts';
import { waitAtMost } from './patience.ts';
import type { Target } from './targets.ts';
import type { LoadFailure } from './types.ts';

export interface PageLoading {
  load(url: string, timeoutMs: number): Promise<void>;
  stop(): Promise<void>;
  getUrl(): string;
  /** The address that was asked for last. */
  getWantedUrl(): string;
  isLoading(): boolean;
}

interface LoadingListener {
  finished(): void;
  failed(failure: LoadFailure): void;
  painted(): void;
}

/** A page whose document is whole waits for so long for the rest: a picture or somebody else's script can hang. */
const LATECOMERS_MS = 5000;
/** When a page has stopped loading, its end or the next page is told a moment later. */
const STOPPED_MS = 1000;

const WAIT_FOR_PAINT = `new Promise(resolve => {
  new PerformanceObserver(() => resolve(true)).observe({ type: 'paint', buffered: true });
})`;

interface Frame {
  id: string;
  parentId?: string;
  loaderId: string;
  url: string;
  urlFragment?: string;
  /** The address that could not be loaded, when the document is the browser's error page. */
  unreachableUrl?: string;
}

interface LoadAttempt {
  url: string;
  /** Whether the browser has taken the new document; until then the old one may still tell that it has loaded. */
  isAccepted: boolean;
  end(error?: Error): void;
}

/** Follows what the page loads, whoever asked for it. The placeholder, which new windows show, doesn't count. */
export function followLoading({ id: mainFrameId, url: firstUrl, page }: Target, placeholder: string, listener: LoadingListener): PageLoading {
  const isFirstPage = !firstUrl.startsWith(placeholder);
  let current = { documentId: '', url: isFirstPage ? firstUrl : '', isPage: isFirstPage, isLoaded: false };
  let isLoading = false;
  let attempt: LoadAttempt | null = null;
  let wantedUrl = '';

  page.on('Page.frameStartedLoading', ({ frameId }) => {
    if (frameId === mainFrameId) isLoading = true;
  });
  page.on('Page.frameStoppedLoading', ({ frameId }) => {
    if (frameId !== mainFrameId) return;
    isLoading = false;
    const { own, isSame } = { own: attempt, isSame: rememberPage() };
    // An answer that breaks off has no end.
    setTimeout(() => {
      if (own?.isAccepted && isSame() && !isLoading) own.end(new LoadError('ERR_CONNECTION_CLOSED', own.url));
    }, STOPPED_MS).unref();
  });
  page.on('Page.frameNavigated', ({ frame }: { frame: Frame }) => {
    const isMainFrame = frame.id === mainFrameId;
    if (isMainFrame) {
      // The browser's error page doesn't count as a page: it has the address of the one that could not be loaded.
      const isPage = !frame.unreachableUrl && !frame.url.startsWith(placeholder);
      const url = isPage ? frame.url + (frame.urlFragment ?? '') : '';
      current = { documentId: frame.loaderId, url, isPage, isLoaded: false };
    }
    // When `load` has asked for the page, the end of its attempt tells the failure, with the reason.
    if (frame.unreachableUrl && !(isMainFrame && attempt)) {
      tellFailure(new LoadError('ERR_FAILED', frame.unreachableUrl), isMainFrame);
    }
  });
  page.on('Page.navigatedWithinDocument', ({ frameId, url }) => {
    if (frameId === mainFrameId) current.url = url;
  });
  page.on('Page.domContentEventFired', () => {
    const isSame = rememberPage();
    setTimeout(() => { if (isSame()) finish(); }, LATECOMERS_MS).unref();
  });
  page.on('Page.loadEventFired', finish);
  page.on('Page.lifecycleEvent', ({ frameId, loaderId, name }) => {
    const isCurrentPage = frameId === mainFrameId && loaderId === current.documentId && current.isPage;
    if (name === 'firstPaint' && isCurrentPage) listener.painted();
  });
  page.on('Inspector.targetCrashed', () => attempt?.end(new Error('Page.navigate: page crashed')));
  void page.closed.then(() => attempt?.end(new Error('Page.navigate: page closed')));

  /** Gives a function that tells whether this page is still there and still not loaded. */
  function rememberPage(): () => boolean {
    const { documentId } = current;
    return () => current.documentId === documentId && !current.isLoaded;
  }

  function finish(): void {
    if (current.isLoaded) return;
    current.isLoaded = true;
    isLoading = false;
    if (!current.isPage) return;
    if (!attempt) listener.finished();
    else if (attempt.isAccepted) attempt.end();
  }

  function tellFailure(error: LoadError, isMainFrame: boolean): void {
    listener.failed({ url: error.url, code: error.code, description: error.message, isMainFrame });
  }

  function load(url: string, timeoutMs: number): Promise<void> {
    attempt?.end(new LoadError('ERR_ABORTED', attempt.url));
    return new Promise<void>((resolve, reject) => {
      const endWait = waitAtMost(timeoutMs, () => {
        own.end(new LoadError('ERR_TIMED_OUT', url));
        stopLoading(page).catch(() => {});
      });
      const own: LoadAttempt = {
        url,
        isAccepted: false,
        end: error => {
          if (attempt !== own) return;
          attempt = null;
          endWait();
          if (error instanceof LoadError) tellFailure(error, true);
          else if (!error) listener.finished();
          if (error) reject(error);
          else resolve();
        },
      };
      attempt = own;
      const isPresent = wantedUrl === '' && current.url === url;
      wantedUrl = url;
      (isPresent ? waitUntilPainted(own) : navigate(own)).catch(own.end);
    });
  }

  /** For a page that the browser has begun to load before it was asked to. */
  async function waitUntilPainted(own: LoadAttempt): Promise<void> {
    const isPainted = await runScript<boolean>(page, WAIT_FOR_PAINT, false).catch(() => false);
    if (!isPainted) return navigate(own);
    listener.painted();
    own.end();
  }

  async function navigate(own: LoadAttempt): Promise<void> {
    const { errorText, loaderId } = await page.send('Page.navigate', { url: own.url }, 0);
    own.isAccepted = true;
    if (errorText) own.end(new LoadError(errorText.replace('net::', ''), own.url));
    // Without a new document only the fragment has changed.
    else if (!loaderId || (loaderId === current.documentId && current.isLoaded)) own.end();
  }

  return {
    load,
    stop: async () => {
      // Another page can be asked for meanwhile.
      const stopped = attempt;
      await stopLoading(page);
      stopped?.end(new LoadError('ERR_ABORTED', stopped.url));
    },
    getUrl: () => current.url,
    getWantedUrl: () => wantedUrl,
    isLoading: () => isLoading || attempt !== null,
  };
}

function stopLoading(page: DevtoolsSession): Promise<void> {
  return page.send('Page.stopLoading');
}
