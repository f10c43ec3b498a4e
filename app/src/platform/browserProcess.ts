import { findBrowser } from './browserPath.ts';
import { type BrowserProcess, type StartedBrowser, startBrowser } from './browserStart.ts';
import { getProfileFolder } from './profiles.ts';

export type { BrowserProcess } from './browserStart.ts';

// A session's check, sign-in and reading follow each other within this time, and so share one browser.
const IDLE_END_MS = 5000;

interface SessionUse {
  browser: Promise<BrowserProcess> | null;
  users: number;
  idleTimer: NodeJS.Timeout | undefined;
  /** Resolves when the last browser has ended. The next start waits for it: two can't have one profile folder. */
  ended: Promise<void>;
}

const uses = new Map<string, SessionUse>();
let sessionsWithPorts: string[] = [];

/** For `--remote-debugging-port`: the browser of our own pages listens on this port, these sessions' on the next ones. */
export function setDebuggingOrder(sessions: string[]): void {
  sessionsWithPorts = ['', ...sessions];
}

/** The session's browser, started when needed, if it hasn't been already. Every use ends with `releaseBrowser`: see `withBrowser`. */
export async function acquireBrowser(session: string, started?: Promise<StartedBrowser>): Promise<BrowserProcess> {
  const use = getUse(session);
  use.users += 1;
  clearTimeout(use.idleTimer);
  try {
    return await (use.browser ??= start(session, use, started));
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

/** Lends the session's browser for one piece of work. */
export async function withBrowser<Result>(session: string, work: (browser: BrowserProcess) => Promise<Result>): Promise<Result> {
  const browser = await acquireBrowser(session);
  try {
    return await work(browser);
  } finally {
    releaseBrowser(session);
  }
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

function start(session: string, use: SessionUse, started?: Promise<StartedBrowser>): Promise<BrowserProcess> {
  const forget = (): void => {
    if (use.browser === starting) use.browser = null;
  };
  const starting = use.ended
    .then(() => started ?? startBrowser(session, { portIndex: sessionsWithPorts.indexOf(session) }))
    .then(({ ready }) => ready);
  starting.then(browser => browser.connection.closed.then(forget), forget);
  return starting;
}
