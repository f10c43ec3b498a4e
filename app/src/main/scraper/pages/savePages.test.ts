import assert from 'node:assert/strict';
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { mock, test } from 'node:test';

import { createTestClock } from '../../common/testClock.ts';
import { createTestFolder, openTestDatabase } from '../../database/assetDb/testDatabase.ts';
import { saveGettyPages } from '../getty/savePages.ts';
import { saveShutterstockPages } from '../shutterstock/savePages.ts';
import { savePages } from './savePages.ts';
import type { ScrapePage } from './scrapeWindow.ts';

openTestDatabase();
const home = createTestFolder();
Object.assign(process.env, { HOME: home, USERPROFILE: home, XDG_CONFIG_HOME: home });
mock.method(console, 'log', () => {});
const warnings = mock.method(console, 'warn', () => {});

test('pages are saved on the desktop, also one that the site has replaced by another', async () => {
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

test('a page that fails ends the saving at Shutterstock, and at Getty only its own', async t => {
  const errors = t.mock.method(console, 'error', () => {});
  let address = '';
  const scrapeWindow = {
    load: async (url: string) => {
      if (/Profile|dashboard/.test(url)) throw new Error('no such page');
      address = url;
    },
    getUrl: () => address,
    runScript: async () => '<html>',
    saveArchive: async () => 'archive',
  } as unknown as ScrapePage;
  assert.deepEqual((await saveGettyPages(scrapeWindow, createTestClock())).pages, ['royalties', 'assets']);
  assert.equal(errors.mock.calls[0]!.arguments[0], '[getty] Failed to save account-profile:');
  await assert.rejects(saveShutterstockPages(scrapeWindow, createTestClock()), /dashboard page after 4 attempts/);
});
