import { spawn } from 'node:child_process';
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { pathToFileURL } from 'node:url';
import { findBrowser } from './browserPath.ts';
import { OWN_PAGES_FLAGS, QUIET_FLAGS, endProcess, getSystemFlags } from './browserStart.ts';
import { type DevtoolsConnection, type DevtoolsSession, connectToBrowser } from './devtools.ts';
import { joinPdfs } from './joinPdfs.ts';
import { withTemporaryFolder } from './temporaryFolders.ts';
import type { PrintOptions } from './types.ts';

const LOAD_TIMEOUT_MS = 60_000;
// Thousands of rows on a slow computer.
const PRINT_TIMEOUT_MS = 5 * 60_000;
/**
 * Else the browser opens a window with its start page, and a page for the suggestions of each window's address bar: more work
 * than the printing.
 */
const WITHOUT_OTHER_PAGES_FLAGS = ['--no-startup-window', '--disable-features=WebUIOmniboxPopup,WebUIOmniboxAimPopup'];
const A4_INCHES = { paperWidth: 8.27, paperHeight: 11.69 };

/**
 * The document on paper: A4, unless its own page rule asks for another size. Nothing in it runs, and it loads
 * nothing: pictures and fonts have to be part of it. A long one is given in parts, each of which begins a new page: the
 * browser needs half a megabyte for each row of a table, and gives up after some thousands.
 */
export function printToPdf(html: string | string[], options: PrintOptions = {}): Promise<Buffer> {
  const parts = [html].flat();
  return withTemporaryFolder(async folder => {
    // A file, so that the length of the document doesn't matter.
    const documentFile = join(folder, 'document.html');
    return runHeadlessBrowser(findBrowser(), join(folder, 'profile'), async browser => {
      const printed: Buffer[] = [];
      for (const part of parts) {
        await writeFile(documentFile, part);
        const page = await openPage(browser);
        await load(page, pathToFileURL(documentFile).href, options);
        printed.push(await print(page, options, parts.length === 1));
        await page.send('Page.close');
      }
      return printed.length === 1 ? printed[0]! : joinPdfs(printed);
    });
  });
}

/** Only a browser without windows prints to a file. */
async function runHeadlessBrowser<T>(
  program: string, profileFolder: string, action: (browser: DevtoolsConnection) => Promise<T>,
): Promise<T> {
  const flags = [
    '--headless', `--user-data-dir=${profileFolder}`, '--remote-debugging-pipe',
    ...WITHOUT_OTHER_PAGES_FLAGS, ...QUIET_FLAGS, ...OWN_PAGES_FLAGS, ...getSystemFlags(),
  ];
  const child = spawn(program, flags, { stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'] });
  const browser = connectToBrowser(child);
  try {
    return await action(browser);
  } finally {
    await endProcess(child, browser);
  }
}

async function openPage(browser: DevtoolsConnection): Promise<DevtoolsSession> {
  const { targetId } = await browser.send('Target.createTarget', { url: 'about:blank' });
  const { sessionId } = await browser.send('Target.attachToTarget', { targetId, flatten: true });
  return browser.getSession(sessionId);
}

async function load(page: DevtoolsSession, url: string, { viewport }: PrintOptions): Promise<void> {
  if (viewport) {
    await page.send('Emulation.setDeviceMetricsOverride', { ...viewport, deviceScaleFactor: 1, mobile: false });
  }
  await page.send('Emulation.setScriptExecutionDisabled', { value: true });
  page.on('Fetch.requestPaused', ({ requestId, request }) => {
    const answer = request.url === url
      ? page.send('Fetch.continueRequest', { requestId })
      : page.send('Fetch.failRequest', { requestId, errorReason: 'BlockedByClient' });
    answer.catch(() => {});
  });
  await page.send('Fetch.enable');
  await page.send('Page.enable');
  const loaded = new Promise<void>(resolve => { page.on('Page.loadEventFired', () => resolve()); });
  const { errorText } = await page.send('Page.navigate', { url });
  if (errorText) throw new Error(`The document to print could not be loaded: ${errorText}`);
  await Promise.race([loaded, failWithout(page)]);
  await page.send('Runtime.evaluate', { expression: 'document.fonts.ready.then(() => {})', awaitPromise: true });
}

async function failWithout(page: DevtoolsSession): Promise<never> {
  await Promise.race([page.closed, sleep(LOAD_TIMEOUT_MS, undefined, { ref: false })]);
  throw new Error('The document to print did not finish loading.');
}

/** Tags lead screen readers through the document. `joinPdfs` would lose them: a document of several parts has none. */
async function print(page: DevtoolsSession, options: PrintOptions, isTagged: boolean): Promise<Buffer> {
  const { data } = await page.send('Page.printToPDF', {
    landscape: options.landscape ?? false,
    printBackground: options.printBackground ?? false,
    preferCSSPageSize: true,
    generateTaggedPDF: isTagged,
    ...A4_INCHES,
  }, PRINT_TIMEOUT_MS);
  return Buffer.from(data, 'base64');
}
