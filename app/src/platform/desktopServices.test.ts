import assert from 'node:assert/strict';
import { spawnSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, readFileSync, readdirSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before, describe, test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { startVirtualDisplay } from '../../../scripts/system.ts';
import { removeFolder } from '../../../tests/support/removeFolder.ts';
import { findBrowser } from './browserPath.ts';
import { endAllBrowsers, withBrowser } from './browserProcess.ts';
import { findDisplayMatching, placeInCenter } from './displays.ts';
import {
  type AppWindow, application, copyText, createWindow, getPrimaryDisplay, notificationsSupported, saveFile, showNotification,
} from './index.ts';
import { waitUntil } from './patience.ts';
import { getPlaceholder } from './profiles.ts';
import { closeTarget, openTarget } from './targets.ts';
import { catchNewWindow, listWindows } from './unseenWindows.ts';
import { setUserDataFolder } from './userData.ts';
import { connectToDisplay, numbers } from './x11Connection.ts';
import { getProperty, internAtom, isMapped, readNumbers } from './x11Properties.ts';

const KEYS = { escape: 9, control: 37, s: 39, v: 55, alt: 64 };
type Chord = (keyof typeof KEYS)[];
const QUERY_EXTENSION = 98;
const FAKE_INPUT = 2;
const PRESS = 2;
const RELEASE = 3;
const SEND_EVENT = 25;
const TO_WINDOW_MANAGER = 0x180000;
const CLIENT_MESSAGE = 33 | (32 << 8);
const MINIMIZED = 3;

/** Types on the display's real keyboard, as the user does. */
async function createKeyboard(display: string): Promise<(...keys: Chord) => void> {
  const connection = (await connectToDisplay(display))!;
  const name = Buffer.from('XTEST');
  const extension = await connection.ask(QUERY_EXTENSION, 0, Buffer.concat([Buffer.from([name.length, 0, 0, 0]), name]));
  const opcode = extension[9]!;
  const send = (event: number, key: keyof typeof KEYS): void => {
    const body = Buffer.alloc(32);
    body.set([event, KEYS[key]]);
    connection.tell(opcode, FAKE_INPUT, body);
  };
  return (...keys) => {
    for (const key of keys) send(PRESS, key);
    for (const key of keys.reverse()) send(RELEASE, key);
  };
}

/** Minimises the window in front, as its button in the task bar does. */
async function putAway(display: string): Promise<void> {
  const connection = (await connectToDisplay(display))!;
  const [inFront, changeState] = await Promise.all(
    ['_NET_ACTIVE_WINDOW', 'WM_CHANGE_STATE'].map(name => internAtom(connection, name)));
  let window = 0;
  // The window manager may be late to tell it.
  await waitUntil(async () => {
    [window = 0] = readNumbers(await getProperty(connection, connection.root, inFront!));
    return window !== 0;
  }, 20_000);
  const event = numbers(CLIENT_MESSAGE, window, changeState!, MINIMIZED, 0, 0, 0, 0);
  connection.tell(SEND_EVENT, 0, Buffer.concat([numbers(connection.root, TO_WINDOW_MANAGER), event]));
}

const canShowWindows = process.platform === 'linux' && ['Xvfb', 'openbox'].every(program => {
  return spawnSync(program, ['-help']).error === undefined;
});

// A display of its own: the windows of other tests would take the keyboard away.
describe('services of the desktop', { skip: !canShowWindows && 'needs Xvfb and openbox', timeout: 120_000 }, () => {
  const home = mkdtempSync(join(tmpdir(), 'brindlemark-desktop-'));
  const pagesFolder = join(home, 'pages');
  let display: Awaited<ReturnType<typeof startVirtualDisplay>>;
  let press: Awaited<ReturnType<typeof createKeyboard>>;
  let window: AppWindow;

  before(async () => {
    display = await startVirtualDisplay();
    Object.assign(process.env, { DISPLAY: display.name, HOME: home, LC_ALL: 'C' });
    press = await createKeyboard(display.name);
    setUserDataFolder(join(home, 'data'));
    mkdirSync(pagesFolder);
    writeFileSync(join(pagesFolder, 'index.html'), '<textarea></textarea>');
    await application.start({ pagesFolder, sessions: [] });
    assert.equal(notificationsSupported(), false);
    window = createWindow({ bridge: '', show: false });
    await window.loadFile(join(pagesFolder, 'index.html'));
    await window.show();
  });

  after(async () => {
    await endAllBrowsers();
    display.stop();
    await removeFolder(home);
  });

  /** Opens a dialog and answers it as soon as it has the keyboard: keys pressed earlier would go to the window. */
  async function answerDialog<T>(open: () => Promise<T>, ...chords: Chord[]): Promise<T> {
    await waitForFocus(true);
    const dialog = open();
    await waitForFocus(false);
    for (const chord of chords) {
      await sleep(200);
      press(...chord);
    }
    return dialog;
  }

  async function waitForFocus(isWanted: boolean, of = window): Promise<void> {
    for (let tries = 0; tries < 400; tries += 1) {
      if (await of.runScript('document.hasFocus()') === isWanted) return;
      await sleep(50);
    }
    throw new Error(`The window ${isWanted ? 'does not get' : 'keeps'} the keyboard`);
  }

  /** On its way a window passes through other sizes: the right one must last. */
  async function waitForFullScreen(): Promise<void> {
    let readsAtFullSize = 0;
    for (let tries = 0; tries < 400 && readsAtFullSize < 5; tries += 1) {
      const size = await window.runScript<string>('`${innerWidth}x${innerHeight}`');
      readsAtFullSize = size === '1600x1000' && window.isFullScreen() ? readsAtFullSize + 1 : 0;
      await sleep(50);
    }
    assert.equal(readsAtFullSize, 5);
  }

  test('a file is saved where the user wants it, whole or not at all', async () => {
    const downloads = join(home, 'Downloads');
    const save = (...chords: Chord[]) => {
      // Half an emoji, as texts have it that were cut.
      const file = { name: 'Ada\'s "2026"\ud83d.csv', content: '\ufeff"ü"' };
      return answerDialog(() => saveFile(window, file, async () => assert.fail('nothing to replace')), ...chords);
    };
    assert.deepEqual(await save(['escape']), { canceled: true });
    assert.deepEqual(await save(['alt', 's']), { canceled: false });
    const [name, ...others] = readdirSync(downloads);
    assert.match(name!, /^Ada's .2026._\.csv$/);
    assert.deepEqual(others, []);
    assert.equal(readFileSync(join(downloads, name!), 'utf8'), '\ufeff"ü"');

    rmSync(downloads, { recursive: true });
    // Nobody may write there.
    symlinkSync('/proc', downloads);
    await assert.rejects(save(['alt', 's']), /could not be written/);
  });

  test('a file is replaced only after a question, and after a "no" the dialog opens again', async () => {
    const downloads = join(home, 'Downloads');
    rmSync(downloads, { recursive: true, force: true });
    mkdirSync(downloads);
    const path = join(downloads, 'goal.svg');
    // What a killed program has left of its own download.
    writeFileSync(`${path}.crdownload`, '');
    const answers = [false, true];
    // The last test's dialog may still have the keyboard.
    await waitForFocus(true);
    const saving = saveFile(window, { name: 'goal.svg', content: 'new' }, async name => {
      assert.deepEqual([name, readFileSync(path, 'utf8')], ['goal.svg', 'old']);
      rmSync(path);
      await waitForFocus(true);
      return answers.shift()!;
    });
    for (const answersLeft of [1, 0]) {
      await waitForFocus(false);
      // The old file appears only now: a dialog that had found it would have proposed another name.
      writeFileSync(path, 'old');
      await sleep(200);
      press('alt', 's');
      // Not for the keyboard: after a "no" the next dialog takes it again at once.
      await waitUntil(async () => answers.length === answersLeft, 20_000);
    }
    assert.deepEqual([await saving, answers], [{ canceled: false }, []]);
    assert.equal(readFileSync(path, 'utf8'), 'new');
  });

  test('a copied text can be pasted, whichever window has the keyboard', async () => {
    const text = 'a "quoted" ü\n</script>';
    await copyText(text);
    await window.runScript('document.querySelector("textarea").focus()');
    const readPasted = () => window.runScript<string>('document.querySelector("textarea").value');
    await waitForFocus(true);
    press('control', 'v');
    await waitUntil(async () => await readPasted() !== '', 20_000);
    assert.equal(await readPasted(), text);
  });

  test('a notification is shown, and a click on it is heard once', async () => {
    let clicks = 0;
    const show = async (click: () => unknown) => {
      const before = clicks;
      assert.equal(await showNotification({ title: 'New sales', body: '3 <files>', onClick: () => { clicks += 1; } }), true);
      const clickAndWait = async () => {
        await click();
        await sleep(200);
      };
      for (let tries = 0; tries < 50 && clicks === before; tries += 1) await clickAndWait();
      await clickAndWait();
    };
    const environment = process.env;
    process.env = { ...environment, DBUS_SESSION_BUS_ADDRESS: '', XDG_RUNTIME_DIR: '' };
    await show(() => window.runScript('notification1.dispatchEvent(new Event("click"))'));
    assert.equal(clicks, 1, 'from a page, where the desktop has no server for notifications');

    process.env = environment;
    spawnSync('dunstctl', ['close-all']);
    await show(() => spawnSync('dunstctl', ['action', '0']));
    assert.equal(clicks, 2, 'from the application itself');
  });

  test('a window is shown also after a crash of its page, and the page that it loads next is told', async () => {
    const crashed = createWindow({ session: 'persist:site', show: false });
    const gone = new Promise(resolve => crashed.on('page-gone', resolve));
    await assert.rejects(crashed.load('chrome://crash'));
    await gone;
    await crashed.show();
    await crashed.load('data:text/html,again');
    await window.focus();
    await waitForFocus(true);
    await waitForFocus(false, crashed);
    await crashed.close();
  });

  test('full screen covers the whole display and outlasts hiding', async () => {
    await window.setFullScreen(true);
    await waitForFullScreen();
    await window.hide();
    await window.show();
    await waitForFullScreen();
  });

  test('a full-screen window that was put away comes back with its page', async () => {
    const drawFrame = () => window.runScript<boolean>(
      'new Promise(end => { requestAnimationFrame(() => end(true)); setTimeout(end, 500, false); })');
    await putAway(display.name);
    await waitUntil(async () => window.isMinimized(), 20_000);
    assert.equal(window.isMinimized(), true);
    await window.restore();
    assert.equal(window.isMinimized(), false);
    let isDrawn = false;
    for (let tries = 0; tries < 10 && !isDrawn; tries += 1) isDrawn = await drawFrame();
    assert.ok(isDrawn);
    assert.equal(window.isFullScreen(), true);
  });

  test('the display is known', async () => {
    assert.deepEqual((await getPrimaryDisplay()).bounds, { x: 0, y: 0, width: 1600, height: 1000 });
  });

  test('the display can be used although the file with its secrets is damaged', async t => {
    const { XAUTHORITY } = process.env;
    t.after(() => {
      if (XAUTHORITY === undefined) delete process.env.XAUTHORITY;
      else process.env.XAUTHORITY = XAUTHORITY;
    });
    process.env.XAUTHORITY = join(home, 'authority');
    writeFileSync(process.env.XAUTHORITY, '\x01\0\0');
    assert.ok(await connectToDisplay(process.env.DISPLAY!));
  });

  test('a new window is found also when it is looked for late, and its page has gone on', async () => {
    const connection = (await connectToDisplay(display.name))!;
    const address = getPlaceholder(findBrowser(), '');
    const look = async (olderWindows: Set<number>) => {
      let looks = 0;
      return catchNewWindow(connection, { address }, olderWindows, () => looks++ > 0);
    };
    assert.equal(await look(await listWindows(connection)), null);
    assert.notEqual(await look(new Set()), null);
  });

  test('a new window has gone when it is handed over: nobody knows when it is hidden', async () => {
    const connection = (await connectToDisplay(display.name))!;
    await withBrowser('persist:site', async browser => {
      const address = `${browser.placeholder}?caught`;
      const olderWindows = await listWindows(connection);
      const end = performance.now() + 30_000;
      const catching = catchNewWindow(connection, { address }, olderWindows, () => performance.now() > end);
      const { id } = await openTarget(browser, address, () => browser.openAppWindow(address));
      const caught = await catching;
      assert.equal(await isMapped(connection, caught!), false);
      closeTarget(browser, id);
    });
  });

  test("an agency's hidden window stays unseen although this process is busy when it opens", async () => {
    const connection = (await connectToDisplay(display.name))!;
    const managed = await internAtom(connection, '_NET_CLIENT_LIST');
    const listShown = async () => readNumbers(await getProperty(connection, connection.root, managed));
    const before = await listShown();
    let meanwhile: Promise<number[]> | undefined;
    await withBrowser('persist:site', async browser => {
      const { openAppWindow } = browser;
      const openAndBeBusy = async (url: string) => {
        const opening = openAppWindow(url);
        // The browser has to hear of it.
        await sleep(5);
        for (const end = performance.now() + 1000; performance.now() < end;);
        meanwhile = listShown();
        await opening;
      };
      Object.assign(browser, { openAppWindow: openAndBeBusy });
      const hidden = createWindow({ session: 'persist:site', background: true });
      await hidden.runScript('1');
      await hidden.close();
    });
    // Another window can just be going.
    assert.deepEqual((await meanwhile)?.filter(each => !before.includes(each)), []);
  });
});

test('bounds belong to the display that shows most of them, or else to the nearest', () => {
  const [left, right] = [0, 1000].map(x => {
    const bounds = { x, y: 0, width: 1000, height: 800 };
    return { bounds, workArea: bounds, isPrimary: x === 0 };
  });
  const find = (x: number, y: number) => findDisplayMatching([left!, right!], { x, y, width: 300, height: 200 });
  assert.deepEqual([find(800, 0), find(900, 0), find(2500, 900), find(-900, -900)], [left, right, right, left]);
});

test('a window without a place opens in the middle, and no larger than there is room for', () => {
  const size = { width: 440, height: 250 };
  assert.deepEqual(placeInCenter({ x: 0, y: 0, width: 1920, height: 1040 }, size), { x: 740, y: 395, ...size });
  assert.deepEqual(placeInCenter({ x: 9, y: 0, width: 400, height: 260 }, size), { x: 25, y: 16, width: 368, height: 228 });
});
