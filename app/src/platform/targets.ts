import { randomUUID } from 'node:crypto';
import { setTimeout as sleep } from 'node:timers/promises';
import type { BrowserProcess } from './browserProcess.ts';
import type { DevtoolsSession } from './devtools.ts';

const OPEN_TIMEOUT_MS = 30_000;
const STARTING_MS = 10_000;
const ANY_URL = '';

/**
 * A page of the browser. It is halted before its first script until `start` lets it go on; only that of the window which the
 * browser has opened while it started runs already.
 */
export interface Target {
  id: string;
  /** The address that its window was opened with. */
  url: string;
  page: DevtoolsSession;
  start(): Promise<void>;
}

interface AttachedTarget {
  sessionId: string;
  targetInfo: { targetId: string; url: string; openerId?: string };
}

interface BrowserTargets {
  expected: Map<string, (target: Target) => void>;
  first: Promise<Target> | null;
  /** Pages whose own new windows may stay. */
  popups: Map<string, Popups>;
}

interface Popups {
  opened: Set<string>;
  prepare(page: DevtoolsSession): Promise<unknown>;
}

const targetsOfBrowsers = new WeakMap<BrowserProcess, Promise<BrowserTargets>>();

/** Runs `open`, which must make the browser open a page with this address, and resolves with that page. */
export async function openTarget(browser: BrowserProcess, url: string, open: () => Promise<unknown>): Promise<Target> {
  const { expected } = await followTargets(browser);
  return expectTarget(browser, expected, url, open);
}

/** The page of the window that the browser has opened while it started, for the first who asks. */
export async function takeFirstTarget(browser: BrowserProcess): Promise<Target | null> {
  const targets = await followTargets(browser);
  const { first } = targets;
  targets.first = null;
  return first;
}

/** Lends an empty page without a window for one piece of work. */
export async function withHiddenPage<Result>(
  browser: BrowserProcess, work: (target: Target) => Promise<Result>,
): Promise<Result> {
  const url = `data:text/html,${randomUUID()}`;
  const target = await openTarget(browser, url, async () => {
    const targetId = await createHiddenTarget(browser, url);
    // The browser attaches it only when asked to.
    await browser.connection.send('Target.attachToTarget', { targetId, flatten: true });
  });
  try {
    return await work(target);
  } finally {
    closeTarget(browser, target.id);
  }
}

/** A browser that has just started refuses hidden pages for a moment. */
async function createHiddenTarget(browser: BrowserProcess, url: string): Promise<string> {
  for (const end = performance.now() + STARTING_MS; ; await sleep(50, undefined, { ref: false })) {
    try {
      return (await browser.connection.send('Target.createTarget', { url, hidden: true })).targetId;
    } catch (error) {
      if (performance.now() > end) throw error;
    }
  }
}

/** Lets the page open windows of its own, each prepared before its first script. They close with it. */
export async function allowPopups(browser: BrowserProcess, target: Target, prepare: Popups['prepare']): Promise<void> {
  const { popups } = await followTargets(browser);
  const opened = new Set<string>();
  popups.set(target.id, { opened, prepare });
  void target.page.closed.then(() => {
    popups.delete(target.id);
    for (const targetId of opened) closeTarget(browser, targetId);
  });
}

/** Only asks the browser to close the page, whose `closed` tells when it has gone. */
export function closeTarget(browser: BrowserProcess, targetId: string): void {
  browser.connection.send('Target.closeTarget', { targetId }).catch(() => {});
}

/** The browser tells only of pages that open after this has begun. */
export function followTargets(browser: BrowserProcess): Promise<BrowserTargets> {
  let following = targetsOfBrowsers.get(browser);
  if (!following) targetsOfBrowsers.set(browser, following = startFollowing(browser));
  return following;
}

async function startFollowing(browser: BrowserProcess): Promise<BrowserTargets> {
  const targets: BrowserTargets = { expected: new Map(), first: null, popups: new Map() };
  if (browser.hasFirstWindow) {
    targets.first = expectTarget(browser, targets.expected, ANY_URL, async () => {});
    // Whoever takes the first page gets the failure; until then it must not count as unhandled.
    targets.first.catch(() => {});
  }
  browser.connection.on('Target.attachedToTarget', (attached: AttachedTarget) => meetTarget(browser, targets, attached));
  await browser.connection.send('Target.setAutoAttach', {
    autoAttach: true, waitForDebuggerOnStart: true, flatten: true, filter: [{ type: 'page' }],
  });
  return targets;
}

async function expectTarget(
  browser: BrowserProcess, expected: BrowserTargets['expected'], url: string, open: () => Promise<unknown>,
): Promise<Target> {
  let timer: NodeJS.Timeout | undefined;
  try {
    return await new Promise<Target>((resolve, reject) => {
      expected.set(url, resolve);
      timer = setTimeout(() => reject(new Error('The browser opened no window in time')), OPEN_TIMEOUT_MS);
      void browser.connection.closed.then(() => reject(new Error('The browser closed before it opened the window')));
      open().catch(reject);
    });
  } finally {
    clearTimeout(timer);
    expected.delete(url);
  }
}

function meetTarget(browser: BrowserProcess, { expected, popups }: BrowserTargets, attached: AttachedTarget): void {
  const { targetId, url, openerId } = attached.targetInfo;
  const page = browser.connection.getSession(attached.sessionId);
  const start = (): Promise<void> => page.send('Runtime.runIfWaitingForDebugger');
  const takeTarget = expected.get(url) ?? expected.get(ANY_URL);
  if (takeTarget) return takeTarget({ id: targetId, url, page, start });

  const siblings = popups.get(openerId ?? '');
  if (siblings) {
    siblings.opened.add(targetId);
    popups.set(targetId, siblings);
    siblings.prepare(page).catch(() => {});
  } else if (!url.startsWith('devtools:')) {
    // Opened by a page that may not, or by one of the browser's own keys and menus.
    closeTarget(browser, targetId);
  }
  // The page may have gone again meanwhile.
  start().catch(() => {});
}

