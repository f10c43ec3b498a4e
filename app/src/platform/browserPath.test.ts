/*
 * Runs the browser search for three platforms on any machine: platform, environment and the check
 * for a program are all passed in, so no real disk is read.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { findBrowser } from './browserPath.ts';

const WINDOWS = { PROGRAMFILES: 'C:\\Program Files', 'PROGRAMFILES(X86)': 'C:\\Program Files (x86)', LOCALAPPDATA: 'C:\\Users\\ada\\Local' };

// The kind of browser outranks the folder. In the first row Chromium wins although Chrome lies in
// the earlier PATH folder, and in the last one Chrome wins over an Edge in an earlier program
// folder.
for (const [platform, env, installed, found] of [
  ['linux', { PATH: '/usr/bin:/home/ada/bin' }, ['/usr/bin/google-chrome', '/home/ada/bin/chromium'], '/home/ada/bin/chromium'],
  ['linux', {}, ['/snap/bin/chromium'], '/snap/bin/chromium'],
  ['linux', { BRINDLEMARK_BROWSER: '/opt/mine/chrome' }, ['/usr/bin/chromium', '/opt/mine/chrome'], '/opt/mine/chrome'],
  [
    'darwin', { HOME: '/Users/ada' },
    ['/Users/ada/Applications/Google Chrome.app/Contents/MacOS/Google Chrome'],
    '/Users/ada/Applications/Google Chrome.app/Contents/MacOS/Google Chrome',
  ],
  [
    'win32', WINDOWS,
    ['C:\\Program Files (x86)\\Microsoft\\Edge\\Application\\msedge.exe', 'C:\\Users\\ada\\Local\\Google\\Chrome\\Application\\chrome.exe'],
    'C:\\Users\\ada\\Local\\Google\\Chrome\\Application\\chrome.exe',
  ],
] as const) {
  test(`on ${platform} with ${installed.join(' and ')} the browser is ${found}`, () => {
    assert.equal(findBrowser(platform, env, path => (installed as readonly string[]).includes(path)), found);
  });
}

test('without a browser the error says what to install, and a wrong setting is named', () => {
  assert.throws(() => findBrowser('linux', {}, () => false), /install/);
  // Every other path counts as a program here, so the throw proves that a wrong setting isn't
  // passed over for an installed browser.
  assert.throws(() => findBrowser('linux', { BRINDLEMARK_BROWSER: '/gone' }, path => path !== '/gone'), /BRINDLEMARK_BROWSER.*\/gone/);
});
