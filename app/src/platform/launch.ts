import { type FirstWindow, type StartedBrowser, startBrowser } from './browserStart.ts';
import { takeInstanceLock } from './instanceLock.ts';
import { getUserDataFolder } from './userData.ts';

/** How far the start has come when the rest of the program takes over. */
export interface Launch {
  /** Missing when the data folder can't be used; `folderFailure` is the reason. */
  browser?: Promise<StartedBrowser>;
  folderFailure?: unknown;
}

/**
 * Makes this process the only instance and starts the browser of the application's own windows. That takes longest and none
 * of this process's time, so all else loads meanwhile: this module and what it imports are a small file of their own. The
 * rest of the program has other copies of these modules and doesn't see what they keep.
 * Null: another instance works on the data folder and has been told of this launch.
 */
export function beginLaunch(firstWindow: FirstWindow): Launch | null {
  try {
    if (!takeInstanceLock(getUserDataFolder())) return null;
  } catch (folderFailure) {
    return { folderFailure };
  }
  const browser = startBrowser('', { firstWindow, portIndex: 0 });
  // Whoever waits for it gets the failure; until then it must not count as unhandled.
  browser.catch(() => {});
  return { browser };
}
