import { type ChildProcess, spawn } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';

import { findBrowser } from '../app/src/platform/browserPath.ts';
import { getSystemFlags, QUIET_FLAGS } from '../app/src/platform/browserProcess.ts';
import { connectToDisplay, numbers, type X11Connection } from '../app/src/platform/x11Connection.ts';

const TARGET = 1.5;
const RUNS = 9;
const SHOW_TIMEOUT_MS = 60_000;
const GET_GEOMETRY = 14;
const GET_IMAGE = 73;
const Z_PIXMAP = 2;
const SAMPLE_WIDTH = 200;
/** A page of one colour tells the painted page from the white that the window opens with. */
const PAGE = 'data:text/html,<body bgcolor=navy>';
const NAVY_BLUE = 128;

const folder = mkdtempSync(join(tmpdir(), 'brindlemark-startup-'));
const applicationCommand = [process.execPath, 'dist/main.js', `--user-data-dir=${join(folder, 'application')}`];
const browserCommand = [
  findBrowser(), `--user-data-dir=${join(folder, 'browser')}`, ...QUIET_FLAGS, ...getSystemFlags(), `--app=${PAGE}`,
];

const display = process.env.DISPLAY ? await connectToDisplay(process.env.DISPLAY) : null;
if (display) await compare(display);
else console.log('Start-up is measured on Linux displays only.');
rmSync(folder, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 });
process.exit(0);

async function compare(connection: X11Connection): Promise<void> {
  const readMiddle = await createSampler(connection);
  const background = await readMiddle();

  /** The time from the start of the program until its page stands in the middle of the display. */
  async function measure([program, ...options]: string[], isShown = (sample: Buffer) => !sample.equals(background)): Promise<number> {
    while (!(await readMiddle()).equals(background)) await sleep(20);
    const startedAt = performance.now();
    const child = spawn(program!, options, { stdio: 'ignore' });
    try {
      while (!isShown(await readMiddle())) {
        if (performance.now() - startedAt > SHOW_TIMEOUT_MS) throw new Error(`${program} shows no window`);
        await sleep(2);
      }
      return performance.now() - startedAt;
    } finally {
      await end(child);
    }
  }

  // The first start of each makes its profile folder.
  const isPagePainted = ([blue, green, red]: Buffer) => blue === NAVY_BLUE && green === 0 && red === 0;
  await measure(applicationCommand);
  await measure(browserCommand, isPagePainted);
  const times = { application: [] as number[], browser: [] as number[], frame: [] as number[] };
  for (let run = 0; run < RUNS; run += 1) {
    times.application.push(await measure(applicationCommand));
    times.browser.push(await measure(browserCommand, isPagePainted));
    times.frame.push(await measure(browserCommand));
  }
  const [application, browser, frame] = [median(times.application), median(times.browser), median(times.frame)];
  console.log(`Welcome window ${application.toFixed(0)} ms, an empty page in the same browser ${browser.toFixed(0)} ms: `
    + `${(application / browser).toFixed(2)} times (target below ${TARGET}).`);
  console.log(`The browser's window without its page appears after ${frame.toFixed(0)} ms; ours only shows when painted.`);
}

async function createSampler({ root, ask }: X11Connection): Promise<() => Promise<Buffer>> {
  const geometry = await ask(GET_GEOMETRY, 0, numbers(root));
  const request = Buffer.alloc(16);
  request.writeUInt32LE(root, 0);
  request.writeInt16LE((geometry.readUInt16LE(16) - SAMPLE_WIDTH) / 2, 4);
  request.writeInt16LE(Math.floor(geometry.readUInt16LE(18) / 2), 6);
  request.writeUInt16LE(SAMPLE_WIDTH, 8);
  request.writeUInt16LE(1, 10);
  request.writeUInt32LE(0xffffffff, 12);
  return async () => (await ask(GET_IMAGE, Z_PIXMAP, request)).subarray(32);
}

async function end(child: ChildProcess): Promise<void> {
  const ended = new Promise(resolve => child.once('exit', resolve));
  child.kill();
  await ended;
}

function median(values: number[]): number {
  return values.sort((a, b) => a - b)[Math.floor(values.length / 2)]!;
}
