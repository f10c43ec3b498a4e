import { type ChildProcess, spawn } from 'node:child_process';
import { setTimeout as sleep } from 'node:timers/promises';
import { createAppWindowOpener } from './appWindows.ts';
import { findBrowser } from './browserPath.ts';
import { readDevelopmentArgument } from './commandLine.ts';
import { type DevtoolsConnection, connectToBrowser } from './devtools.ts';
import { findDisplayFault } from './displays.ts';
import { getPlaceholder, getProfileFolder, prepareProfile } from './profiles.ts';

const START_TIMEOUT_MS = 30_000;
const END_TIMEOUT_MS = 5000;
// A check, a sign-in and a reading run follow each other: they share one process.
const IDLE_END_MS = 5000;

export const QUIET_FLAGS = [
  '--no-first-run', '--no-default-browser-check', '--disable-background-networking', '--disable-component-update',
  '--disable-sync', '--hide-crash-restore-bubble',
];
const FULL_SPEED_WHILE_HIDDEN_FLAGS = [
  '--disable-backgrounding-occluded-windows', '--disable-renderer-backgrounding',
  '--disable-background-timer-throttling',
];

export const OWN_PAGES_FLAGS = [
  // They have no cookies to encrypt. Where there is no key ring yet, asking it would hold the first start back until the
  // user has chosen a password for a new one.
  '--password-store=basic',
  // Date fields in the language of the page instead of the browser's.
  '--enable-features=LangAttributeAwareFormControlUI',
];

/** The running browser of one session: its own process on its own profile folder. */
export interface BrowserProcess {
  readonly session: string;
  readonly connection: DevtoolsConnection;
  readonly version: string;
  readonly userAgent: string;
  /**
   * The address of the empty page that new windows open with. Being a file it runs in the process that the application's
   * own pages run in, which therefore load sooner.
   */
  readonly placeholder: string;
  /** It opens a window while it starts, and ends with its last one. */
  readonly hasFirstWindow: boolean;
  /** Opens a window without tabs and address bar. */
  openAppWindow(url: string): Promise<void>;
  /** Resolves when it has crashed, or was killed by somebody else. */
  readonly failed: Promise<void>;
  end(): Promise<void>;
}

/** The window that the browser opens while it starts, which saves time. */
export interface FirstWindow {
  url: string;
  /** Called when the process runs, before the window is there. */
  onStart(pid: number): void;
}

interface SessionUse {
  browser: Promise<BrowserProcess> | null;
  users: number;
  idleTimer: NodeJS.Timeout | undefined;
  /** The next start waits for it: two processes can't have one profile folder. */
  ended: Promise<void>;
}

const uses = new Map<string, SessionUse>();
let sessionsWithPorts: string[] = [];

/** In a development run the own session listens on the port that was asked for, and these on the ones after it. */
export function setDebuggingOrder(sessions: string[]): void {
  sessionsWithPorts = ['', ...sessions];
}

/**
 * The session's browser, started when needed, on request together with its first window. Every use ends with
 * `releaseBrowser`.
 */
export async function acquireBrowser(session: string, firstWindow?: FirstWindow): Promise<BrowserProcess> {
  const use = getUse(session);
  use.users += 1;
  clearTimeout(use.idleTimer);
  try {
    return await (use.browser ??= start(session, use, firstWindow));
  } catch (error) {
    releaseBrowser(session);
    throw error;
  }
}

export function releaseBrowser(session: string): void {
  const use = getUse(session);
  use.users -= 1;
  if (use.users === 0) use.idleTimer = setTimeout(() => void endBrowser(session), IDLE_END_MS).unref();
}

/** Runs the action while nothing uses the session's profile folder. False: windows are open, nothing was done. */
export async function runWithoutBrowser(session: string, action: (profileFolder: string) => Promise<void>): Promise<boolean> {
  const use = getUse(session);
  if (use.users > 0) return false;
  const done = endBrowser(session).then(() => action(getProfileFolder(findBrowser(), session)));
  use.ended = done.catch(() => {});
  await done;
  return true;
}

export async function endAllBrowsers(): Promise<void> {
  await Promise.all([...uses.keys()].map(endBrowser));
}

function getUse(session: string): SessionUse {
  let use = uses.get(session);
  if (!use) uses.set(session, use = { browser: null, users: 0, idleTimer: undefined, ended: Promise.resolve() });
  return use;
}

function endBrowser(session: string): Promise<void> {
  const use = getUse(session);
  clearTimeout(use.idleTimer);
  const browser = use.browser;
  use.browser = null;
  if (browser) use.ended = browser.then(running => running.end(), () => {});
  return use.ended;
}

function start(session: string, use: SessionUse, firstWindow?: FirstWindow): Promise<BrowserProcess> {
  const forget = (): void => {
    if (use.browser === starting) use.browser = null;
  };
  const starting = use.ended.then(() => startBrowser(session, firstWindow));
  starting.then(browser => browser.connection.closed.then(forget), forget);
  return starting;
}

async function startBrowser(session: string, firstWindow?: FirstWindow): Promise<BrowserProcess> {
  const program = findBrowser();
  const profileFolder = getProfileFolder(program, session);
  await prepareProfile(profileFolder, session);
  const placeholder = getPlaceholder(program, session);
  const flags = [
    `--user-data-dir=${profileFolder}`, '--class=Brindlemark', ...QUIET_FLAGS, ...getSystemFlags(),
    ...(session === '' ? OWN_PAGES_FLAGS : []),
  ];
  const child = spawn(
    program,
    [
      ...flags, ...FULL_SPEED_WHILE_HIDDEN_FLAGS, ...getPortFlags(session), '--remote-debugging-pipe',
      firstWindow ? `--app=${firstWindow.url}` : '--no-startup-window',
    ],
    { stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'] },
  );
  const readComplaint = keepLastLine(child);
  const connection = connectToBrowser(child);
  if (child.pid !== undefined) firstWindow?.onStart(child.pid);
  let wasAskedToEnd = false;
  const failed = new Promise<void>(resolve => {
    child.once('exit', code => { if (code !== 0 && !wasAskedToEnd) resolve(); });
  });
  const end = (): Promise<void> => {
    wasAskedToEnd = true;
    return endProcess(child, connection);
  };
  try {
    const { product, userAgent } = await connection.send('Browser.getVersion', {}, START_TIMEOUT_MS);
    // Sites put no files on this computer; the application's own pages may, and the browser asks where.
    if (session !== '') await connection.send('Browser.setDownloadBehavior', { behavior: 'deny' });
    return {
      session,
      connection,
      version: product.split('/')[1],
      userAgent,
      placeholder,
      hasFirstWindow: firstWindow !== undefined,
      openAppWindow: createAppWindowOpener(connection, program, profileFolder, flags),
      failed,
      end,
    };
  } catch {
    await end();
    throw new Error(await findDisplayFault() ?? `The browser could not be started (${program}). ${readComplaint()}`.trim());
  }
}

export function getSystemFlags(): string[] {
  const isRoot = process.getuid?.() === 0;
  return [
    // Its sandbox refuses to run as root, as in containers.
    ...(isRoot ? ['--no-sandbox', '--test-type'] : []),
    // Wayland lets no program place its windows.
    ...(process.platform === 'linux' && process.env.DISPLAY ? ['--ozone-platform=x11'] : []),
  ];
}

function getPortFlags(session: string): string[] {
  const firstPort = Number(readDevelopmentArgument('remote-debugging-port'));
  const index = sessionsWithPorts.indexOf(session);
  return firstPort > 0 && index !== -1 ? [`--remote-debugging-port=${firstPort + index}`] : [];
}

function keepLastLine(child: ChildProcess): () => string {
  let lastLine = '';
  child.stderr!.setEncoding('utf8').on('data', (text: string) => {
    lastLine = text.trim().split('\n').at(-1) || lastLine;
  });
  child.on('error', error => { lastLine = error.message; });
  return () => lastLine;
}

/** A killed browser loses its newest cookies, so it is killed only when it doesn't answer. */
export async function endProcess(child: ChildProcess, connection: DevtoolsConnection): Promise<void> {
  const hasEnded = (): boolean => child.exitCode !== null || child.signalCode !== null || child.pid === undefined;
  const exited = new Promise<void>(resolve => {
    if (hasEnded()) resolve();
    else child.once('exit', () => resolve());
  });
  connection.send('Browser.close').catch(() => {});
  await Promise.race([exited, sleep(END_TIMEOUT_MS, undefined, { ref: false })]);
  if (!hasEnded()) child.kill('SIGKILL');
  await exited;
}
