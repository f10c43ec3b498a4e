import assert from 'node:assert/strict';
import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { mock, test } from 'node:test';

import { savePages } from './savePages.ts';
import type { ScrapePage } from './scrapeWindow.ts';
import { createTestClock } from './testClock.ts';

test('pages are saved on the desktop, also one that the site has replaced by another', async t => {
  const home = mkdtempSync(join(tmpdir(), 'brindlemark-pages-'));
  t.after(() => rmSync(home, { recursive: true }));
  Object.assign(process.env, { HOME: home, USERPROFILE: home, XDG_CONFIG_HOME: home });
  mock.method(console, 'log', () => {});
  const warnings = mock.method(console, 'warn', () => {});

  let address = '';
  let failures = 2;
  const scrapeWindow: Partial<ScrapePage> = {
    load: async url => {
      if ((failures -= 1) >= 0) throw new Error('not now');
      address = url.endsWith('/sales') ? 'https://account.example/login?token=7' : url;
    },
    getUrl: () => address,
    runScript: async () => `<html>${address}</html>` as never,
    saveArchive: async () => `archive of ${address}`,
  };
  const site = { id: 'pond5', name: 'Pond5', origin: 'https://pond5.example' } as const;
  const clock = createTestClock();
  const { outputDirectory } = await savePages(scrapeWindow as ScrapePage, site, { uploads: '/my', sales: '/sales' }, clock);

  assert.equal(outputDirectory, join(home, 'Desktop', 'Pond5 Pages'));
  assert.deepEqual(readdirSync(outputDirectory).sort(), [
    'pond5-sales.html', 'pond5-sales.mhtml', 'pond5-uploads.html', 'pond5-uploads.mhtml',
  ]);
  assert.equal(readFileSync(join(outputDirectory, 'pond5-uploads.html'), 'utf8'), '<html>https://pond5.example/my</html>');
  assert.deepEqual(clock.pauses.slice(0, 2), [1500, 3000]);
  assert.deepEqual(warnings.mock.calls.at(-1)!.arguments, [
    '[pond5] Unexpected address of sales:', 'https://account.example/login',
  ]);
});
