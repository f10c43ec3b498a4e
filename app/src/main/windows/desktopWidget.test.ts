/*
 * Tests the desktop widget with windows that only note what is done to them. `createWidget` stores
 * a preference if one is given, supplies the services the widget asks for, and returns the windows
 * made and the notices told. The tests then compare these notes, often as exact sequences, so the
 * order of steps counts. The preference is a file, so each test gets a user data folder of its
 * own. Awaiting `turn` lets the pending promises settle before the notes are read.
 */
import assert from 'node:assert/strict';
import { EventEmitter } from 'node:events';
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, test } from 'node:test';
import { setImmediate as turn } from 'node:timers/promises';

import type { AppWindow, Bounds, MessageSender } from '../../platform/types.ts';
import { setUserDataFolder } from '../../platform/userData.ts';
import { createDesktopWidget, placeInCorner } from './desktopWidget.ts';

let folder: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'widget-'));
  setUserDataFolder(folder);
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

/** A window that notes what is done to it. */
class StandInWindow extends EventEmitter {
  readonly steps: string[] = [];
  isOpen = true;
  /**
   * A test can put a rejected promise here to make the page fail to load.
   */
  loading = Promise.resolve();

  isDestroyed = () => !this.isOpen;
  /**
   * Only the size is noted; the position has its own test through `placeInCorner`.
   */
  setBounds = async ({ width, height }: Bounds) => { this.steps.push(`${width}x${height}`); };
  loadFile = async (path: string) => {
    await this.loading;
    this.steps.push(path.split('/').at(-1)!);
  };
  showInactive = async () => { this.steps.push('show'); };
  hide = async () => { this.steps.push('hide'); };
  send = (channel: string, ...payload: unknown[]) => {
    // Drops what stands before the colon of the channel and adds the payload as JSON, which gives
    // notes such as `theme-changed "dark"`.
    this.steps.push([channel.split(':')[1], ...payload.map(value => JSON.stringify(value))].join(' '));
  };
  close = async () => {
    // The window counts as destroyed before the event goes out, so a listener that asks already
    // gets the new answer.
    this.isOpen = false;
    this.emit('closed');
  };
}

/**
 * `visible` may be of any type, so that a file with a wrong value can be tested. Without it no
 * file is written, as on a first start.
 */
function createWidget({ visible }: { visible?: unknown } = {}) {
  if (visible !== undefined) writeFileSync(join(folder, 'desktop-widget.json'), JSON.stringify({ visible }));
  const windows: StandInWindow[] = [];
  const told: unknown[] = [];
  const widget = createDesktopWidget({
    createWindow: () => {
      windows.push(new StandInWindow());
      return windows.at(-1) as unknown as AppWindow;
    },
    getWorkArea: async () => ({ x: 0, y: 0, width: 1920, height: 1040 }),
    getData: async () => { throw new Error('not asked for'); },
    getTranslations: () => ({ language: 'de', strings: {} }),
    onShown: () => told.push('shown'),
    onVisibilityChanged: settings => told.push(settings),
  });
  return { widget, windows, told };
}

test('the widget stands in the top right corner of the usable area', () => {
  // The right edge keeps a margin of 16: 1920 - 288 - 16 = 1616.
  assert.deepEqual(placeInCorner({ x: 0, y: 0, width: 1920, height: 1040 }), { x: 1616, y: 16, width: 288, height: 320 });
  // An area too small for 288x320 shrinks the widget by 24 each way: 300 - 24 = 276 and 200 - 24 =
  // 176. With 16 kept at the top and right, 8 remain at the left and bottom.
  assert.deepEqual(placeInCorner({ x: 100, y: 50, width: 300, height: 200 }), { x: 108, y: 66, width: 276, height: 176 });
});

test('a wanted widget appears when its page has loaded, an unwanted one waits hidden', async () => {
  // No file, a stored false and the text 'true' all mean hidden: only the boolean true counts as
  // wanted.
  for (const visible of [undefined, false, 'true']) {
    const { widget, windows, told } = createWidget({ visible });
    widget.restore();
    await turn();
    assert.deepEqual(windows[0]!.steps, ['288x320', 'widget.html', 'hide']);
    assert.deepEqual([widget.getSettings(), told], [{ visible: false }, []]);
  }

  const wanted = createWidget({ visible: true });
  wanted.widget.restore();
  await turn();
  // The window is told of changed data only after it has been shown.
  assert.deepEqual(wanted.windows[0]!.steps, ['288x320', 'widget.html', 'show', 'data-changed']);
  assert.deepEqual(wanted.told, ['shown']);
});

test('the switch is remembered, told and followed in order', async () => {
  const { widget, windows, told } = createWidget();
  assert.deepEqual(widget.setVisible(true), { visible: true });
  assert.deepEqual(JSON.parse(readFileSync(join(folder, 'desktop-widget.json'), 'utf8')), { visible: true });
  assert.deepEqual(widget.setVisible(false), { visible: false });
  // Both switches happen within one turn, before the window has got as far as showing itself.
  await turn();
  assert.equal(windows[0]!.steps.includes('show'), false, 'it was switched off before it could appear');
  // 1 is not true and switches the widget off. It is off already, yet the listener is told once
  // more.
  assert.deepEqual(widget.setVisible(1), { visible: false });
  assert.deepEqual(told, [{ visible: true }, { visible: false }, { visible: false }]);
  assert.equal(windows.length, 1);
});

test('what cannot be saved is not done', async t => {
  t.mock.method(console, 'error', () => {});
  const { widget, windows, told } = createWidget();
  const blocked = join(folder, 'file');
  writeFileSync(blocked, '');
  // No folder can be made beneath a plain file, so saving has to fail.
  setUserDataFolder(join(blocked, 'data'));
  assert.throws(() => widget.setVisible(true), { message: 'Could not save desktop widget preference.' });
  // Saving comes first: when it fails, the setting stays, no window is made and nobody is told.
  assert.deepEqual([widget.getSettings(), windows, told], [{ visible: false }, [], []]);
  assert.equal(existsSync(join(folder, 'desktop-widget.json')), false);
});

test('a page that cannot be loaded is logged, and the wanted window shows all the same', async t => {
  const log = t.mock.method(console, 'error', () => {});
  const { widget, windows } = createWidget({ visible: true });
  widget.restore();
  // Replacing the promise after `restore` still works, because the widget doesn't load the page
  // until a later step.
  windows[0]!.loading = Promise.reject(new Error('no such file'));
  await turn();
  assert.match(String(log.mock.calls[0]?.arguments.join(' ')), /\[desktop-widget\] Could not open widget document:/);
  assert.ok(windows[0]!.steps.includes('show'));
});

test('only the open widget passes for the widget', async () => {
  const { widget, windows } = createWidget({ visible: true });
  const sender = (window: unknown) => ({ window, frame: { isMain: true, url: '' } }) as MessageSender;
  widget.restore();
  assert.equal(widget.isWidgetSender(sender(windows[0])), true);
  assert.equal(widget.isWidgetSender(sender(new StandInWindow())), false);
  // Closed while its page is still pending, the first window must never show; the next `restore`
  // makes a second one.
  widget.closeWindow();
  assert.equal(widget.isWidgetSender(sender(windows[0])), false);
  widget.restore();
  await turn();
  assert.equal(windows.length, 2);
  assert.equal(windows[0]!.steps.includes('show'), false);
  assert.ok(windows[1]!.steps.includes('show'));
});

test('themes outside the six change nothing', () => {
  const { widget, windows } = createWidget();
  widget.restore();
  assert.equal(widget.getTheme(), 'light');
  assert.equal(widget.setTheme('dark'), true);
  // The array is refused although it would turn into the text 'dark' if used as a key.
  for (const name of ['solarized', 'Dark', null, ['dark']]) assert.equal(widget.setTheme(name), false);
  widget.broadcastTranslations();
  assert.equal(widget.getTheme(), 'dark');
  // Read without awaiting a turn, so the notes hold neither the size nor the page yet. The one
  // theme message shows that the refused names sent nothing.
  assert.deepEqual(windows[0]!.steps, ['theme-changed "dark"', 'translations-changed {"language":"de","strings":{}}']);
});
