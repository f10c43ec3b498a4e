import assert from 'node:assert/strict';
import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { removeFolder } from '../../../tests/support/removeFolder.ts';
import { findBrowser } from './browserPath.ts';
import { endAllBrowsers } from './browserProcess.ts';
import { setUserDataFolder } from './userData.ts';
import { createWindow } from './windows.ts';

const folder = mkdtempSync(join(tmpdir(), 'brindlemark-minimized-'));
setUserDataFolder(folder);
after(async () => {
  await endAllBrowsers();
  await removeFolder(folder);
});

test('where only the browser controls its windows, a hidden page has the wanted width, too', { skip: process.platform !== 'linux' }, async () => {
  // As on macOS and Windows: this process knows no display, its browser does.
  const program = join(folder, 'shown-browser');
  writeFileSync(program, `#!/bin/sh\nexport DISPLAY='${process.env.DISPLAY}'\nexec '${findBrowser()}' "$@"\n`, { mode: 0o755 });
  process.env.BRINDLEMARK_BROWSER = program;
  delete process.env.DISPLAY;
  const window = createWindow({ session: 'persist:site', background: true, bounds: { width: 1440 } });
  await window.load('data:text/html,Site');
  const width = await window.runScript<number>('innerWidth');
  assert.ok(width > 1400 && width <= 1440, `${width} pixels`);
});
