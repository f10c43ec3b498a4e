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
  /** The address in the window that the browser has opened while it started. */
  readonly firstWindow: string | null;
  /** Opens a window without tabs and address bar. */
  openAppWindow(url: string): Promise<void>;
  /** False for one that ended by itself: it crashed, or something killed it. */
  wasAskedToEnd(): boolean;
  end(): Promise<void>;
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
 * The session's browser, started when needed, with `withWindow` together with its first window, which saves time.
 * Every use ends with `releaseBrowser`.
 */
export async function acquireBrowser(session: string, withWindow?: Promise<boolean>): Promise<BrowserProcess> {
  const use = getUse(session);
  use.users += 1;
  clearTimeout(use.idleTimer);
  try {
    return await (use.browser ??= start(session, use, withWindow));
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

function start(session: string, use: SessionUse, withWindow?: Promise<boolean>): Promise<BrowserProcess> {
  const forget = (): void => {
    if (use.browser === starting) use.browser = null;
  };
  const starting = use.ended.then(() => startBrowser(session, withWindow));
  starting.then(browser => browser.connection.closed.then(forget), forget);
  return starting;
}

async function startBrowser(session: string, withWindow?: Promise<boolean>): Promise<BrowserProcess> {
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
    // Started with a window, the browser would put an icon of its own into the system tray to outlast that window.
    [...flags, ...FULL_SPEED_WHILE_HIDDEN_FLAGS, ...getPortFlags(session), '--no-startup-window', '--remote-debugging-pipe'],
    { stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'] },
  );
  const readComplaint = keepLastLine(child);
  const connection = connectToBrowser(child);
  const appWindows = createAppWindowOpener(connection, program, profileFolder, flags);
  let wasAskedToEnd = false;
  const end = (): Promise<void> => {
    wasAskedToEnd = true;
    return endProcess(child, connection);
  };
  try {
    const firstWindow = await withWindow ? `${placeholder}?first` : null;
    const starting = connection.send('Browser.getVersion', {}, START_TIMEOUT_MS);
    if (firstWindow !== null) await appWindows.openWhileStarting(firstWindow, starting);
    const { product, userAgent } = await starting;
    // Sites put no files on this computer; the application's own pages may, and the browser asks where.
    if (session !== '') await connection.send('Browser.setDownloadBehavior', { behavior: 'deny' });
    return {
      session,
      connection,
      version: product.split('/')[1],
      userAgent,
      placeholder,
      firstWindow,
      openAppWindow: appWindows.open,
      wasAskedToEnd: () => wasAskedToEnd,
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
