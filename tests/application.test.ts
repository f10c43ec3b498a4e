import assert from 'node:assert/strict';
import { closeSync, mkdirSync, openSync, readlinkSync, statSync, writeFileSync, writeSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { test } from 'node:test';
import BetterSqlite from 'better-sqlite3';
import { type Page, chromium } from 'playwright-core';

import { applySchema } from '../app/src/main/database/assetDatabase.ts';
import { createTestFolder } from '../app/src/main/database/assetDb/testDatabase.ts';
import { createRankTrackingTables } from '../app/src/main/rankTracking/schema.ts';
import { launchApplication } from './support/launch.ts';
import { startUpdateServer } from './support/updateServer.ts';

const MINIMUM_WELCOME_MS = 5000;

const dataFolder = createTestFolder();

/** Makes a database that opens, but of which one table cannot be read. */
function damageTable(path: string, table: string): void {
  mkdirSync(dirname(path), { recursive: true });
  const db = new BetterSqlite(path);
  applySchema(db);
  createRankTrackingTables(db);
  const pageSize = Number(db.pragma('page_size', { simple: true }));
  const roots = db.prepare<[string], number>('SELECT rootpage FROM sqlite_schema WHERE tbl_name = ?').pluck().all(table);
  db.close();
  const file = openSync(path, 'r+');
  for (const root of roots) writeSync(file, Buffer.alloc(pageSize, 0xff), 0, pageSize, (root - 1) * pageSize);
  closeSync(file);
}

async function waitForFullScreen(page: Page): Promise<void> {
  await page.waitForFunction(() => innerHeight === screen.height && innerWidth === screen.width, null, { timeout: 30_000 });
}

test('the application opens, answers, survives a crash of its page and ends; the language lasts', async t => {
  const userDataFolder = join(dataFolder, 'language');
  const launchedAt = Date.now();
  const first = await launchApplication({ userDataFolder });
  t.after(first.end);
  let main: Page;

  await t.test('the welcome window gives way to the main window', async () => {
    // While a window loads its page, it has no address for a moment.
    const isWelcomeOpen = async () =>
      (await first.listWindows()).some(({ url }) => url === '' || url.endsWith('startup.html'));
    await first.waitFor('the welcome window', isWelcomeOpen);
    await first.waitFor('the end of the welcome window', async () => !(await isWelcomeOpen()));
    assert.ok(Date.now() - launchedAt > MINIMUM_WELCOME_MS);
    main = await first.getPage('renderer/index.html');
  });

  await t.test('full screen says how to leave it, and the window then fits the screen', async () => {
    await waitForFullScreen(main);
    await main.getByText('Press F11 to leave full screen.').waitFor();
    await main.keyboard.press('F11');
    await main.waitForFunction(() => innerHeight < screen.height && screenY > 0 && screenY + innerHeight <= screen.availHeight);
  });

  await t.test('a main page that crashes is loaded again', async () => {
    const session = await main.context().newCDPSession(main);
    session.send('Page.crash').catch(() => {});
    await first.waitFor('the message', () => first.getOutput().includes('The main page has crashed'));

    const browser = await chromium.connectOverCDP(`http://127.0.0.1:${first.port}`);
    t.after(() => browser.close());
    main = await first.waitFor('the page', () => browser.contexts()[0]!.pages().find(page => page.url().includes('index.html')));
    await main.locator('#dashboard-trend-message', { hasText: 'Log in to an agency to show earnings' }).waitFor();
    assert.equal(await main.evaluate(async () => (await window.api.getAppInfo()).name), 'Brindlemark');
  });

  await t.test('requests are checked', async () => {
    for (const [name, message] of [
      ['../../main.js', /Invalid page requested: \.\.\/\.\.\/main\.js/],
      ['x'.repeat(201), /Page name must be a string of at most 200 characters\./],
    ] as const) {
      await assert.rejects(main.evaluate(page => window.api.loadPage(page), name), message);
    }
    await assert.rejects(main.evaluate(() => window.api.copyText('é'.repeat(500_001))), /Text must be a string of at most 1 MB\./);
    await assert.rejects(main.evaluate(() => window.api.setLanguage('EN' as never)), /Unsupported language\./);
    assert.equal(await main.evaluate(async () => (await window.api.setLanguage('de')).language), 'de');
  });

  await t.test('a second launch leaves the work to the first, which Ctrl+Q ends', async () => {
    const second = await launchApplication({ userDataFolder });
    assert.equal(await second.ended, 0);
    await waitForFullScreen(main);
    await main.keyboard.press('Control+q').catch(() => {});
    assert.equal(await first.ended, 0);
  });

  await t.test('the next start knows the language, heeds no update that nobody has signed, and ends with its main window', async () => {
    const [server, stranger] = [await startUpdateServer(t), await startUpdateServer(t)];
    server.publish({ minimumVersion: '1.0.1' });
    const { BRINDLEMARK_UPDATE_PUBLIC_KEY } = stranger.env;
    const next = await launchApplication({ userDataFolder, env: { ...server.env, BRINDLEMARK_UPDATE_PUBLIC_KEY } });
    t.after(next.end);
    const page = await next.getPage('renderer/index.html');
    assert.match(next.getOutput(), /Update check skipped \(bad-signature\)/);
    const state = await page.evaluate(() => window.api.getAppState());
    assert.equal(state.language, 'de');
    assert.deepEqual(Object.keys(state.agencies), Object.keys(state.runtimeState));
    await waitForFullScreen(page);
    await page.close();
    assert.equal(await next.ended, 0);
    const journal = statSync(join(userDataFolder, 'data', 'pallorin.sqlite-wal'));
    assert.equal(journal.size, 0, 'the database is whole without its journal');
  });
});

test('a start goes on when the main page crashes before it is shown', async t => {
  const application = await launchApplication();
  t.after(application.end);
  const crashing = await application.getPage('renderer/index.html');
  const session = await crashing.context().newCDPSession(crashing);
  session.send('Page.crash').catch(() => {});
  await application.waitFor('the message', () => application.getOutput().includes('The main page has crashed'));

  const browser = await chromium.connectOverCDP(`http://127.0.0.1:${application.port}`);
  t.after(() => browser.close());
  const findMain = () => browser.contexts()[0]!.pages().find(page => page.url().includes('index.html'));
  await waitForFullScreen(await application.waitFor('the page', findMain));
});

test('a start that fails says what and where, and ends with a failure code', async t => {
  const userDataFolder = join(dataFolder, 'broken');
  const database = join(userDataFolder, 'data', 'pallorin.sqlite');
  mkdirSync(join(userDataFolder, 'data'), { recursive: true });
  writeFileSync(database, 'no database at all, but a text of some length');

  const application = await launchApplication({ userDataFolder });
  t.after(application.end);
  const report = await application.getPage('data:text/html;');
  assert.ok((await report.innerText('body')).includes(database));
  await report.close();
  assert.equal(await application.ended, 1);
  assert.match(application.getOutput(), /Failed to start application:/);
});

test('a database that turns out damaged at the start is named', async t => {
  const userDataFolder = join(dataFolder, 'damaged-runs');
  const path = join(userDataFolder, 'data', 'pallorin.sqlite');
  damageTable(path, 'rank_tracking_runs');
  const application = await launchApplication({ userDataFolder });
  t.after(application.end);
  const report = await application.getPage('data:text/html;');
  assert.ok((await report.innerText('body')).includes(`Could not read the database ${path}`));
});

test('a database that turns out damaged while it is read is reported like one that cannot be opened', async t => {
  const userDataFolder = join(dataFolder, 'damaged-sales');
  const path = join(userDataFolder, 'data', 'pallorin.sqlite');
  damageTable(path, 'earnings');

  const application = await launchApplication({ userDataFolder });
  t.after(application.end);
  const report = await application.getPage('data:text/html;');
  const text = await report.innerText('body');
  assert.ok(text.includes('Brindlemark’s database is damaged') && text.includes(path), text);
  await application.waitFor('the end of the other windows', async () => (await application.listWindows()).length === 1);
  await report.close();
  assert.equal(await application.ended, 1);
});

test('a crash of the browser that shows the windows is told, and ends the application as a failure', {
  skip: process.platform !== 'linux',
}, async t => {
  const application = await launchApplication();
  t.after(application.end);
  await application.getPage('renderer/index.html');
  const lock = readlinkSync(join(application.userDataFolder, 'browser', 'application', 'SingletonLock'));
  process.kill(Number(lock.split('-').at(-1)), 'SIGKILL');
  const report = await application.getPage('data:text/html;');
  assert.match(await report.innerText('body'), /windows have closed unexpectedly/);
  await report.close();
  assert.equal(await application.ended, 1);
});

test('a data folder that cannot be written is named', async t => {
  const userDataFolder = join(dataFolder, 'taken');
  writeFileSync(userDataFolder, '');
  const application = await launchApplication({ userDataFolder });
  t.after(application.end);
  const report = await application.getPage('data:text/html;');
  assert.ok((await report.innerText('body')).includes(`cannot write to its data folder ${userDataFolder}`));
  await report.close();
  assert.equal(await application.ended, 1);
});

for (const [what, env, reason] of [
  ['a browser', { BRINDLEMARK_BROWSER: '/nowhere/browser' }, /\/nowhere\/browser/],
  ['a display', { DISPLAY: undefined }, /There is no graphical display/],
  ['a display that answers', { DISPLAY: ':7654' }, /The graphical display :7654 cannot be reached/],
] as const) {
  test(`without ${what} the reason is on standard error`, { skip: process.platform !== 'linux' }, async t => {
    // The rest of a browser that could not start may still write for a moment.
    const application = await launchApplication({ userDataFolder: join(dataFolder, what), env });
    t.after(application.end);
    assert.equal(await application.ended, 1);
    assert.match(application.getOutput(), /^Failed to start application:/m);
    assert.match(application.getOutput(), reason);
  });
}
