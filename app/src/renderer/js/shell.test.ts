/*
 * Runs the whole shell in a browser page with a stubbed bridge and checks what a user or the main
 * process would notice. openShell gives a started shell, while openPage also serves starts that
 * fail. The tests read the recorded bridge calls, the announced events and the log, and look at
 * the page itself. They cover the start and its failures, routing, stored preferences, toasts and
 * the agency filters.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type PageOptions, agencyState, openPage, openShell } from '../../../../tests/support/page.ts';
import { getAgencies } from '../../main/agencies/agencies.ts';
import { readLocaleFile } from '../../main/common/translations.ts';

/**
 * In the order in which the start announces them. The router test also uses the length to skip
 * these events.
 */
const STARTUP_PAGES = [
  'sales', 'portfolio', 'collections', 'goals', 'portfolio-trends', 'sales-stats', 'upload-stats', 'keywords', 'hot-sales',
  'rank-tracking',
];

test('the shell fills and translates all pages, shows the dashboard and starts the data pages', async () => {
  const { page, calls, readEvents, log } = await openShell();
  assert.deepEqual(log.filter(line => line.startsWith('Missing renderer translation')), []);
  // The order matters: the dashboard's page change and app:ready come before any of the data pages
  // is announced.
  assert.deepEqual(await readEvents(), [
    ['app:page-changed', { page: 'dashboard' }],
    ['app:ready', { language: 'en', activePage: 'dashboard' }],
    ...STARTUP_PAGES.map(name => ['app:page-changed', { page: name }]),
  ]);
  // All fragments are requested during the start, before anyone has opened their pages.
  assert.equal(calls.filter(({ member }) => member === 'loadPage').length, 14);
  // The start-up gate learns of the first reads before it hears that no more will come.
  const gate = calls.map(({ member }) => member).filter(member => ['getDashboardData', 'finishStartupPreload'].includes(member));
  assert.deepEqual(gate, ['getDashboardData', 'finishStartupPreload']);
  assert.deepEqual(await page.locator('.page:empty').count(), 0);
  assert.deepEqual(await page.locator('.page:visible').evaluateAll(pages => pages.map(({ id }) => id)), ['page-dashboard']);

  const entry = page.locator('.sidebar-item[data-page="goals"]');
  assert.deepEqual(
    [await entry.getAttribute('data-sidebar-tooltip'), await entry.getAttribute('aria-label'), await entry.getAttribute('title')],
    ['Goals', 'Goals', null],
  );
});

test('a chart export can draw the logo and read the picture', async () => {
  const { page } = await openPage();
  // Reading the canvas back is the real check: toDataURL throws when the drawn image has tainted
  // the canvas, which an image from another origin can do.
  const picture = await page.locator('#sidebar-brand-icon').evaluate(async (logo: HTMLImageElement) => {
    await logo.decode();
    const canvas = document.createElement('canvas');
    canvas.getContext('2d')!.drawImage(logo, 0, 0);
    return canvas.toDataURL();
  });
  assert.match(picture, /^data:image\/png/);
});

// Two failures at different points of the start, the first while fragments load and the second
// when the state is read. Both must end in the same way.
for (const [name, options] of [
  ['a refused fragment', { answers: { loadPage: () => { throw new Error('Invalid page requested: x'); } } }],
  ['a failed state request', { answers: { getAppState: () => { throw new Error('no state'); } } }],
] satisfies [string, PageOptions][]) {
  test(`${name} ends the start with a message and lets the start-up gate go on`, async () => {
    const { page, calls, readEvents, log } = await openPage(options);
    const toast = page.getByRole('alert');
    await toast.waitFor();
    assert.match(await toast.innerText(), /The application interface could not be initialised\./);
    // Exactly one call: the failing start never reaches the regular one in startPages, so this
    // comes from the error path.
    assert.equal(calls.filter(({ member }) => member === 'finishStartupPreload').length, 1);
    // No page may hear of a start that did not succeed, or it would begin to read its data.
    assert.deepEqual(await readEvents(), []);
    assert.ok(log.some(line => line.startsWith('Application initialisation failed:')));
  });
}

test('the router follows sidebar, history and unknown names, and announces each page once', async () => {
  const { page, readEvents } = await openShell();
  // Leaves out what the start itself announced: the dashboard, app:ready and one event for each
  // start-up page.
  const announced = async () => (await readEvents()).slice(STARTUP_PAGES.length + 2).map(([, detail]) => detail.page);
  const shown = () => page.locator('.page.active').evaluateAll(pages => pages.map(section => (section as HTMLElement).dataset.page));

  await page.click('.sidebar-item[data-page="sales"]');
  // A second click on the page already shown must announce nothing, which is why sales stands only
  // once before goals below.
  await page.click('.sidebar-item[data-page="sales"]');
  await page.click('.sidebar-item[data-page="goals"]');
  await page.goBack();
  await page.waitForSelector('#page-sales.active');
  assert.deepEqual(await announced(), ['sales', 'goals', 'sales']);
  assert.equal(await page.locator('[aria-current="page"]').getAttribute('data-page'), 'sales');

  // By keyboard one goes on from the page's heading, by mouse one stays.
  const readFocus = () => page.evaluate(() => document.activeElement!.textContent!.trim());
  // Going back has changed the page but not the focus, which is still on the clicked sidebar item.
  assert.equal(await readFocus(), 'Goals');
  // An open modal dialog on the page that is left must not keep the router from going on, nor hold
  // the focus afterwards.
  await page.evaluate(() => document.querySelector<HTMLDialogElement>('#page-sales dialog')!.showModal());
  await page.goForward();
  await page.waitForSelector('#page-goals.active');
  assert.equal(await readFocus(), 'Goals');
  await page.press('.sidebar-item[data-page="keywords"]', 'Enter');
  assert.equal(await readFocus(), 'Keyword Analysis');
  assert.deepEqual((await announced()).at(-1), 'keywords');

  // The quote and the bracket would break a selector built from the name without escaping. An
  // unknown name has to lead to the dashboard, in the address too.
  await page.evaluate(() => window.appRouter.showPage('no"such]page'));
  assert.deepEqual([await shown(), new URL(page.url()).hash], [['dashboard'], '#dashboard']);
  assert.deepEqual((await announced()).at(-1), 'dashboard');
});

test('theme, sidebar and language are kept, and in force before the first paint', async () => {
  // Neither value is one the shell takes: blue is no theme it applies, and the collapsed mark is
  // written as true, not 1.
  const { page, calls } = await openShell({ storage: { 'pallorin.theme': 'blue', 'pallorin.sidebarCollapsed': '1' } });
  const readLook = () => page.evaluate(() => [
    document.documentElement.getAttribute('color-theme'),
    document.querySelector('.app-shell')!.classList.contains('sidebar-collapsed'),
    document.documentElement.lang,
  ]);
  // The look falls back to the defaults, yet the stored theme is left as it was until the user
  // picks another.
  assert.deepEqual(await readLook(), ['light', false, 'en']);
  assert.deepEqual(await page.evaluate(() => localStorage['pallorin.theme']), 'blue');

  await page.click('.sidebar-item[data-page="settings"]');
  await page.click('[data-theme-value="dracula"]');
  await page.click('#sidebar-toggle');
  await page.selectOption('#language-select', 'de');
  await page.waitForSelector('html[lang="de"]');
  assert.deepEqual(await readLook(), ['dracula', true, 'de']);
  assert.equal(await page.locator('#page-settings h1').innerText(), 'Einstellungen');
  // The widget is told of the theme at the start and again at the change, each time with the theme
  // in force and not the stored one.
  assert.deepEqual(calls.filter(({ member }) => member === 'setDesktopWidgetTheme').map(({ args }) => args[0]), ['light', 'dracula']);
  const readSettings = () => Object.fromEntries(Object.entries(localStorage).filter(([key]) => key.startsWith('pallorin.')));
  assert.deepEqual(await page.evaluate(readSettings), {
    'pallorin.theme': 'dracula', 'pallorin.sidebarCollapsed': 'true', 'pallorin.language': 'de',
  });

  // Without the shell's own script, what is left is what the first paint shows.
  await page.route('**/shell.js', route => route.abort());
  let firstLook: unknown[] = [];
  // On a busy computer a reloaded page can look too early and find its storage empty.
  for (let reloads = 0; reloads < 5 && firstLook[0] !== 'dracula'; reloads += 1) {
    await page.reload();
    firstLook = await readLook();
  }
  // The language is left out of the comparison; only theme and sidebar are asked of the first
  // paint.
  assert.deepEqual(firstLook.slice(0, 2), ['dracula', true]);
});

test('toasts repeat in place, make room and leave on their own', async () => {
  const { page } = await openShell();
  // A clock that stands still lets the test step to just before and just after a toast's end
  // without waiting.
  await page.clock.install({ time: 0 });
  await page.clock.pauseAt(1000);
  const show = (...messages: [string, string][]) =>
    page.evaluate(list => list.forEach(([text, type]) => window.showMessage(text, type)), messages);
  const texts = () => page.locator('.app-toast-text').allInnerTexts();

  // Six messages, four toasts: the blank one is ignored and the oldest makes room for the rest.
  // The tags must show as text, not as markup.
  await show(['one', 'info'], ['two', 'error'], ['<b>three</b>', 'success'], ['four', 'error'], ['five', 'error'], ['  ', 'error']);
  assert.deepEqual(await texts(), ['two', '<b>three</b>', 'four', 'five']);
  await page.clock.runFor(14_000);
  // Only the success message has gone after 14 seconds; errors stay longer.
  assert.deepEqual(await texts(), ['two', 'four', 'five']);
  // The same text again adds no toast but starts the time of the present one anew, in its old
  // place. So two outlives four, which came at the same moment.
  await show(['two', 'error']);
  // The lowest stays under the pointer when another one goes.
  await page.hover('.app-toast >> text=five');
  await page.clock.runFor(14_000);
  // By now 28 seconds have passed for five, which is held by the pointer alone.
  assert.deepEqual(await texts(), ['two', 'five']);
  await page.click('.app-toast >> text=×');
  await page.mouse.move(0, 0);
  // Once the pointer has left, five gets its full time again: it is still there after 14.9 seconds
  // and gone at 15.1.
  await page.clock.runFor(14_900);
  assert.deepEqual(await texts(), ['five']);
  await page.clock.runFor(200);
  assert.deepEqual(await texts(), []);
});

test('an agency that cannot be read leaves every filter', async () => {
  // Getty is switched off and Pond5 is not, so a filter set to getty has to give it up.
  const { page } = await openShell({ answers: { getAppState: () => appState({ pond5: agencyState(), getty: agencyState({ enabled: false }) }) } });
  const result = await page.evaluate(async () => {
    const changes: string[] = [];
    document.addEventListener('change', event => changes.push((event.target as HTMLElement).id));
    const list = (id: string, chosen: string, first: string) => `<select id="${id}">${first}
      <option value="pond5">Pond5</option><option value="getty">Getty</option></select>`.replace(`"${chosen}"`, `"${chosen}" selected`);
    const all = '<option value="all">All</option>';
    document.querySelector('#page-dashboard')!.insertAdjacentHTML('beforeend', list('shown', 'getty', all) + list('valid', 'pond5', all));
    document.querySelector('#page-sales')!.insertAdjacentHTML('beforeend', list('hidden', 'getty', all));
    document.body.insertAdjacentHTML('beforeend', list('dialog', 'getty', '<option value="all" disabled>All</option>'));
    // Lets the page react to the inserted lists before their values are read.
    await new Promise(resolve => setTimeout(resolve));
    const values = ['shown', 'valid', 'hidden', 'dialog'].map(id => (document.getElementById(id) as HTMLSelectElement).value);
    return { changes, values };
  });
  // The filter on the visible page and the one outside the pages report their change, the one on
  // the hidden sales page changes silently, and the valid choice is left alone. Where the entry
  // for all is disabled, the first usable agency is taken instead.
  assert.deepEqual(result, { changes: ['shown', 'dialog'], values: ['all', 'pond5', 'all', 'pond5'] });
});

function appState(runtimeState: object) {
  return { productName: ' ', language: 'en', translations: readLocaleFile('en'), agencies: getAgencies(), runtimeState };
}
