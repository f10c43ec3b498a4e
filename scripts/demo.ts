// Shows the application at work without an account: an invented contributor at stand-in sites on this computer, signed in
// and read in the same way as a real one. Its data lies apart from the user's own.
import type { Page } from 'playwright-core';
import { getUserDataFolder } from '../app/src/platform/userData.ts';
import { createContributor } from '../tests/sites/contributor.ts';
import { startSites } from '../tests/sites/index.ts';
import { connectAdobe, updateAdobe } from '../tests/support/adobe.ts';
import { launchApplication } from '../tests/support/launch.ts';
import { build } from './build.mjs';
import { requireBrowser, stop, useDisplay } from './system.ts';

/** Always the same, because stored picture addresses name it. */
const SITES_PORT = 48_620;

requireBrowser();
const displayEnvironment = await useDisplay();
await build();

const contributor = createContributor({ since: '2021-01-01', filesPerWeek: 12, salesPerFile: 2 });
const sites = await startSites(SITES_PORT, contributor).catch((error: NodeJS.ErrnoException) => {
  if (error.code !== 'EADDRINUSE') throw error;
  return stop(`The demo is already running, or another program uses its port ${SITES_PORT}.`);
});
sites.adobe.acceptsOldSessions = true;
const application = await launchApplication({
  userDataFolder: `${getUserDataFolder()}-demo`,
  env: { ...displayEnvironment, BRINDLEMARK_ADDRESSES: sites.addressesFile },
});
for (const signal of ['SIGINT', 'SIGTERM'] as const) process.once(signal, () => void application.end());

let main: Page | null = null;
try {
  main = await application.getPage('renderer/index.html');
  await fillWithData(main);
  console.log('Ready. Close the main window to end the demo.');
} catch (error) {
  // The user may close it at any moment.
  const isClosed = main?.isClosed() ?? false;
  await application.end();
  if (!isClosed) throw error;
}
const exitCode = await application.ended;
await sites.stop();
if (exitCode !== 0) console.error(application.getOutput());
process.exit(exitCode ?? 1);

async function fillWithData(main: Page): Promise<void> {
  console.log('Signing in and reading the invented portfolio. The first time this takes some minutes.');
  if (await main.evaluate(async () => !(await window.api.getAppState()).runtimeState.adobe.enabled)) {
    await connectAdobe(application, main, sites.adobe);
  }
  await updateAdobe(main);
  await main.locator('.sidebar-item[data-page=dashboard]').click();
}
