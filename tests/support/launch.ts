import { type ChildProcess, spawn } from 'node:child_process';
import { mkdtempSync } from 'node:fs';
import { createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { type Browser, chromium, type Page } from 'playwright-core';

import { removeFolder } from './removeFolder.ts';

const START_TIMEOUT_MS = 30_000;
/** A busy computer can take seconds; no answer at all means that there are no windows. */
const LIST_TIMEOUT_MS = 10_000;
const END_TIMEOUT_MS = 15_000;
/** The application's own browser and one for each agency. */
const PORTS_PER_LAUNCH = 7;
const FIRST_PORT = 20_000;
const PORT_RANGE = 10_000;

let portSearches = 0;

export interface LaunchOptions {
  /** Kept when the application ends. Absent: a fresh one that goes with it. */
  userDataFolder?: string;
  env?: NodeJS.ProcessEnv;
}

interface WindowInfo {
  url: string;
  title: string;
}

export interface LaunchedApplication {
  readonly userDataFolder: string;
  readonly process: ChildProcess;
  /** The agencies' browsers listen on the ports after this one, in the order of the agencies. */
  readonly port: number;
  /** Resolves with the exit code when the application has ended by itself. */
  readonly ended: Promise<number | null>;
  /** All that it has printed. */
  getOutput(): string;
  listWindows(): Promise<WindowInfo[]>;
  /** Waits until `find` finds something. Fails with what the application printed. */
  waitFor<T>(what: string, find: () => T | Promise<T>): Promise<NonNullable<T>>;
  /** Waits for the window whose address holds this, for example "renderer/index.html". */
  getPage(address: string, title?: string): Promise<Page>;
  end(): Promise<void>;
}

/** Starts the built application as a development run, with its windows open to the test. */
export async function launchApplication(options: LaunchOptions = {}): Promise<LaunchedApplication> {
  const userDataFolder = options.userDataFolder ?? mkdtempSync(join(tmpdir(), 'brindlemark-test-'));
  const port = await findFreePorts(PORTS_PER_LAUNCH);
  const main = resolve(import.meta.dirname, '../../dist/main.cjs');
  const child = spawn(
    process.execPath,
    ['--enable-source-maps', main, `--user-data-dir=${userDataFolder}`, `--remote-debugging-port=${port}`],
    { env: { ...process.env, ...options.env }, stdio: ['ignore', 'pipe', 'pipe'] },
  );
  let output = '';
  for (const stream of [child.stdout, child.stderr]) stream.setEncoding('utf8').on('data', text => { output += text; });
  const ended = new Promise<number | null>(settle => child.once('exit', settle));
  let browser: Promise<Browser> | null = null;

  async function listWindows(): Promise<WindowInfo[]> {
    try {
      const answer = await fetch(`http://127.0.0.1:${port}/json/list`, { signal: AbortSignal.timeout(LIST_TIMEOUT_MS) });
      // Windows that are still empty, or only keep the browser running, are nobody's.
      return ((await answer.json()) as WindowInfo[]).filter(({ url }) => !url.includes('/window.html'));
    } catch {
      return [];
    }
  }

  async function getPage(address: string, wantedTitle = 'Brindlemark'): Promise<Page> {
    // The title is there when the page is.
    await waitFor(`the window ${address}`, async () =>
      (await listWindows()).some(({ url, title }) => url.includes(address) && title === wantedTitle));
    // Without a window the browser may have ended, and another one begun.
    if (!(await browser)?.isConnected()) browser = chromium.connectOverCDP(`http://127.0.0.1:${port}`);
    const context = (await browser)!.contexts()[0]!;
    const page = await waitFor(`the window ${address}`, () => context.pages().find(known => known.url().includes(address)));
    await page.waitForLoadState();
    return page;
  }

  async function waitFor<T>(what: string, find: () => T | Promise<T>): Promise<NonNullable<T>> {
    const deadline = Date.now() + START_TIMEOUT_MS;
    while (Date.now() < deadline && child.exitCode === null) {
      const found = await find();
      if (found) return found;
      await sleep(50);
    }
    throw new Error(`${what} did not appear. The application printed:\n${output}`);
  }

  async function end(): Promise<void> {
    await browser?.then(connected => connected.close(), () => {});
    child.kill();
    const isEnded = await Promise.race([ended.then(() => true), sleep(END_TIMEOUT_MS, false, { ref: false })]);
    if (!isEnded) child.kill('SIGKILL');
    await ended;
    if (!options.userDataFolder) await removeFolder(userDataFolder);
  }

  return { userDataFolder, process: child, port, ended, getOutput: () => output, listWindows, waitFor, getPage, end };
}

/**
 * The first of as many ports in a row that nothing listens on. Each process has its own to try: the browser listens only some
 * time later, and another test may look meanwhile.
 */
async function findFreePorts(count: number): Promise<number> {
  for (;;) {
    portSearches += 1;
    const place = (process.pid * 13 + portSearches) % Math.floor(PORT_RANGE / count);
    const first = FIRST_PORT + place * count;
    const ports = Array.from({ length: count }, (_, index) => first + index);
    if ((await Promise.all(ports.map(isFree))).every(Boolean)) return first;
  }
}

function isFree(port: number): Promise<boolean> {
  return new Promise(settle => {
    const server = createServer();
    server.once('error', () => settle(false));
    server.listen(port, '127.0.0.1', () => server.close(() => settle(true)));
  });
}
