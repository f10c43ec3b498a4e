import { readFileSync } from 'node:fs';

import { createWindow, getDisplayMatching } from '../../platform/index.ts';
import { error as logError } from '../../platform/logger.ts';
import type { AppWindow, Bounds } from '../../platform/types.ts';
import { productName } from '../common/appInfo.ts';
import { bridgeFile, shellPage, updateBridgeFile, updatePage } from '../common/paths.ts';
import { t } from '../common/translations.ts';
import { welcomeWindow } from './welcomeWindow.ts';

const UPDATE_SIZE = { width: 520, height: 640 };
const CRASH_PAUSE_MS = 10_000;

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
  window.on('page-gone', reloadAfterCrash(window));
  // A failed load reaches the start-up gate as an event of the window.
  window.loadFile(shellPage).catch(() => {});
  keepDisplaySized(window);
  return window;
}

/** Loads a crashed page again: at once, or after a pause when it has crashed just before. */
function reloadAfterCrash(window: AppWindow): () => void {
  let lastCrashAt = -Infinity;
  return () => {
    const isRepeated = performance.now() - lastCrashAt < CRASH_PAUSE_MS;
    lastCrashAt = performance.now();
    logError('[windows] The main page has crashed and is loaded again.');
    setTimeout(() => window.loadFile(shellPage).catch(() => {}), isRepeated ? CRASH_PAUSE_MS : 0);
  };
}

/** The small window that shows what the main window behind it has loaded. */
export function createStartupWindow(): AppWindow {
  const window = createWindow({
    bridge: readFileSync(bridgeFile, 'utf8'),
    bounds: welcomeWindow.size,
    frame: false,
    resizable: false,
    alwaysOnTop: true,
    skipTaskbar: true,
    title: t('app.title'),
  });
  window.loadFile(welcomeWindow.page).catch(error => {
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
export function createUpdateWindow(): AppWindow {
  const window = createWindow({
    bridge: readFileSync(updateBridgeFile, 'utf8'),
    bounds: UPDATE_SIZE,
    resizable: false,
  });
  window.loadFile(updatePage).catch(error => {
    if (!window.isDestroyed()) logError('[updates] Could not open the update window:', error);
  });
  return window;
}

/** Keeps the window as large as the usable part of the display it is on. */
function keepDisplaySized(window: AppWindow): void {
  applyDisplaySize(window).catch(error => {
    if (!window.isDestroyed()) logError('[windows] Could not fit the main window to its display:', error);
  });
}

async function applyDisplaySize(window: AppWindow): Promise<void> {
  if (window.isDestroyed()) return;
  const { workArea } = await getDisplayMatching(window.getBounds());
  await window.setMinimumSize({ width: workArea.width, height: workArea.height });
  const { width, height } = window.getBounds();
  const fits = width === workArea.width && height === workArea.height;
  if (!fits && !window.isFullScreen() && !window.isMinimized() && !window.isMaximized()) await window.setBounds(workArea);
}
