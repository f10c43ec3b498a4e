import { type ChildProcess, spawn } from 'node:child_process';
import { setTimeout as sleep } from 'node:timers/promises';
import { pathToFileURL } from 'node:url';
import { createAppWindowOpener } from './appWindows.ts';
import { findBrowser } from './browserPath.ts';
import { readDevelopmentArgument } from './commandLine.ts';
import { type DevtoolsConnection, connectToBrowser } from './devtools.ts';
import { getPlaceholder, getProfileFolder, prepareProfile } from './profiles.ts';
import type { Size } from './types.ts';
import { connectToDisplay } from './x11Connection.ts';

const START_TIMEOUT_MS = 30_000;
const END_TIMEOUT_MS = 5000;

export const QUIET_FLAGS = [
  '--no-first-run', '--no-default-browser-check', '--disable-background-networking', '--disable-component-update',
  '--disable-sync', '--hide-crash-restore-bubble',
];
export const FULL_SPEED_WHILE_HIDDEN_FLAGS = [
  '--disable-backgrounding-occluded-windows', '--disable-renderer-backgrounding',
  '--disable-background-timer-throttling',
  // The pages that a window has left would keep their connections for a minute, and a site gets only six.
  '--disable-back-forward-cache',
];

export const OWN_PAGES_FLAGS = [
  // The application's own pages have no cookies to encrypt. Where there is no key ring yet, asking it would hold the first
  // start back until the user has chosen a password for a new one.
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
  /** Whether this browser opens a window while it starts. If so, it ends with its last window. */
  readonly hasFirstWindow: boolean;
  /** Opens a window without tabs and address bar. */
  openAppWindow(url: string): Promise<void>;
  /** Resolves when it has ended: with true when it has crashed, or was killed by somebody else. */
  readonly ended: Promise<boolean>;
  end(): Promise<void>;
}

/** Opened by the browser while it starts, which saves time. */
export interface FirstWindow {
  page: string;
  /** The browser's other windows begin with it, too: to change it later would take time from the page that is loading. */
  size: Size;
}

export interface StartedBrowser {
  /** Of the process that is about to open the first window; null when it opens none. */
  firstWindowPid: number | null;
  /** Resolves when the browser answers. */
  ready: Promise<BrowserProcess>;
}

interface StartOptions {
  firstWindow?: FirstWindow;
  /** For `--remote-debugging-port`: 0 for this port, 1 for the next one. Default: the browser listens on none. */
  portIndex?: number;
  isRepeated?: boolean;
}

/** Resolves as soon as the process runs. This module must keep nothing: the program has it twice, see `beginLaunch`. */
export async function startBrowser(
  session: string, { firstWindow, portIndex = -1, isRepeated = false }: StartOptions,
): Promise<StartedBrowser> {
  const program = findBrowser();
  const profileFolder = getProfileFolder(program, session);
  await prepareProfile(profileFolder, session);
  const flags = [`--user-data-dir=${profileFolder}`, ...getSessionFlags(session)];
  const hasFirstWindow = firstWindow !== undefined && canCatchFirstWindow();
  const child = spawn(
    program,
    [
      ...flags, ...FULL_SPEED_WHILE_HIDDEN_FLAGS, ...getPortFlags(portIndex), '--remote-debugging-pipe',
      ...(hasFirstWindow ? getWindowFlags(firstWindow) : ['--no-startup-window']),
    ],
    { stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'] },
  );
  const readComplaint = keepLastLine(child);
  const connection = connectToBrowser(child);
  const ready = waitUntilReady();
  // Whoever waits for it gets the failure; until then it must not count as unhandled.
  ready.catch(() => {});
  return { firstWindowPid: hasFirstWindow ? child.pid ?? null : null, ready };

  async function waitUntilReady(): Promise<BrowserProcess> {
    let wasAskedToEnd = false;
    const ended = new Promise<boolean>(resolve => {
      child.once('exit', code => resolve(code !== 0 && !wasAskedToEnd));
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
        placeholder: getPlaceholder(program, session),
        hasFirstWindow,
        openAppWindow: createAppWindowOpener(connection, program, profileFolder, flags),
        ended,
        end,
      };
    } catch {
      await end();
      // The new process has handed its command line to the browser of a killed application, which was still starting.
      if (child.exitCode === 0 && !isRepeated) return (await startBrowser(session, { portIndex, isRepeated: true })).ready;
      throw new Error(await findDisplayFault() ?? `The browser could not be started (${program}). ${readComplaint()}`.trim());
    }
  }
}

export function getSessionFlags(session: string): string[] {
  return ['--class=Brindlemark', ...QUIET_FLAGS, ...getSystemFlags(), ...(session === '' ? OWN_PAGES_FLAGS : [])];
}

export function getSystemFlags(): string[] {
  const isRoot = process.getuid?.() === 0;
  return [
    // The browser's sandbox refuses to run as root, as in containers.
    ...(isRoot ? ['--no-sandbox', '--test-type'] : []),
    // Wayland lets no program place its windows.
    ...(process.platform === 'linux' && process.env.DISPLAY ? ['--ozone-platform=x11'] : []),
  ];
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

/** Only an X server lets us keep a window out of sight, until it is used, that opens while the browser starts. */
function canCatchFirstWindow(): boolean {
  return process.platform === 'linux' && Boolean(process.env.DISPLAY);
}

function getWindowFlags({ page, size }: FirstWindow): string[] {
  return [`--window-size=${size.width},${size.height}`, `--app=${pathToFileURL(page)}`];
}

function getPortFlags(index: number): string[] {
  const firstPort = Number(readDevelopmentArgument('remote-debugging-port'));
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

/** Why no window can be shown on this computer; null when there is a display. */
async function findDisplayFault(): Promise<string | null> {
  const { DISPLAY, WAYLAND_DISPLAY } = process.env;
  if (process.platform !== 'linux' || WAYLAND_DISPLAY) return null;
  if (!DISPLAY) return 'There is no graphical display: neither DISPLAY nor WAYLAND_DISPLAY is set.';
  return await connectToDisplay(DISPLAY) ? null : `The graphical display ${DISPLAY} cannot be reached.`;
}
