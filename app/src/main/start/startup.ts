import { setTimeout as sleep } from 'node:timers/promises';

import { application, getPrimaryDisplay } from '../../platform/index.ts';
import { error as logError, redactUrl } from '../../platform/logger.ts';
import type { AppWindow, Bounds, LoadFailure, MessageSender } from '../../platform/types.ts';
import { handleMessage, push } from '../common/channel.ts';
import { getLanguageStore } from '../common/languageStore.ts';
import { loadLanguage } from '../common/translations.ts';
import { onDamage } from '../common/trouble.ts';
import { getDatabase } from '../database/assetDatabase.ts';
import { registerIpcHandlers } from '../ipc/index.ts';
import { createServices, type Services } from '../services/index.ts';
import { resumeStartingAnew } from '../services/startAnew.ts';
import { getUpdates } from '../updates/controller.ts';
import { createMainWindow, createStartupWindow, getMainWindow } from '../windows/index.ts';
import { isMainWindowPage } from '../windows/senderRules.ts';
import { createStartupGate } from './startupGate.ts';

const LONGEST_PAINT_MS = 3000;
// A window that has just appeared is drawn once more. Opening the next window at once would hold that up.
const DRAWING_MS = 100;

const gate = createStartupGate(() => run(openMainWindow));

/** Closing the last window ends the application only in the phase "open": before it, that can be the offer of an update. */
let phase: 'opening' | 'open' | 'failed' = 'opening';
let welcomeWindow: AppWindow | null = null;
let updates: ReturnType<typeof getUpdates> | null = null;
let services: Services;

/** Opens the database and makes the services while the browser starts, then the windows. */
export async function startApplication(browserReady: Promise<void>): Promise<void> {
  // One failure that nobody waited for must not take every window and running refresh with it.
  process.on('unhandledRejection', reason => logError('[application] Unhandled failure:', reason));
  loadLanguage(getLanguageStore().read());
  services = createServices(getDatabase());
  process.once('exit', emptyJournal);
  onDamage(error => run(() => giveUp(({ reportDamagedDatabase }) => reportDamagedDatabase(error))));
  application.on('browser-lost', () => run(() => giveUp(({ reportLostBrowser }) => reportLostBrowser())));
  services.thumbnailCache.installThumbnailProtocol();
  listenToStartupMessages();
  application.on('second-launch', () => run(showMainWindow));
  application.on('all-windows-closed', () => {
    if (phase === 'open') run(() => application.quit());
  });

  updates = getUpdates();
  // The update server answers while the browser starts.
  const [{ blocked }] = await Promise.all([updates.runStartupCheck(), browserReady]);
  if (blocked) return;

  registerIpcHandlers(services);
  welcomeWindow = createStartupWindow();
  welcomeWindow.on('load-finished', sendStartupProgress);
  gate.start();
  await waitUntilShown(welcomeWindow);
  createManagedMainWindow((await getPrimaryDisplay()).workArea);
  updates.startDailyCheck(version => push(getMainWindow(), 'app:update-available', version));
  services.rankTracking.startRankTrackingScheduler();
  resumeStartingAnew(services);
  phase = 'open';
}

/**
 * SQLite's journal can hold the changes of weeks, which are moved into the database's file here. A copy of that file alone
 * would lack them, and a backup that is put in its place would be ruined by them.
 */
function emptyJournal(): void {
  if (phase === 'failed') return;
  try {
    services.db.exec('PRAGMA busy_timeout = 0; PRAGMA wal_checkpoint(TRUNCATE);');
  } catch (error) {
    logError('[database] The journal could not be emptied:', error);
  }
}

/** The main window has a lot to load: beside it the welcome window would show noticeably later, and in pieces. */
async function waitUntilShown(window: AppWindow): Promise<void> {
  await new Promise<void>(resolve => {
    window.on('ready-to-show', () => window.show().then(resolve, resolve));
    setTimeout(resolve, LONGEST_PAINT_MS);
  });
  await sleep(DRAWING_MS);
}

function listenToStartupMessages(): void {
  const listen = (channel: Parameters<typeof handleMessage>[0], listener: (argument: unknown) => void): void =>
    handleMessage(channel, (event: MessageSender, argument) => {
      if (isMainWindowPage(event)) listener(argument);
    });

  listen('app:startup-request-start', id => {
    if (typeof id === 'string') gate.startRead(id);
  });
  listen('app:startup-request-finish', id => {
    if (typeof id === 'string') gate.finishRead(id);
  });
  listen('app:startup-preload-finished', () => gate.finishPreload());
  listen('app:startup-page-loaded', page => {
    if (gate.reportPage(page)) sendStartupProgress();
  });
}

function sendStartupProgress(): void {
  run(async () => push(welcomeWindow, 'app:startup-progress', gate.getLoadedPages()));
}

async function openMainWindow(): Promise<void> {
  if (phase === 'failed') return;
  const welcomeClosed = welcomeWindow?.close();
  welcomeWindow = null;
  const mainWindow = getMainWindow();
  // The user may have closed the main window in the task bar. The hidden widget alone would keep the application running.
  if (!mainWindow) return welcomeClosed;
  // Before the main window shows: on macOS the widget would else be drawn into its full-screen space.
  services.desktopWidget.restore();
  await Promise.all([welcomeClosed, bringForward(mainWindow)]);
}

/** Answers a second launch. */
async function showMainWindow(): Promise<void> {
  if (phase === 'failed') return;
  if (!gate.isOpen()) {
    if (updates?.focusWindow()) return;
    await welcomeWindow?.show();
    await welcomeWindow?.focus();
    return;
  }
  if (!getMainWindow()) {
    const { workArea } = await getPrimaryDisplay();
    if (!getMainWindow()) {
      services.desktopWidget.restore();
      createManagedMainWindow(workArea);
    }
  }
  await bringForward(getMainWindow()!);
}

async function bringForward(window: AppWindow): Promise<void> {
  if (window.isMinimized()) await window.restore();
  await window.show();
  if (!window.isFullScreen()) {
    await window.setFullScreen(true);
    push(window, 'app:full-screen-entered');
  }
  await window.focus();
}

function createManagedMainWindow(workArea: Bounds): void {
  const window = createMainWindow(workArea);
  window.on('closed', () => {
    services.desktopWidget.closeWindow();
    // A search's window alone would keep the application running.
    run(services.rankTracking.endSearches);
    gate.open();
  });
  window.on('load-failed', ({ isMainFrame, url, code, description }: LoadFailure) => {
    if (!isMainFrame) return;
    logError(`[startup] Main window failed to load ${redactUrl(url)} (${code}): ${description}`);
    gate.open();
  });
}

/**
 * Ends the application with a report. Every page that reads a damaged place asks for this; only the first one has it
 * reported. From then on nothing is written to the database.
 */
async function giveUp(report: (reports: typeof import('./startFailure.ts')) => Promise<void>): Promise<void> {
  if (phase === 'failed') return;
  phase = 'failed';
  services.db.pragma('query_only = ON');
  await report(await import('./startFailure.ts'));
}

/** A window can close while it is being shown; that ends the step and nothing else. */
function run(step: () => Promise<void>): void {
  step().catch(error => logError('[startup]', error));
}
