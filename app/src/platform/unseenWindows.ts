import { setTimeout as sleep } from 'node:timers/promises';
import { waitUntil } from './patience.ts';
import { type X11Connection, numbers } from './x11Connection.ts';
import { getProperty, internAtom, isMapped, readNumbers } from './x11Properties.ts';

const OPCODES = { changeAttributes: 2, unmap: 10, configure: 12, queryTree: 15 };
const WINDOW_CLASS = 67;
const PROCESS = '_NET_WM_PID';
const ROLE = 'WM_WINDOW_ROLE';
/** What the browser calls its windows without tabs. */
const APP_WINDOW = 'pop-up';
const MANAGED_WINDOWS = '_NET_CLIENT_LIST';
const X_POSITION = 1;
const BACKGROUND = 1;
const NO_BACKGROUND = 0;
const OVERRIDE_REDIRECT = 0x200;
const OUT_OF_SIGHT = -20_000;
const SEARCH_PAUSE_MS = 4;
const LOOKS_PER_WHOLE_LOOK = 25;
const LONGEST_REQUEST_MS = 2000;
/** How long a window is looked for when its page is there. The window exists by then: more time would not help to find it. */
export const CATCH_TIMEOUT_MS = 3000;

/** By the address that it opens with, or as the only window without tabs of a process that has just been started. */
type WantedWindow = { address: string } | { pid: number };

export interface CatchOrder {
  address: string;
  olderWindows: Set<number>;
}

/**
 * Takes a window that the browser is about to open out of sight before it appears, so that it neither flashes up nor
 * takes the keyboard: it appears beside the screen and unknown to the window manager. Resolves when it has appeared and gone
 * again, with null when it isn't found in time. Hide it then, and make it an ordinary window again with `introduceWindow`.
 * Older windows are those that were there before the browser was told to open it.
 */
export async function catchNewWindow(
  display: X11Connection, wanted: WantedWindow, olderWindows: Set<number>, isTooLate: () => boolean,
): Promise<number | null> {
  const isWanted = await createMatcher(display, wanted);
  const find = async (windows: number[], skipped: Set<number>): Promise<number | null> => {
    const newWindows = windows.filter(window => !skipped.has(window));
    const matches = await Promise.all(newWindows.map(isWanted));
    return newWindows[matches.indexOf(true)] ?? null;
  };
  let seenWindows = olderWindows;
  for (let look = 0; !isTooLate(); look += 1) {
    // There can be hundreds of other windows. To ask about each of them every time would take time from the browser, but now
    // and then it has to be: the wanted one may have been seen before it said what it is.
    const skipped = look % LOOKS_PER_WHOLE_LOOK === 0 ? olderWindows : seenWindows;
    const unmanagedWindows = await listUnmanagedWindows(display);
    const window = await find(unmanagedWindows, skipped);
    if (window !== null) {
      setOverrideRedirect(display, window, true);
      display.tell(OPCODES.configure, 0, numbers(window, X_POSITION, OUT_OF_SIGHT));
      await waitUntilMapped(display, window);
      // The window manager shows it all the same if it has met the window before: whoever hides it may be busy for long.
      display.tell(OPCODES.unmap, 0, numbers(window));
      return window;
    }
    // This process was busy for too long, and the window has appeared: it goes before anything else is asked about it.
    const managedWindows = await listManagedWindows(display);
    const managedWindow = await find(managedWindows, skipped);
    if (managedWindow !== null) {
      display.tell(OPCODES.unmap, 0, numbers(managedWindow));
      return managedWindow;
    }
    if (look === 0) seenWindows = new Set([...olderWindows, ...unmanagedWindows, ...managedWindows]);
    await sleep(SEARCH_PAUSE_MS);
  }
  return null;
}

/** Looks for the window of a page until `opening`, which resolves with that page, is some time ago. */
export function catchOpeningWindow(
  display: X11Connection, { address, olderWindows }: CatchOrder, opening: Promise<unknown>,
): Promise<number | null> {
  let end = Infinity;
  const setEnd = (): void => { end = performance.now() + CATCH_TIMEOUT_MS; };
  opening.then(setEnd, setEnd);
  return catchNewWindow(display, { address }, olderWindows, () => performance.now() > end).catch(() => null);
}

/** Not for long: a window manager that is just meeting the window may leave its request to appear unanswered. */
function waitUntilMapped(display: X11Connection, window: number): Promise<void> {
  return waitUntil(async () => await isMapped(display, window) !== false, LONGEST_REQUEST_MS, SEARCH_PAUSE_MS);
}

/** Also takes the light background away that would flash up, in a dark theme too, until the browser has drawn the page again. */
export function introduceWindow(display: X11Connection, window: number): void {
  display.tell(OPCODES.changeAttributes, 0, numbers(window, BACKGROUND, NO_BACKGROUND));
  setOverrideRedirect(display, window, false);
}

export async function listWindows(display: X11Connection): Promise<Set<number>> {
  return new Set((await Promise.all([listUnmanagedWindows(display), listManagedWindows(display)])).flat());
}

/** Before it appears, a window is a child of the root window; afterwards most window managers wrap it in a frame. */
async function listUnmanagedWindows(display: X11Connection): Promise<number[]> {
  const tree = await display.ask(OPCODES.queryTree, 0, numbers(display.root));
  return readNumbers(tree.subarray(32, 32 + tree.readUInt16LE(16) * 4));
}

async function listManagedWindows(display: X11Connection): Promise<number[]> {
  return readNumbers(await getProperty(display, display.root, await internAtom(display, MANAGED_WINDOWS)));
}

async function createMatcher(display: X11Connection, wanted: WantedWindow): Promise<(window: number) => Promise<boolean>> {
  const readText = async (window: number, property: number): Promise<string> => {
    return (await getProperty(display, window, property)).toString('latin1');
  };
  if ('address' in wanted) {
    const name = simplify(new URL(wanted.address).pathname);
    return async window => simplify((await readText(window, WINDOW_CLASS)).split('\0')[0]!) === name;
  }
  const [process, role] = await Promise.all([internAtom(display, PROCESS), internAtom(display, ROLE)]);
  return async window => {
    const [pid] = readNumbers(await getProperty(display, window, process));
    return pid === wanted.pid && await readText(window, role) === APP_WINDOW;
  };
}

function setOverrideRedirect(display: X11Connection, window: number, isOn: boolean): void {
  display.tell(OPCODES.changeAttributes, 0, numbers(window, OVERRIDE_REDIRECT, isOn ? 1 : 0));
}

/** The browser names a window after its address, in which it replaces the signs that may not stand in a file's name. */
function simplify(name: string): string {
  return name.replace(/[^a-z0-9]+/gi, ' ').trim();
}
