import { EventEmitter } from 'node:events';
import { type BrowserProcess, acquireBrowser, endAllBrowsers, setDebuggingOrder } from './browserProcess.ts';
import type { StartedBrowser } from './browserStart.ts';
import { setNotificationIcon } from './busNotifications.ts';
import { watchLaunches } from './instanceLock.ts';
import { error as logError, warn } from './logger.ts';
import { expectFirstWindow } from './nativeWindow.ts';
import { setPagesFolder } from './ownPages.ts';
import { followTargets } from './targets.ts';
import { removeLeftoverFolders } from './temporaryFolders.ts';
import type { ApplicationEvents } from './types.ts';
import { getUserDataFolder } from './userData.ts';
import { onAllWindowsClosed, onQuitAsked } from './windows.ts';

interface ApplicationOptions {
  /** The folder of the application's own pages; application windows show files in it and nothing else. */
  pagesFolder: string;
  /** The browser of the application's own windows, where it has been started already. */
  browser?: Promise<StartedBrowser>;
  /** The picture on notifications. */
  iconFile?: string;
  /** Sessions in the order in which a development run gives them their debugging ports. */
  sessions: string[];
}

const events = new EventEmitter<ApplicationEvents>();
let ownBrowser: BrowserProcess | null = null;
let quitting: Promise<never> | null = null;

export const application = {
  /**
   * Resolves when the browser of the application's own windows is ready, which is started now if it hasn't been. It takes a
   * while and none of this process's time, so begin it early and wait for it late.
   */
  async start(options: ApplicationOptions): Promise<void> {
    setPagesFolder(options.pagesFolder);
    setDebuggingOrder(options.sessions);
    setNotificationIcon(options.iconFile ?? '');
    onAllWindowsClosed(() => void tellAllClosed());
    onQuitAsked(() => void application.quit());
    watchLaunches(getUserDataFolder(), () => {
      if (quitting) return false;
      events.emit('second-launch');
      return true;
    });
    for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, () => void application.quit());
    options.browser?.then(({ firstWindowPid }) => firstWindowPid && expectFirstWindow(firstWindowPid), () => {});
    ownBrowser = await acquireBrowser('', options.browser);
    void ownBrowser.ended.then(hasFailed => { if (hasFailed) tellLostBrowser(); });
    await followTargets(ownBrowser);
    removeLeftoverFolders().catch(error => warn('[application] Could not remove temporary folders:', error));
  },

  on<E extends keyof ApplicationEvents>(event: E, listener: (...args: ApplicationEvents[E]) => void): void {
    // The emitter's own types can't follow an event name that is a type variable.
    (events as EventEmitter).on(event, listener);
  },

  /** Ends every window and browser, then this process. The first call decides on the exit code. */
  quit(exitCode = 0): Promise<void> {
    return quitting ??= endAllBrowsers().then(() => process.exit(exitCode));
  },

  /** Whether the application is ending. Work that then fails has lost its window: that tells nothing about the site. */
  isQuitting: (): boolean => quitting !== null,

  getVersions(): { runtime: string; engine: string } {
    return { runtime: process.versions.node, engine: ownBrowser?.version ?? '' };
  },
};

/** Tells that the last window was closed, unless the windows have gone because their browser has crashed. */
async function tellAllClosed(): Promise<void> {
  if (ownBrowser?.connection.isClosed && await ownBrowser.ended) return;
  events.emit('all-windows-closed');
}

/** Without its windows the application would go on unseen, and keep the next start from its data. */
function tellLostBrowser(): void {
  logError('The browser that shows the windows has ended unexpectedly.');
  if (quitting || !events.emit('browser-lost')) void application.quit(1);
}
