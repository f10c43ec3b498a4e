import { type ChildProcess, spawn, spawnSync } from 'node:child_process';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';

import { welcomeWindow } from '../app/src/main/windows/welcomeWindow.ts';
import { findBrowser } from '../app/src/platform/browserPath.ts';
import { FULL_SPEED_WHILE_HIDDEN_FLAGS, getSessionFlags } from '../app/src/platform/browserStart.ts';
import { connectToDisplay, numbers, type X11Connection } from '../app/src/platform/x11Connection.ts';
import { removeFolder } from '../tests/support/removeFolder.ts';
import { checkRatio, findQuantile, median } from './measuring.ts';

const TARGET = 1.5;
const ROUNDS = 15;
const SHOW_TIMEOUT_MS = 60_000;
/** A look that has lasted so long is the last one. */
const SETTLED_MS = 300;
const GET_GEOMETRY = 14;
const GET_IMAGE = 73;
const Z_PIXMAP = 2;
const SAMPLE_WIDTH = 200;
/** Its colour tells the painted page from the white that the window opens with. */
const PAGE = 'data:text/html,<body bgcolor=navy>';

interface Screen {
  width: number;
  height: number;
  /** A row of pixels in the middle, where both windows appear. Nothing moves there: it is the welcome window's heading. */
  readMiddle(): Promise<Buffer>;
}

/** Times from the start of a program. */
interface Start {
  /** The window is there, perhaps still empty. */
  appeared: number;
  /** It looks as it will stay. */
  painted: number;
}

const folder = mkdtempSync(join(tmpdir(), 'brindlemark-startup-'));
const display = process.env.DISPLAY ? await connectToDisplay(process.env.DISPLAY) : null;
if (display) await compare(await openScreen(display));
else console.log('Start-up is measured on Linux displays only.');
await removeFolder(folder);
process.exit();

async function compare(screen: Screen): Promise<void> {
  const application = [process.execPath, 'dist/main.cjs', `--user-data-dir=${join(folder, 'application')}`];
  const browser = getBrowserCommand(screen);
  // The first start of each makes its profile folder.
  await measure(application, screen);
  await measure(browser, screen);
  const rounds: { welcome: Start; empty: Start; node: number }[] = [];
  while (rounds.length < ROUNDS) {
    rounds.push({ welcome: await measure(application, screen), empty: await measure(browser, screen), node: measureNode() });
  }

  const middle = (pick: (round: typeof rounds[number]) => number): string => median(rounds.map(pick)).toFixed(0);
  // The two starts of a round have met the same load.
  const ratios = rounds.map(({ welcome, empty }) => welcome.painted / empty.painted);
  checkRatio('Welcome window', median(ratios), TARGET);
  const [low, ratio, high] = [0.25, 0.5, 0.75].map(part => findQuantile(ratios, part).toFixed(2));
  console.log(`Welcome window ${middle(({ welcome }) => welcome.painted)} ms, an empty page in the same browser `
    + `${middle(({ empty }) => empty.painted)} ms: ${ratio} times (target below ${TARGET}), in half of the rounds ${low} to ${high}.`);
  console.log(`Before it is painted, the welcome window is there for ${middle(({ welcome }) => welcome.painted - welcome.appeared)} ms, `
    + `the empty page's for ${middle(({ empty }) => empty.painted - empty.appeared)} ms.`);
  const certificates = process.env.NODE_EXTRA_CA_CERTS ? ', with the certificates that NODE_EXTRA_CA_CERTS names' : '';
  console.log(`Node.js alone takes ${middle(({ node }) => node)} ms to start and end${certificates}.`);
}

/** The part of a start in which the application has no say. */
function measureNode(): number {
  const startedAt = performance.now();
  spawnSync(process.execPath, ['--eval', '']);
  return performance.now() - startedAt;
}

async function measure([program, ...options]: string[], { readMiddle }: Screen): Promise<Start> {
  const background = await readMiddle();
  const startedAt = performance.now();
  const child = spawn(program!, options, { stdio: 'ignore' });
  try {
    return await watch(readMiddle, background, startedAt);
  } finally {
    await end(child);
    while (!(await readMiddle()).equals(background)) await sleep(20);
    // What this start has left to do must not slow the next one down.
    await sleep(SETTLED_MS);
  }
}

async function watch(readMiddle: Screen['readMiddle'], background: Buffer, startedAt: number): Promise<Start> {
  const start: Start = { appeared: 0, painted: 0 };
  let look = background;
  for (;;) {
    await sleep(2);
    const next = await readMiddle();
    const time = performance.now() - startedAt;
    if (!next.equals(look)) {
      look = next;
      start.appeared ||= time;
      start.painted = time;
    }
    if (start.painted > 0 && time > start.painted + SETTLED_MS) return start;
    if (time > SHOW_TIMEOUT_MS) throw new Error('No window appears');
  }
}

/** The browser as the application starts it, with a window of the same size in the same place. */
function getBrowserCommand({ width, height }: Screen): string[] {
  const { size } = welcomeWindow;
  return [
    findBrowser(), `--user-data-dir=${join(folder, 'browser')}`, ...getSessionFlags(''), ...FULL_SPEED_WHILE_HIDDEN_FLAGS,
    `--window-size=${size.width},${size.height}`,
    `--window-position=${(width - size.width) / 2},${(height - size.height) / 2}`,
    `--app=${PAGE}`,
  ];
}

async function openScreen({ root, ask }: X11Connection): Promise<Screen> {
  const geometry = await ask(GET_GEOMETRY, 0, numbers(root));
  const [width, height] = [geometry.readUInt16LE(16), geometry.readUInt16LE(18)];
  const request = Buffer.alloc(16);
  request.writeUInt32LE(root, 0);
  request.writeInt16LE((width - SAMPLE_WIDTH) / 2, 4);
  request.writeInt16LE(Math.floor(height / 2), 6);
  request.writeUInt16LE(SAMPLE_WIDTH, 8);
  request.writeUInt16LE(1, 10);
  request.writeUInt32LE(0xffffffff, 12);
  return { width, height, readMiddle: async () => (await ask(GET_IMAGE, Z_PIXMAP, request)).subarray(32) };
}

async function end(child: ChildProcess): Promise<void> {
  const ended = new Promise(resolve => child.once('exit', resolve));
  child.kill();
  await ended;
}
