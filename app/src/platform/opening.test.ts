import assert from 'node:assert/strict';
import { chmodSync, existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { after, test } from 'node:test';
import { openExternal, openPath, showInFolder, startDetached } from './opening.ts';

const folder = mkdtempSync(join(tmpdir(), 'brindlemark-open-'));
const openedFile = join(folder, 'opened');
const path = process.env.PATH;
after(() => {
  process.env.PATH = path;
  rmSync(folder, { recursive: true });
});

/** Stands for the user's other programs, which a test must not start. */
function installOpener(script: string): void {
  const opener = join(folder, 'xdg-open');
  writeFileSync(opener, `#!/bin/sh\n${script}\n`);
  chmodSync(opener, 0o755);
  process.env.PATH = folder + delimiter + path;
}

test('only web and mail addresses are opened, and no part of one reaches a shell', { skip: process.platform !== 'linux' }, async () => {
  installOpener(`printf %s "$1" > '${openedFile}'`);
  const address = `https://example.com/?a=$(touch%20x)&b=\`id\`;'|`;
  await openExternal(address);
  assert.equal(readFileSync(openedFile, 'utf8'), new URL(address).href);

  rmSync(openedFile);
  for (const refused of ['file:///etc/passwd', 'javascript:alert(1)', '/usr/bin/id', '--help', 'smb://host/share']) {
    await assert.rejects(openExternal(refused), /Only web and mail addresses/);
  }
  await assert.rejects(openPath(join(folder, 'missing.pdf')), /ENOENT/);
  assert.equal(existsSync(openedFile), false);
});

test('what the system refuses to open or to start is a failure', { skip: process.platform !== 'linux' }, async () => {
  installOpener('exit 3');
  await assert.rejects(openExternal('https://example.com/'), /code 3/);
  await assert.rejects(startDetached(join(folder, 'missing-program')), /ENOENT/);
  await startDetached(process.execPath, ['--version']);
});

test('Windows opens with its own programs, not with what has their name in the current folder', { skip: process.platform === 'win32' }, async t => {
  const { platform } = process;
  t.after(() => Object.defineProperty(process, 'platform', { value: platform }));
  Object.defineProperty(process, 'platform', { value: 'win32' });
  await assert.rejects(openExternal('https://example.com/'), { path: 'C:\\Windows\\System32\\rundll32.exe' });
  await assert.rejects(showInFolder(folder), { path: 'C:\\Windows\\explorer.exe' });
});
