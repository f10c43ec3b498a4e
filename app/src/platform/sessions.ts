import { rm } from 'node:fs/promises';
import { runWithoutBrowser, withBrowser } from './browserProcess.ts';
import { withHiddenPage } from './targets.ts';

/** Removes all cookies, storage and cache of a session. */
export async function clearSession(name: string): Promise<void> {
  const isRemoved = await runWithoutBrowser(name, folder => rm(folder, { recursive: true, force: true, maxRetries: 10 }));
  if (isRemoved) return;
  // Windows are open on the session, and stay so.
  await withBrowser(name, browser => withHiddenPage(browser, async ({ page, start }) => {
    await start();
    await page.send('Network.clearBrowserCache');
    await page.send('Network.clearBrowserCookies');
    await page.send('Storage.clearDataForOrigin', { origin: '*', storageTypes: 'all' });
  }));
}
