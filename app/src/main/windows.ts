import { readFileSync } from 'node:fs';

import { createWindow, getDisplayMatching } from '../platform/index.ts';
import type { AppWindow, Bounds, Size } from '../platform/types.ts';
import { productName } from './appInfo.ts';
import { error as logError } from './logger.ts';
import { bridgeFile, shellPage, startupPage, updateBridgeFile, updatePage } from './paths.ts';
import { t } from './translations.ts';

const WELCOME_SIZE = { width: 440, height: 250 };
const UPDATE_SIZE = { width: 520, height: 640 };
const WINDOW_MARGIN = 32;

let mainWindow: AppWindow | null = null;

export function getMainWindow(): AppWindow | null {
  return mainWindow;
}

/** Makes the window hidden, with its page loading; the start-up gate shows it. */
export function createMainWindow(workArea: Bounds): AppWindow {
  const window = createWindow({
    bridge: readFileSync(bridgeFile, 'utf8'),
    show: false,
    bounds: workArea,
    minimumSize: workArea,
    title: t('app.title'),
  });
  mainWindow = window;
  window.on('closed', () => {
    if (mainWindow === window) mainWindow = null;
  });
  window.on('moved', () => keepDisplaySized(window));
  // The platform first has to finish leaving full screen.
  window.on('left-full-screen', () => setImmediate(keepDisplaySized, window));
  // A failed load reaches the start-up gate as an event of the window.
  window.loadFile(shellPage).catch(() => {});
  keepDisplaySized(window);
  return window;
}

/** The small window that shows what the main window behind it has loaded. */
export function createStartupWindow(workArea: Bounds): AppWindow {
  const window = createWindow({
    bridge: readFileSync(bridgeFile, 'utf8'),
    bounds: placeInCenter(workArea, WELCOME_SIZE),
    frame: false,
    resizable: false,
    alwaysOnTop: true,
    skipTaskbar: true,
    title: t('app.title'),
  });
  window.loadFile(startupPage).catch(error => {
    if (!window.isDestroyed()) logError('[startup] Could not open welcome window:', error);
  });
  return window;
}

/** Made hidden and empty: the desktop widget's controller places, fills and shows it. */
export function createWidgetWindow(): AppWindow {
  return createWindow({
    bridge: readFileSync(bridgeFile, 'utf8'),
    show: false,
    frame: false,
    resizable: false,
    skipTaskbar: true,
    title: productName,
  });
}

/** Offers a new version. Its title is the one of its page, which says what is offered. */
export function createUpdateWindow(workArea: Bounds): AppWindow {
  const window = createWindow({
    bridge: readFileSync(updateBridgeFile, 'utf8'),
    bounds: placeInCenter(workArea, UPDATE_SIZE),
    resizable: false,
  });
  window.loadFile(updatePage).catch(error => {
    if (!window.isDestroyed()) logError('[updates] Could not open the update window:', error);
  });
  return window;
}

export function placeInCenter(workArea: Bounds, size: Size): Bounds {
  const width = Math.min(size.width, workArea.width - WINDOW_MARGIN);
  const height = Math.min(size.height, workArea.height - WINDOW_MARGIN);
  return {
    x: Math.round(workArea.x + (workArea.width - width) / 2),
    y: Math.round(workArea.y + (workArea.height - height) / 2),
    width,
    height,
  };
}

/** Keeps the window at least as large as the usable part of the display it is on. */
function keepDisplaySized(window: AppWindow): void {
  applyDisplaySizedMinimum(window).catch(error => {
    if (!window.isDestroyed()) logError('[windows] Could not fit the main window to its display:', error);
  });
}

async function applyDisplaySizedMinimum(window: AppWindow): Promise<void> {
  if (window.isDestroyed()) return;
  const { workArea } = await getDisplayMatching(window.getBounds());
  await window.setMinimumSize({ width: workArea.width, height: workArea.height });
  const { width, height } = window.getBounds();
  const isTooSmall = width < workArea.width || height < workArea.height;
  if (isTooSmall && !window.isFullScreen() && !window.isMinimized()) await window.setBounds(workArea);
}
