import { waitUntil } from './patience.ts';
import type { Size } from './types.ts';
import { type X11Connection, numbers } from './x11Connection.ts';
import { getProperty, internAtom, readNumbers } from './x11Properties.ts';

const OPCODES = {
  mapWindow: 8,
  unmapWindow: 10,
  changeProperty: 18,
  sendEvent: 25,
  getInputFocus: 43,
};
// With this event mask a message reaches the window manager, as programs' requests do.
const SUBSTRUCTURE_EVENTS = 0x180000;
const CLIENT_MESSAGE = 33;
const UNMAP_NOTIFY = 18;
const HAS_MINIMUM_SIZE = 16;
const HAS_MAXIMUM_SIZE = 32;
const SIZE_HINTS_LENGTH = 18;

const FRAME = '_NET_FRAME_EXTENTS';
// Some window managers don't answer.
const FRAME_ANSWER_MS = 100;

// In the hints for decorations: "this field counts", and none of them.
const NO_DECORATIONS = [2, 0, 0, 0, 0];
// In the same hints: "the functions count", and resizing, moving, minimising and closing.
const HAS_FUNCTIONS = 1;
const ALL_BUT_MAXIMIZING = 2 | 4 | 8 | 32;
const SET_STATE = { off: 0, on: 1 };

const STATES = {
  fullScreen: '_NET_WM_STATE_FULLSCREEN',
  alwaysOnTop: '_NET_WM_STATE_ABOVE',
  skipTaskbar: '_NET_WM_STATE_SKIP_TASKBAR',
} as const;

/**
 * What the browser's own protocol cannot do with native windows on Linux. Sizes are in device pixels.
 * A command resolves when the display has taken it; for a window that has gone it does nothing.
 */
export interface X11 {
  setState(window: number, state: keyof typeof STATES, isOn: boolean): Promise<void>;
  hasState(window: number, state: keyof typeof STATES): Promise<boolean>;
  /** Whether the user has put the window away. */
  isMinimized(window: number): Promise<boolean>;
  /** Has the window manager tell how wide its frame will be, before the window is shown for the first time. */
  askForFrame(window: number): Promise<void>;
  /** The width of the frame on the left, on the right, at the top and at the bottom; empty when it is unknown. */
  readFrame(window: number): Promise<number[]>;
  /** Takes the title bar and the border away. */
  removeFrame(window: number): Promise<void>;
  /** Not every window manager follows. */
  forbidMaximizing(window: number): Promise<void>;
  /** The same size as minimum and maximum makes a window that the user cannot resize. */
  setSizeLimits(window: number, limits: { minimum?: Size; maximum?: Size }): Promise<void>;
  /** Shows a hidden window, with `activate` false without taking the keyboard from another one. */
  show(window: number, activate?: boolean): Promise<void>;
  /** Hides the window and its task bar entry. Its page goes on as if it were visible, display frames included. */
  hide(window: number, isNew?: boolean): Promise<void>;
  /** Brings the window to the front and gives it the keyboard. */
  activate(window: number): Promise<void>;
}

export function controlWindows(connection: X11Connection): X11 {
  const { root } = connection;
  const atoms = new Map<string, Promise<number>>();
  // Window managers forget the states of a window that is hidden.
  const statesOfHidden = new Map<number, Set<number>>();

  return {
    async setState(window, state, isOn) {
      const atom = await getAtom(STATES[state]);
      const remembered = statesOfHidden.get(window);
      if (remembered) {
        if (isOn) remembered.add(atom);
        else remembered.delete(atom);
        return;
      }
      await changeState(window, atom, isOn);
      await finish();
    },

    async hasState(window, state) {
      const states = statesOfHidden.get(window) ?? new Set(await getNumbers(window, '_NET_WM_STATE'));
      return states.has(await getAtom(STATES[state]));
    },

    async isMinimized(window) {
      return (await getNumbers(window, '_NET_WM_STATE')).includes(await getAtom('_NET_WM_STATE_HIDDEN'));
    },

    async askForFrame(window) {
      await sendMessage(window, '_NET_REQUEST_FRAME_EXTENTS', []);
      await waitUntil(async () => (await getNumbers(window, FRAME)).length > 0, FRAME_ANSWER_MS, 5);
    },

    readFrame: window => getNumbers(window, FRAME),

    async removeFrame(window) {
      await setNumbers(window, '_MOTIF_WM_HINTS', '_MOTIF_WM_HINTS', NO_DECORATIONS);
      await finish();
    },

    async forbidMaximizing(window) {
      const [fields = 0, , decorations = 0] = await getNumbers(window, '_MOTIF_WM_HINTS');
      const hints = [fields | HAS_FUNCTIONS, ALL_BUT_MAXIMIZING, decorations, 0, 0];
      await setNumbers(window, '_MOTIF_WM_HINTS', '_MOTIF_WM_HINTS', hints);
      await finish();
    },

    async setSizeLimits(window, { minimum, maximum }) {
      const hints = await getNumbers(window, 'WM_NORMAL_HINTS');
      while (hints.length < SIZE_HINTS_LENGTH) hints.push(0);
      hints[0]! &= ~(HAS_MINIMUM_SIZE | HAS_MAXIMUM_SIZE);
      if (minimum) {
        hints[0]! |= HAS_MINIMUM_SIZE;
        hints.splice(5, 2, minimum.width, minimum.height);
      }
      if (maximum) {
        hints[0]! |= HAS_MAXIMUM_SIZE;
        hints.splice(7, 2, maximum.width, maximum.height);
      }
      await setNumbers(window, 'WM_NORMAL_HINTS', 'WM_SIZE_HINTS', hints);
      await finish();
    },

    async show(window, activate = true) {
      const states = [...statesOfHidden.get(window) ?? []];
      statesOfHidden.delete(window);
      if (states.length > 0) await setNumbers(window, '_NET_WM_STATE', 'ATOM', states);
      // 0 is the agreed sign for a window that must not take the keyboard when it appears.
      if (!activate) await setNumbers(window, '_NET_WM_USER_TIME', 'CARDINAL', [0]);
      connection.tell(OPCODES.mapWindow, 0, numbers(window));
      // Once more for a window manager that was still busy hiding it, and cleared the property after us.
      for (const state of states) await changeState(window, state, true);
      if (activate) await sendMessage(window, '_NET_ACTIVE_WINDOW', [2]);
      await finish();
    },

    async hide(window, isNew = false) {
      // A new window can have the number of one that was closed while hidden.
      if (statesOfHidden.has(window) && !isNew) return;
      const known = await Promise.all(Object.values(STATES).map(getAtom));
      const states = await getNumbers(window, '_NET_WM_STATE');
      statesOfHidden.set(window, new Set(states.filter(state => known.includes(state))));
      connection.tell(OPCODES.unmapWindow, 0, numbers(window));
      // Of a minimised window, which is not mapped, the window manager hears only through this.
      sendEvent([UNMAP_NOTIFY, root, window]);
      await finish();
    },

    async activate(window) {
      // 2 speaks for the user: window managers may ignore a program that wants the keyboard for itself.
      await sendMessage(window, '_NET_ACTIVE_WINDOW', [2]);
      await finish();
    },
  };

  async function changeState(window: number, state: number, isOn: boolean): Promise<void> {
    await sendMessage(window, '_NET_WM_STATE', [isOn ? SET_STATE.on : SET_STATE.off, state, 0, 1]);
  }

  async function sendMessage(window: number, type: string, data: number[]): Promise<void> {
    sendEvent([CLIENT_MESSAGE | (32 << 8), window, await getAtom(type), ...data]);
  }

  function sendEvent(event: number[]): void {
    const bytes = Buffer.alloc(32);
    numbers(...event).copy(bytes);
    connection.tell(OPCODES.sendEvent, 0, Buffer.concat([numbers(root, SUBSTRUCTURE_EVENTS), bytes]));
  }

  function getAtom(name: string): Promise<number> {
    let atom = atoms.get(name);
    if (!atom) {
      atom = internAtom(connection, name);
      atoms.set(name, atom);
    }
    return atom;
  }

  async function getNumbers(window: number, name: string): Promise<number[]> {
    return readNumbers(await getProperty(connection, window, await getAtom(name)));
  }

  async function setNumbers(window: number, name: string, type: string, values: number[]): Promise<void> {
    const [property, propertyType] = await Promise.all([getAtom(name), getAtom(type)]);
    const body = numbers(window, property, propertyType, 32, values.length, ...values);
    connection.tell(OPCODES.changeProperty, 0, body);
  }

  /** The server works in order: when it answers this question, it has carried out all that came before. */
  async function finish(): Promise<void> {
    await connection.ask(OPCODES.getInputFocus, 0, Buffer.alloc(0));
  }
}
