// Shows the application at work without an account: an invented contributor at stand-in sites on this computer. The data
// lies apart from the user's own.
import { getUserDataFolder } from '../app/src/platform/userData.ts';
import { DEMO_ACCOUNT, type LaunchedDemo, launchDemo } from '../tests/support/demo.ts';
import { build } from './build.mjs';
import { requireBrowser, stop, useDisplay } from './system.ts';

/** Always the same, because browsers and stored links remember it. */
const SITES_PORT = 48_620;

requireBrowser();
const env = await useDisplay();
await build();

console.log('Inventing a portfolio with years of sales: the window shows in some ten seconds…');
const demo = await startDemo();
for (const signal of ['SIGINT', 'SIGTERM'] as const) process.on(signal, () => void demo.end());
console.log('Close the main window to end the demo.');
console.log(`The agencies take the user name "${DEMO_ACCOUNT.username}" with the password "${DEMO_ACCOUNT.password}".`);
const exitCode = await demo.ended;
await demo.end();
if (exitCode !== 0) console.error(demo.getOutput());
process.exit(exitCode ?? 1);

function startDemo(): Promise<LaunchedDemo> {
  return launchDemo({ port: SITES_PORT, userDataFolder: `${getUserDataFolder()}-demo`, env }).catch(error => {
    if (error.code !== 'EADDRINUSE') throw error;
    return stop(`The demo is already running, or another program uses its port ${SITES_PORT}.`);
  });
}
