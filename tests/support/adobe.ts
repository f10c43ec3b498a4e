import { setTimeout as sleep } from 'node:timers/promises';
import { type Page, chromium } from 'playwright-core';

import type { Site } from '../sites/site.ts';
import type { LaunchedApplication } from './launch.ts';

const SIGN_IN_WINDOW_MS = 30_000;
const REFRESH_MS = 15 * 60_000;

/** Connects Adobe Stock as a user does: on the agencies page, then in the site's own sign-in window. */
export async function connectAdobe(application: LaunchedApplication, main: Page, site: Site): Promise<void> {
  const row = await openAdobeRow(main);
  await row.locator('button[name=login]').click();
  await fillInSignIn(application, site);
  await row.locator('button[name=logout]:enabled').waitFor();
}

/** Runs one update of Adobe Stock from its row and waits until it has ended. */
export async function updateAdobe(main: Page): Promise<void> {
  const row = await openAdobeRow(main);
  await row.locator('button[name=update]').click();
  await row.locator('button[name=update]:disabled').waitFor();
  await row.locator('button[name=update]:enabled').waitFor({ timeout: REFRESH_MS });
}

async function openAdobeRow(main: Page) {
  await main.locator('.sidebar-item[data-page=agencies]').click();
  return main.locator('.agency-row[data-agency=adobe]');
}

/** The site's windows are in a browser of their own, on the port after the application's. */
async function fillInSignIn(application: LaunchedApplication, site: Site): Promise<void> {
  const end = Date.now() + SIGN_IN_WINDOW_MS;
  for (;;) {
    const browser = await chromium.connectOverCDP(`http://127.0.0.1:${application.port + 1}`).catch(() => null);
    const page = browser?.contexts().flatMap(context => context.pages()).find(candidate => candidate.url().includes('/sign-in'));
    if (page) {
      await page.fill('[name=username]', site.account.username);
      await page.fill('[name=password]', site.account.password);
      await page.click('button');
      await browser!.close();
      return;
    }
    await browser?.close();
    if (Date.now() > end) throw new Error('The sign-in window of Adobe Stock did not open');
    await sleep(200);
  }
}
