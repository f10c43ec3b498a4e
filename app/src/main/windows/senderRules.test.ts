/*
 * Checks which message senders pass as the main window's page or the update page, using plain
 * objects in place of windows and frames. The table calls `findSenderFault` with a window handed
 * in; the tests after it also go through the functions that throw.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { pathToFileURL } from 'node:url';

import type { AppWindow, MessageSender } from '../../platform/types.ts';
import { shellPage, startupPage, updatePage } from '../common/paths.ts';
import { findSenderFault, requireMainWindowSender, requireUpdatePage } from './senderRules.ts';

/**
 * The fragment shows that a place within the page doesn't matter: turning the address into a file
 * path drops it.
 */
const shellAddress = `${pathToFileURL(shellPage)}#goals`;
const startupAddress = String(pathToFileURL(startupPage));

const mainWindow = createWindow();

function createWindow(isDestroyed = false): AppWindow {
  // Only the two methods that `findSenderFault` calls are there, hence the cast.
  return { isDestroyed: () => isDestroyed, getUrl: () => shellAddress } as Partial<AppWindow> as AppWindow;
}

function sender(url: string, isMain = true, window = mainWindow): MessageSender {
  return { window, frame: { isMain, url } };
}

// The empty address is accepted because the window's own `getUrl` is asked instead, which gives
// the shell page. The https address can't become a file path, so it fails earlier than the other
// local document, which can.
for (const [who, event, fault] of [
  ['the shell page of the main window', sender(shellAddress), null],
  ['a frame without an address', sender(''), null],
  ['another window with the shell page', sender(shellAddress, true, createWindow()), 'Invalid sender'],
  ['a frame in the page', sender(shellAddress, false), 'Subframe sender is not allowed'],
  ['a web page', sender('https://example.com/index.html'), 'Invalid document origin'],
  ['another local document', sender(startupAddress), 'Unexpected document origin'],
] as const) {
  test(`as the main window, ${who} is ${fault ? `refused: ${fault}` : 'heard'}`, () =>
    assert.equal(findSenderFault(event, mainWindow), fault));
}

test('without a main window nobody passes for it', () => {
  const closed = createWindow(true);
  // The same object is sender and main window, so only its being destroyed can refuse it.
  assert.equal(findSenderFault(sender(shellAddress, true, closed), closed), 'Invalid sender');
  // No main window was ever created in this test, so even a correct address is refused.
  assert.throws(() => requireMainWindowSender(sender(shellAddress), 'copy text'), { message: 'Invalid sender for copy text.' });
});

test('updates are offered to the page for them alone', () => {
  const updateAddress = String(pathToFileURL(updatePage));
  requireUpdatePage(sender(`${updateAddress}?again`));
  for (const event of [sender(shellAddress), sender(updateAddress, false), sender('https://example.com/updates/index.html')]) {
    assert.throws(() => requireUpdatePage(event), { message: 'Invalid update request.' });
  }
});
