import { mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { availableParallelism, tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { shareBrowsers } from '../tests/support/sharedBrowsers.ts';
import { build } from './build.mjs';
import { runProgram } from './runProgram.mjs';
import { requireBrowser, requireDesktop, startMessageBus, startVirtualDisplay } from './system.ts';

/** Node.js goes through the files by their names, and whole paths come first: the longest tests are not to be the last. */
const TEST_FOLDERS = [resolve('tests'), 'app'];
/** The linter's part that knows the types. The linter looks for it only among npm's links, which `.npmrc` does without. */
const typeLinter = `node_modules/@oxlint-tsgolint/${process.platform}-${process.arch}/tsgolint${process.platform === 'win32' ? '.exe' : ''}`;

const chosen = process.argv.slice(2);
const files = chosen.length > 0 ? chosen : TEST_FOLDERS.flatMap(findTests);

// First, because the checks take a while.
requireBrowser();
if (process.platform === 'linux') requireDesktop();
await run(['node_modules/typescript/bin/tsc', '-p', '.'], process.env);
await run(['node_modules/oxlint/bin/oxlint'], { ...process.env, OXLINT_TSGOLINT_PATH: typeLinter });
await build();

const env: NodeJS.ProcessEnv = {
  ...process.env,
  // Every test file has a process of its own, and most load the same modules.
  NODE_COMPILE_CACHE: resolve('node_modules/.cache/tests'),
};
delete env.WAYLAND_DISPLAY;
if (process.platform === 'linux') {
  env.DISPLAY = (await startVirtualDisplay()).name;
  // A key ring of the tests' own: the developer's stays untouched.
  const home = mkdtempSync(join(tmpdir(), 'brindlemark-keyring-'));
  process.once('exit', () => rmSync(home, { recursive: true, force: true }));
  env.XDG_DATA_HOME = home;
  env.DBUS_SESSION_BUS_ADDRESS = await startMessageBus(env);
}
// More would not be faster: each browser keeps a processor or two busy.
if (chosen.length === 0) Object.assign(env, await shareBrowsers(Math.ceil(availableParallelism() / 4)));
// The longest tests wait for pages at times. But with many more at once, all of them take longer.
await run(['--test', `--test-concurrency=${availableParallelism() + 1}`, ...files], env);
process.exit(0);

function findTests(folder: string): string[] {
  return readdirSync(folder, { recursive: true, encoding: 'utf8' })
    .filter(file => file.endsWith('.test.ts'))
    .map(file => join(folder, file));
}

async function run(options: string[], environment: NodeJS.ProcessEnv): Promise<void> {
  const status = await runProgram(process.execPath, options, environment);
  if (status !== 0) process.exit(status);
}
