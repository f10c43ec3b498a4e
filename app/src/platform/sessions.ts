import { rm } from 'node:fs/promises';
import { type BrowserProcess, acquireBrowser, releaseBrowser, runWithoutBrowser } from './browserProcess.ts';
import { closeTarget, openHiddenTarget } from './targets.ts';

/** Removes all cookies, storage and cache of a session. */
export async function clearSession(name: string): Promise<void> {
  const isRemoved = await runWithoutBrowser(name, folder => rm(folder, { recursive: true, force: true, maxRetries: 10 }));
  if (isRemoved) return;
  const browser = await acquireBrowser(name);
  try {
    await clearRunningBrowser(browser);
  } finally {
    releaseBrowser(name);
  }
}

/** Windows are open on the session, and stay so. */
async function clearRunningBrowser(browser: BrowserProcess): Promise<void> {
  const url = 'data:text/html,clear-session';
  const target = await openHiddenTarget(browser, url);
  try {
    await target.start();
    await target.page.send('Network.clearBrowserCache');
    await target.page.send('Network.clearBrowserCookies');
    await target.page.send('Storage.clearDataForOrigin', { origin: '*', storageTypes: 'all' });
  } finally {
    closeTarget(browser, target.id);
  }
}
