import assert from 'node:assert/strict';
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdirSync, mkdtempSync, readFileSync, readdirSync, readlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { removeFolder } from '../../../tests/support/removeFolder.ts';
import { findBrowser } from './browserPath.ts';

const folder = mkdtempSync(join(tmpdir(), 'brindlemark-killed-'));
const page = join(folder, 'index.html');
writeFileSync(page, 'Own page');
after(() => removeFolder(folder));

const APPLICATION = `
  import { application, createWindow } from '${import.meta.resolve('./index.ts')}';
  import { beginLaunch } from '${import.meta.resolve('./launch.ts')}';
  const launch = beginLaunch({ page: ${JSON.stringify(page)}, size: { width: 400, height: 300 } });
  if (!launch) throw new Error('Another instance runs');
  const started = application.start({ ...launch, pagesFolder: ${JSON.stringify(folder)}, sessions: [] });
  console.log('starting');
  await started;
  await Promise.all([
    createWindow({ bridge: '' }).loadFile(${JSON.stringify(page)}),
    createWindow({ session: 'persist:site', background: true }).load('data:text/html,site'),
  ]);
  console.log('running');
`;

async function launch(moment: 'starting' | 'running'): Promise<ChildProcess> {
  const options = ['--input-type=module', '--eval', APPLICATION, '--', `--user-data-dir=${folder}`];
  const child = spawn(process.execPath, options, { stdio: ['ignore', 'pipe', 'inherit'] });
  await new Promise<void>((resolve, reject) => {
    child.stdout!.on('data', text => { if (String(text).includes(moment)) resolve(); });
    child.once('exit', () => reject(new Error(`Ended before it was ${moment}`)));
  });
  return child;
}

function listProcesses(): string[] {
  return readdirSync('/proc').filter(name => /^\d+$/.test(name)).flatMap(pid => {
    try {
      const commandLine = readFileSync(`/proc/${pid}/cmdline`, 'utf8').replaceAll('\0', ' ');
      return commandLine.includes(folder) ? [commandLine.slice(0, 200)] : [];
    } catch {
      return [];
    }
  });
}

async function waitForEnd(): Promise<void> {
  const end = Date.now() + 30_000;
  while (listProcesses().length > 0 && Date.now() < end) await sleep(50);
  assert.deepEqual(listProcesses(), []);
}

test('killed at any moment, the application leaves nothing and starts again', { skip: process.platform !== 'linux' }, async () => {
  for (const moment of ['starting', 'running'] as const) {
    const application = await launch(moment);
    if (moment === 'starting') await sleep(150);
    application.kill('SIGKILL');
  }
  const halfPrinted = join(folder, 'browser', 'temporary-1');
  mkdirSync(halfPrinted);
  // This one meets what the killed ones have left, and ends as asked.
  const application = await launch('running');
  assert.equal(existsSync(halfPrinted), false);
  const ended = once(application, 'exit');
  application.kill('SIGINT');
  // Ctrl+C in a terminal reaches the application twice: the script that started it gets the signal too, and passes it on.
  await sleep(20);
  application.kill('SIGINT');
  assert.deepEqual(await ended, [0, null]);
  await waitForEnd();
});

test('without the browser of its windows the application ends, and says so', { skip: process.platform !== 'linux' }, async () => {
  const application = await launch('running');
  const [, browser] = /-(\d+)$/.exec(readlinkSync(join(folder, 'browser', 'application', 'SingletonLock')))!;
  process.kill(Number(browser), 'SIGKILL');
  assert.deepEqual(await once(application, 'exit'), [1, null]);
  await waitForEnd();
});

test('a browser that leaves its windows to that of a killed application is started again, and ends by itself', { skip: process.platform !== 'linux' }, async t => {
  const browser = join(folder, 'leaves-first');
  const script = `#!/bin/sh\nif [ ! -e "$0.left" ]; then touch "$0.left"; exit 0; fi\nexec "${findBrowser()}" "$@"`;
  writeFileSync(browser, script, { mode: 0o755 });
  process.env.BRINDLEMARK_BROWSER = browser;
  t.after(() => delete process.env.BRINDLEMARK_BROWSER);
  (await launch('running')).kill('SIGKILL');
  await waitForEnd();
});
