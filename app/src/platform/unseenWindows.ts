import { setTimeout as sleep } from 'node:timers/promises';
import { waitUntil } from './patience.ts';
import { type X11Connection, numbers } from './x11Connection.ts';
import { getProperty, internAtom, isMapped, readNumbers } from './x11Properties.ts';

const OPCODES = { changeAttributes: 2, unmap: 10, configure: 12, queryTree: 15 };
const WINDOW_NAME = 39;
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
const LONGEST_REQUEST_MS = 2000;

/** By one of its titles, or as the only window without tabs of a process that has just been started. */
type WantedWindow = { titles: string[] } | { pid: number };

/**
 * Takes a window that the browser is about to open out of sight before it appears, so that it neither flashes up nor
 * takes the keyboard: it appears beside the screen and unknown to the window manager. Resolves when it has appeared,
 * with null when it isn't found in time. Hide it then, and make it an ordinary window again with `introduceWindow`.
 */
export async function catchNewWindow(
  display: X11Connection, wanted: WantedWindow, knownWindows: Set<number>, isTooLate: () => boolean,
): Promise<number | null> {
  const isWanted = await createMatcher(display, wanted);
  // There can be hundreds of other windows. To ask about each of them again and again would take time from the browser.
  let olderWindows: Set<number> | null = null;
  const find = async (windows: number[]): Promise<number | null> => {
    const newWindows = windows.filter(window => !knownWindows.has(window) && !olderWindows?.has(window));
    const matches = await Promise.all(newWindows.map(isWanted));
    return newWindows[matches.indexOf(true)] ?? null;
  };
  while (!isTooLate()) {
    const unmanagedWindows = await listUnmanagedWindows(display);
    const window = await find(unmanagedWindows);
    if (window !== null) {
      setOverrideRedirect(display, window, true);
      display.tell(OPCODES.configure, 0, numbers(window, X_POSITION, OUT_OF_SIGHT));
      await waitUntilMapped(display, window);
      return window;
    }
    // This process was busy for too long, and the window has appeared: it goes before anything else is asked about it.
    const managedWindows = await listManagedWindows(display);
    const managedWindow = await find(managedWindows);
    if (managedWindow !== null) {
      display.tell(OPCODES.unmap, 0, numbers(managedWindow));
      return managedWindow;
    }
    // Without those that have gone since the first look: a new window can get the number of one of them.
    const present = [...unmanagedWindows, ...managedWindows];
    olderWindows = new Set(olderWindows ? present.filter(other => olderWindows!.has(other)) : present);
    await sleep(SEARCH_PAUSE_MS);
  }
  return null;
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
  if ('titles' in wanted) return async window => wanted.titles.includes(await readText(window, WINDOW_NAME));
  const [process, role] = await Promise.all([internAtom(display, PROCESS), internAtom(display, ROLE)]);
  return async window => {
    const [pid] = readNumbers(await getProperty(display, window, process));
    return pid === wanted.pid && await readText(window, role) === APP_WINDOW;
  };
}

function setOverrideRedirect(display: X11Connection, window: number, isOn: boolean): void {
  display.tell(OPCODES.changeAttributes, 0, numbers(window, OVERRIDE_REDIRECT, isOn ? 1 : 0));
}
