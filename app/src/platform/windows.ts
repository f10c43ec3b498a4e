import { EventEmitter } from 'node:events';
import { setTimeout as sleep } from 'node:timers/promises';
import { pathToFileURL } from 'node:url';
import { type BrowserProcess, acquireBrowser, releaseBrowser } from './browserProcess.ts';
import type { DevtoolsSession } from './devtools.ts';
import { findPrimaryDisplay, placeInCenter, readDisplays } from './displays.ts';
import { type MessagePort, connectBridge } from './messages.ts';
import { type NativeWindow, type WindowState, openNativeWindow } from './nativeWindow.ts';
import { guardOwnPage, isOwnPageAddress } from './ownPages.ts';
import { type PageLoading, followLoading } from './pageLoading.ts';
import { followRequests } from './pageRequests.ts';
import { lendFile, runScript } from './pageScripts.ts';
import { waitUntil } from './patience.ts';
import { fetchInSession } from './sessionFetch.ts';
import { type Target, allowPopups, closeTarget } from './targets.ts';
import type { AppWindow, Bounds, ScriptAnswer, Size, WindowEvents, WindowOptions } from './types.ts';
import { type ApplicationKey, applyWindowRules, keepTitle } from './windowRules.ts';

const LOAD_TIMEOUT_MS = 90_000;
const CLOSE_TIMEOUT_MS = 5000;
const SETTLE_TIMEOUT_MS = 2000;
const STATE_CHECK_MS = 1000;
// If a site answers more slowly than this, an empty window appears, to show that something is going on.
const LONGEST_UNSEEN_MS = 1000;
// Within this time after the browser's first window the next one usually opens: see `keepBrowserOpen`.
const SECOND_WINDOW_MS = 500;
const DEFAULT_SIZE: Size = { width: 1280, height: 860 };
/** In a hidden window, a page that blends one view into the next can stand still for a second, with figures half counted up. */
const CHANGE_AT_ONCE = `Document.prototype.startViewTransition = Element.prototype.startViewTransition = change => {
  const done = Promise.resolve().then(change?.update ?? change);
  return { updateCallbackDone: done, ready: done, finished: done, types: new Set(), skipTransition() {} };
}`;

interface OpenWindow {
  browser: BrowserProcess;
  /** The page can be used before its window is ready. */
  native: Promise<NativeWindow>;
  targetId: string;
  page: DevtoolsSession;
  loading: PageLoading;
  getAnswers: () => Promise<ScriptAnswer[]>;
  port: MessagePort | null;
}

/** Each with whether it keeps the application running. */
const windows = new Map<AppWindow, boolean>();
const lifecycle = new EventEmitter<{ 'all-closed': []; 'quit-asked': [] }>();
let lastId = 0;

export function getWindows(): AppWindow[] {
  return [...windows.keys()];
}

/** Calls the listener whenever a window has closed and no other is left but hidden workers. */
export function onAllWindowsClosed(listener: () => void): void {
  lifecycle.on('all-closed', listener);
}

/** Calls the listener when the user presses the keys that end an application. */
export function onQuitAsked(listener: () => void): void {
  lifecycle.on('quit-asked', listener);
}

export function createWindow(options: WindowOptions): AppWindow {
  const session = options.session ?? '';
  const isOwn = options.bridge !== undefined;
  const events = new EventEmitter<WindowEvents>();
  let state: WindowState = { bounds: { x: 0, y: 0, ...DEFAULT_SIZE, ...options.bounds }, isMinimized: false, isMaximized: false, isFullScreen: false };
  let isVisible = options.show !== false && !options.background;
  let isDestroyed = false;
  let isChanging = false;
  let isPainted = false;
  let userAgent: string | null = null;
  let current: OpenWindow | null = null;

  const window: AppWindow = {
    id: ++lastId,
    session,
    isDestroyed: () => isDestroyed,
    isVisible: () => isVisible && !isDestroyed,
    isMinimized: () => state.isMinimized,
    isMaximized: () => state.isMaximized,
    isFullScreen: () => state.isFullScreen,
    getBounds: () => ({ ...state.bounds }),
    getUrl: () => current?.loading.getUrl() ?? '',
    isLoading: () => !isDestroyed && (current === null || current.loading.isLoading()),
    getAnswers: () => command('getAnswers', opened => opened.getAnswers()),

    load,
    loadFile: path => load(pathToFileURL(path).href),
    stopLoading: () => command('stopLoading', ({ loading }) => loading.stop()),
    runScript: (expression, userGesture = false) => {
      return command('runScript', ({ page }) => runScript(page, expression, userGesture));
    },
    fetch: (url, request) => command('fetch', ({ browser }) => fetchInSession(browser, url, { ...request, userAgent })),
    lendFile: path => command('lendFile', ({ page }) => lendFile(page, path)),
    saveArchive: () => command('saveArchive', async ({ page }) => (await page.send('Page.captureSnapshot')).data),

    getUserAgent: () => command('getUserAgent', async ({ browser }) => userAgent ?? browser.userAgent),
    setUserAgent: wanted => command('setUserAgent', async ({ browser, page }) => {
      // Overriding the browser's user agent with the same text would remove what else the browser tells about itself.
      userAgent = wanted === browser.userAgent ? null : wanted;
      await page.send('Emulation.setUserAgentOverride', { userAgent: userAgent ?? '' });
    }),

    show: () => show(true),
    showInactive: () => show(false),
    hide: () => {
      isVisible = false;
      return command('hide', async ({ native, page }) => {
        await (await native).hide();
        await behaveUnseen(page, true);
      });
    },
    focus: () => command('focus', async ({ native }) => (await native).focus()),
    restore: () => change('restore', native => native.restore(), ({ isMinimized }) => !isMinimized),
    setFullScreen: wanted => {
      return change('setFullScreen', native => native.setFullScreen(wanted), ({ isFullScreen }) => isFullScreen === wanted);
    },
    setBounds: wanted => change('setBounds', native => native.setBounds(wanted)),
    setMinimumSize: size => change('setMinimumSize', native => native.setMinimumSize(size)),
    setTitle: title => command('setTitle', ({ page }) => keepTitle(page, title, options.titleDomains)),
    close,

    send: (channel, ...payload) => current?.port?.push(channel, payload),
    on: (event, listener) => {
      // The emitter's own types can't follow an event name that is a type variable.
      const untyped: EventEmitter = events;
      untyped.on(event, listener);
      return () => { untyped.off(event, listener); };
    },
  };

  windows.set(window, !options.background);
  const opening = open();
  const gone = opening.then(({ page }) => page.closed, () => {}).then(forget);
  return window;

  async function open(): Promise<OpenWindow> {
    const browser = await acquireBrowser(session);
    try {
      const { target, native } = await openNativeWindow(browser, { ...options, bounds: state.bounds });
      const placed = place(browser, native);
      // Without control of its window the page is of no use.
      placed.catch(() => closeTarget(browser, target.id));
      current = { ...await preparePage(browser, target), browser, native: placed };
      void current.page.closed.then(() => releaseBrowser(session));
    } catch (error) {
      releaseBrowser(session);
      throw error;
    }
    if (isVisible) showWhenPainted(current);
    void watchState(current);
    return current;
  }

  async function place(browser: BrowserProcess, opening: Promise<NativeWindow>): Promise<NativeWindow> {
    const [native, bounds] = await Promise.all([opening, findPlace(browser, options)]);
    state.bounds = bounds;
    await native.setBounds(bounds);
    if (options.minimumSize) await native.setMinimumSize(options.minimumSize);
    return native;
  }

  /** Everything that must stand before the first script of a page. */
  async function preparePage(browser: BrowserProcess, target: Target): Promise<Omit<OpenWindow, 'browser' | 'native'>> {
    const { page } = target;
    const loading = followLoading(target, browser.placeholder, {
      finished: () => events.emit('load-finished'),
      failed: failure => events.emit('load-failed', failure),
      painted: () => {
        if (!isPainted) events.emit('ready-to-show');
        isPainted = true;
      },
    });
    page.on('Inspector.targetCrashed', () => events.emit('page-gone', 'crashed'));
    page.on('Inspector.targetReloadedAfterCrash', () => behaveUnseen(page, !isVisible).catch(() => {}));
    if (options.popups === 'allow') await allowPopups(browser, target, preparePopup);
    const [port] = await Promise.all([
      options.bridge === undefined ? null : connectBridge(target, window, options.bridge),
      isOwn ? guardOwnPage(page, () => loading.getWantedUrl() || target.url) : answerDialogs(page, window),
      !options.background && applyWindowRules(page, options, pressKey),
      options.background && page.send('Page.addScriptToEvaluateOnNewDocument', { source: CHANGE_AT_ONCE }),
      page.send('Page.enable'),
      page.send('Page.setLifecycleEventsEnabled', { enabled: true }),
      page.send('Inspector.enable'),
      behaveUnseen(page, !isVisible),
      target.start(),
    ]);
    return { targetId: target.id, page, loading, getAnswers: followRequests(page), port };
  }

  async function preparePopup(popup: DevtoolsSession): Promise<void> {
    const { title, titleDomains } = options;
    if (title === undefined || !titleDomains) return;
    await Promise.all([popup.send('Page.enable'), keepTitle(popup, title, titleDomains)]);
  }

  async function command<T>(name: string, run: (opened: OpenWindow) => Promise<T>): Promise<T> {
    const opened = await opening;
    if (isDestroyed) throw new Error(`${name}: window closed`);
    return run(opened);
  }

  async function load(url: string, { timeoutMs = LOAD_TIMEOUT_MS } = {}): Promise<void> {
    if (isOwn && !isOwnPageAddress(url)) throw new Error('The application\'s own windows show only its own pages');
    await command('load', async ({ page, loading }) => {
      const isFirst = loading.getWantedUrl() === '';
      await loading.load(url, timeoutMs);
      // Else "back" would lead to the empty page that the window was opened with. A page that leads on at once makes it fail.
      if (isFirst) await page.send('Page.resetNavigationHistory').catch(() => {});
    });
  }

  /** The page of a hidden window works as if it were seen, but must not ask the user for files out of nowhere. */
  async function behaveUnseen(page: DevtoolsSession, isUnseen: boolean): Promise<void> {
    await Promise.all([
      page.send('Emulation.setFocusEmulationEnabled', { enabled: isUnseen }),
      page.send('Page.setInterceptFileChooserDialog', { enabled: isUnseen, cancel: true }),
      // Else the tip of whatever lies under the user's pointer on the hidden page would show on the screen.
      !isOwn && page.send('Input.setIgnoreInputEvents', { ignore: isUnseen }),
    ]);
  }

  async function show(takesFocus: boolean): Promise<void> {
    isVisible = true;
    await command('show', async ({ browser, native, page }) => {
      // A crashed page, which can't follow, is told when it is loaded again.
      const [shown] = await Promise.all([native, behaveUnseen(page, false).catch(() => {})]);
      // Until now, it could be wider than the display.
      if (options.background) await shown.setBounds(await findPlace(browser, { ...options, background: false }));
      await shown.show(takesFocus);
    });
  }

  function showWhenPainted({ browser, page }: OpenWindow): void {
    const appear = (): void => {
      clearTimeout(timer);
      stopListening();
      // The window may have been hidden or closed meanwhile.
      if (isVisible && !page.isClosed) show(true).catch(() => {});
      if (browser.hasFirstWindow) setTimeout(keepBrowserOpen, SECOND_WINDOW_MS).unref();
    };
    const timer = setTimeout(appear, LONGEST_UNSEEN_MS);
    const stopListening = window.on('ready-to-show', appear);
  }

  function pressKey(key: ApplicationKey): void {
    if (key === 'Ctrl+q') lifecycle.emit('quit-asked');
    else if (options.resizable !== false) toggleFullScreen().catch(() => {});
  }

  /** Asks what the window is now: `state` may be a second old. */
  async function toggleFullScreen(): Promise<void> {
    const { isFullScreen } = await command('readState', async ({ native }) => (await native).readState());
    await window.setFullScreen(!isFullScreen);
  }

  /** The window system carries changes out in its own time: waits until the window is as wanted. */
  async function change(
    name: string, run: (native: NativeWindow) => Promise<void>, isDone: (state: WindowState) => boolean = () => true,
  ): Promise<void> {
    await command(name, async ({ native: opening }) => {
      const native = await opening;
      isChanging = true;
      try {
        await run(native);
        let next!: WindowState;
        await waitUntil(async () => isDone(next = await native.readState()), SETTLE_TIMEOUT_MS);
        updateState(next);
      } finally {
        isChanging = false;
      }
    });
  }

  /** The browser tells nobody that the user has moved a window or left full screen. */
  async function watchState({ native: opening }: OpenWindow): Promise<void> {
    const native = await opening.catch(() => null);
    while (native && !isDestroyed) {
      await sleep(STATE_CHECK_MS, undefined, { ref: false });
      if (!isVisible || isChanging) continue;
      const next = await native.readState().catch(() => null);
      if (next && !isChanging) updateState(next);
    }
  }

  function updateState(next: WindowState): void {
    const previous = state;
    // Some systems move minimised windows off the screen: the place before that is kept.
    state = next.isMinimized ? { ...next, bounds: previous.bounds } : next;
    const isMoved = previous.bounds.x !== state.bounds.x || previous.bounds.y !== state.bounds.y;
    if (previous.isFullScreen && !state.isFullScreen) events.emit('left-full-screen');
    else if (isMoved && !state.isFullScreen) events.emit('moved');
  }

  async function close(): Promise<void> {
    const opened = await opening.catch(() => null);
    if (!opened || isDestroyed) return;
    const { browser, targetId, page } = opened;
    const isGone = (): Promise<boolean> => {
      return Promise.race([gone.then(() => true), sleep(CLOSE_TIMEOUT_MS, false, { ref: false })]);
    };
    closeTarget(browser, targetId);
    if (await isGone()) return;
    // A page whose script never ends may not hear that it is to close.
    page.send('Page.crash').catch(() => {});
    closeTarget(browser, targetId);
    if (await isGone()) return;
    // The browser itself no longer answers.
    await browser.end();
    await gone;
  }

  function forget(): void {
    isDestroyed = true;
    current = null;
    windows.delete(window);
    events.emit('closed');
    if (![...windows.values()].includes(true)) lifecycle.emit('all-closed');
  }
}

/**
 * A browser that has started with a window ends with its last one, even if the application is about to open another, as when
 * the user closes the offer of an update. A window that nobody sees keeps the browser running.
 */
function keepBrowserOpen(): void {
  const ownWindows = getWindows().filter(window => window.session === '');
  if (ownWindows.length === 1) createWindow({ background: true });
}

async function findPlace(browser: BrowserProcess, options: WindowOptions): Promise<Bounds> {
  const { x, y, ...size } = { ...DEFAULT_SIZE, ...options.bounds };
  if (x !== undefined && y !== undefined) return { x, y, ...size };
  const { workArea } = findPrimaryDisplay(await readDisplays(browser));
  // Sites lay their pages out by the width of the window, also where the display is smaller.
  return options.background ? { ...workArea, ...size } : placeInCenter(workArea, size);
}

/** Each dialog halts its page for good where nobody sees it. In a window that is shown, the user answers. */
async function answerDialogs(page: DevtoolsSession, window: AppWindow): Promise<void> {
  page.on('Page.javascriptDialogOpening', ({ type, hasBrowserHandler }) => {
    if (window.isVisible() && hasBrowserHandler) return;
    page.send('Page.handleJavaScriptDialog', { accept: type === 'alert' || type === 'beforeunload' }).catch(() => {});
  });
}
