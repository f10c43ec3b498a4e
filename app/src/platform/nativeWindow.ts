import { once } from 'node:events';
import { extname } from 'node:path';
import { MessageChannel, Worker } from 'node:worker_threads';
import type { BrowserProcess } from './browserProcess.ts';
import { error as logError } from './logger.ts';
import { waitUntil } from './patience.ts';
import { type Target, openTarget, takeFirstTarget } from './targets.ts';
import type { Bounds, Size, WindowOptions } from './types.ts';
import {
  CATCH_TIMEOUT_MS, type CatchOrder, catchNewWindow, catchOpeningWindow, introduceWindow, listWindows,
} from './unseenWindows.ts';
import { type X11, controlWindows } from './x11.ts';
import { type X11Connection, connectToDisplay } from './x11Connection.ts';

const RESTORE_TIMEOUT_MS = 1000;
const FRAME_TIMEOUT_MS = 1000;
const REFILL_TIMEOUT_MS = 1000;
/** It lies beside this module, built or not. */
const CATCHING_SCRIPT = new URL(`catchingThread${extname(import.meta.url)}`, import.meta.url);

export interface WindowState {
  bounds: Bounds;
  isMinimized: boolean;
  isMaximized: boolean;
  isFullScreen: boolean;
}

/** The window around a page. It is hidden until `show`, and its page goes on as if it were visible. */
export interface NativeWindow {
  show(takesFocus: boolean): Promise<void>;
  hide(): Promise<void>;
  focus(): Promise<void>;
  restore(): Promise<void>;
  setFullScreen(isFullScreen: boolean): Promise<void>;
  setBounds(bounds: Partial<Bounds>): Promise<void>;
  setMinimumSize(size: Size): Promise<void>;
  readState(): Promise<WindowState>;
}

type OpeningOptions = WindowOptions & { bounds: Size };

interface OpeningWindow {
  target: Target;
  native: Promise<NativeWindow>;
}

interface Frame {
  left: number;
  right: number;
  top: number;
  bottom: number;
}

interface Desktop {
  display: X11Connection;
  windows: X11;
}

type BrowserWindowState = 'normal' | 'minimized' | 'fullscreen';

// Whoever opens next in the same browser waits: a new window doesn't tell which of two it is.
const lastOpenings = new WeakMap<BrowserProcess, Promise<unknown>>();
let lastNumber = 0;
let catchingFirst: Promise<number | null> | null = null;
let endOfCatchingFirst = Infinity;
let desktop: Promise<Desktop | null> | undefined;
let catchingThread: Promise<Worker | null> | undefined;

/** Takes the window out of sight that the browser opens while it starts, until it is used. */
export function expectFirstWindow(pid: number): void {
  catchingFirst = catchFirstWindow(pid);
}

/** Resolves as soon as the page is there, which can be made ready while its window is still being hidden. */
export function openNativeWindow(browser: BrowserProcess, options: OpeningOptions): Promise<OpeningWindow> {
  const opening = (lastOpenings.get(browser) ?? Promise.resolve()).then(() => open(browser, options));
  lastOpenings.set(browser, opening.then(({ native }) => native).catch(() => {}));
  return opening;
}

async function open(browser: BrowserProcess, options: OpeningOptions): Promise<OpeningWindow> {
  const x11 = await (desktop ??= openDesktop());
  const first = await takeFirstTarget(browser);
  endOfCatchingFirst = performance.now() + CATCH_TIMEOUT_MS;
  if (first) return { target: first, native: takeControl(browser, first, x11, catchingFirst, options) };
  const url = `${browser.placeholder}?${++lastNumber}`;
  const olderWindows = x11 ? await listWindows(x11.display) : new Set<number>();
  const order = { address: url, olderWindows };
  // The application's own windows open while it starts, and don't wait for a thread.
  const thread = x11 && browser.session !== '' ? await (catchingThread ??= startCatchingThread().catch(() => null)) : null;
  const opening = openTarget(browser, url, () => openPage(browser, url, options.background && !x11 ? options.bounds : null));
  const catching = thread ? catchInThread(thread, order, opening) : x11 && catchOpeningWindow(x11.display, order, opening);
  const target = await opening;
  return { target, native: takeControl(browser, target, x11, catching, options) };
}

async function takeControl(
  browser: BrowserProcess, target: Target, x11: Desktop | null, catching: Promise<number | null> | null, options: WindowOptions,
): Promise<NativeWindow> {
  const { windowId } = await browser.connection.send<{ windowId: number }>('Browser.getWindowForTarget', { targetId: target.id });
  const xWindow = await catching;
  if (!x11 || !xWindow) {
    const native = controlThroughBrowser(browser, target, windowId);
    await native.hide();
    return native;
  }
  await x11.windows.hide(xWindow, true);
  introduceWindow(x11.display, xWindow);
  if (options.frame !== false && !options.background) await x11.windows.askForFrame(xWindow);
  return controlThroughDisplay(browser, target, windowId, x11.windows, xWindow, options);
}

async function catchFirstWindow(pid: number): Promise<number | null> {
  const x11 = await (desktop ??= openDesktop());
  return x11 && catchNewWindow(x11.display, { pid }, new Set(), () => performance.now() > endOfCatchingFirst).catch(() => null);
}

/**
 * Agencies' windows open at any time. If this process caught them itself, they would be seen while it is busy. It still does so
 * when the thread can't start.
 */
async function startCatchingThread(): Promise<Worker> {
  const thread = new Worker(CATCHING_SCRIPT);
  thread.unref();
  thread.on('error', error => logError('[windows] The thread that catches new windows failed:', error));
  thread.once('exit', () => { catchingThread = undefined; });
  await once(thread, 'message');
  return thread;
}

function catchInThread(thread: Worker, order: CatchOrder, opening: Promise<unknown>): Promise<number | null> {
  const { port1: port, port2: answering } = new MessageChannel();
  thread.postMessage({ order, answering }, [answering]);
  const tellEnd = (): void => port.postMessage(null);
  opening.then(tellEnd, tellEnd);
  return new Promise(resolve => {
    port.once('message', resolve);
    // The thread has ended.
    port.once('close', () => resolve(null));
  });
}

/** Null where windows are not shown through an X server: macOS, Windows, Wayland alone. */
async function openDesktop(): Promise<Desktop | null> {
  const name = process.env.DISPLAY;
  const display = process.platform === 'linux' && name ? await connectToDisplay(name) : null;
  return display && { display, windows: controlWindows(display) };
}

/** A minimised window keeps the size with which it was opened until it is shown. */
async function openPage(browser: BrowserProcess, url: string, minimized: Size | null): Promise<void> {
  if (!minimized) return browser.openAppWindow(url);
  const { width, height } = minimized;
  await browser.connection.send('Target.createTarget', { url, newWindow: true, background: true, windowState: 'minimized', width, height });
}

function controlThroughDisplay(
  browser: BrowserProcess, target: Target, windowId: number, windows: X11, xWindow: number, options: WindowOptions,
): NativeWindow {
  const plain = controlThroughBrowser(browser, target, windowId);
  let isShown = false;
  let isFullScreen = false;
  let frame: Frame = { left: 0, right: 0, top: 0, bottom: 0 };

  async function readScale(): Promise<number> {
    const { screenInfos } = await browser.connection.send('Emulation.getScreenInfos');
    return screenInfos[0]?.devicePixelRatio ?? 1;
  }

  async function toDevicePixels({ width, height }: Size): Promise<Size> {
    const scale = await readScale();
    return { width: Math.round(width * scale), height: Math.round(height * scale) };
  }

  /** The window manager's frame, which the browser's sizes leave out. In full screen there is none: the last one is kept. */
  async function readFrame(): Promise<Frame> {
    const [scale, sides] = await Promise.all([readScale(), windows.readFrame(xWindow)]);
    if (sides.some(side => side > 0)) {
      const [left = 0, right = 0, top = 0, bottom = 0] = sides.map(side => side / scale);
      frame = { left, right, top, bottom };
    }
    return frame;
  }

  /** The browser leaves a full-screen window empty that was minimised, until it has been smaller for a moment. */
  async function refill(): Promise<void> {
    for (const isOn of [false, true]) {
      await windows.setState(xWindow, 'fullScreen', isOn);
      // Between the two, the window would pass for one that the user has taken out of full screen.
      await waitUntil(async () => await windows.hasState(xWindow, 'fullScreen') === isOn, REFILL_TIMEOUT_MS);
    }
  }

  return {
    ...plain,
    show: async takesFocus => {
      if (!isShown) {
        await windows.setState(xWindow, 'alwaysOnTop', options.alwaysOnTop === true);
        await windows.setState(xWindow, 'skipTaskbar', options.skipTaskbar === true);
        if (options.frame === false) await windows.removeFrame(xWindow);
        if (options.maximizable === false) await windows.forbidMaximizing(xWindow);
        if (options.resizable === false) {
          const size = await toDevicePixels((await plain.readState()).bounds);
          await windows.setSizeLimits(xWindow, { minimum: size, maximum: size });
        }
      }
      await windows.show(xWindow, takesFocus);
      // Only now does the display know whether it is in full screen.
      isShown = true;
      // A window that appears in full screen stays empty in some versions of the browser.
      if (isFullScreen) await windows.setState(xWindow, 'fullScreen', true);
    },
    hide: async () => {
      isShown = false;
      await windows.hide(xWindow);
    },
    focus: () => windows.activate(xWindow),
    restore: () => windows.show(xWindow),
    setFullScreen: async wanted => {
      isFullScreen = wanted;
      if (!isShown) return;
      await windows.setState(xWindow, 'fullScreen', wanted);
      // A window manager that didn't tell before how wide its frame is shows it only now.
      if (!wanted) await waitUntil(async () => (await readFrame()).top > 0, FRAME_TIMEOUT_MS);
    },
    setBounds: async bounds => plain.setBounds(takeFrameOff(bounds, await readFrame())),
    setMinimumSize: async size => {
      if (options.resizable === false) return;
      const { width = 0, height = 0 } = takeFrameOff(size, await readFrame());
      await windows.setSizeLimits(xWindow, { minimum: await toDevicePixels({ width, height }) });
    },
    readState: async () => {
      const state = await plain.readState();
      if (isShown) isFullScreen = await windows.hasState(xWindow, 'fullScreen');
      const bounds = isFullScreen ? state.bounds : addFrame(state.bounds, await readFrame());
      if (!state.isMinimized || !isFullScreen) return { ...state, bounds, isFullScreen };
      const isMinimized = await windows.isMinimized(xWindow);
      if (isShown && !isMinimized) await refill();
      return { ...state, bounds, isFullScreen, isMinimized };
    },
  };
}

function addFrame({ x, y, width, height }: Bounds, { left, right, top, bottom }: Frame): Bounds {
  return { x: x - left, y: y - top, width: width + left + right, height: height + top + bottom };
}

function takeFrameOff({ x, y, width, height }: Partial<Bounds>, { left, right, top, bottom }: Frame): Partial<Bounds> {
  return {
    ...(x !== undefined && { x: Math.round(x + left) }),
    ...(y !== undefined && { y: Math.round(y + top) }),
    ...(width !== undefined && { width: Math.round(width - left - right) }),
    ...(height !== undefined && { height: Math.round(height - top - bottom) }),
  };
}

/** What every system offers: a hidden window is a minimised one, and its frame is the system's own. */
function controlThroughBrowser(browser: BrowserProcess, target: Target, windowId: number): NativeWindow {
  const setState = async (windowState: BrowserWindowState): Promise<void> => {
    await browser.connection.send('Browser.setWindowBounds', { windowId, bounds: { windowState } });
  };
  const setBounds = async ({ x, y, width, height }: Partial<Bounds>): Promise<void> => {
    const bounds = { left: x, top: y, width, height };
    await browser.connection.send('Browser.setWindowBounds', { windowId, bounds });
  };
  const focus = async (): Promise<void> => {
    await browser.connection.send('Target.activateTarget', { targetId: target.id });
  };
  const readState = async (): Promise<WindowState> => {
    const { bounds } = await browser.connection.send('Browser.getWindowBounds', { windowId });
    return {
      bounds: { x: bounds.left, y: bounds.top, width: bounds.width, height: bounds.height },
      isMinimized: bounds.windowState === 'minimized',
      isMaximized: bounds.windowState === 'maximized',
      isFullScreen: bounds.windowState === 'fullscreen',
    };
  };
  let isHidden = false;
  let nextBounds: Partial<Bounds> | null = null;
  return {
    show: async takesFocus => {
      await setState('normal');
      isHidden = false;
      if (nextBounds) {
        await waitUntil(async () => !(await readState()).isMinimized, RESTORE_TIMEOUT_MS);
        await setBounds(nextBounds);
        nextBounds = null;
      }
      if (takesFocus) await focus();
    },
    hide: async () => {
      isHidden = true;
      await setState('minimized');
    },
    focus,
    restore: () => setState('normal'),
    setFullScreen: isFullScreen => setState(isFullScreen ? 'fullscreen' : 'normal'),
    setBounds: async bounds => {
      // New bounds would bring a minimised window back to the screen.
      if (isHidden) nextBounds = { ...nextBounds, ...bounds };
      else await setBounds(bounds);
    },
    setMinimumSize: async () => {},
    readState,
  };
}
