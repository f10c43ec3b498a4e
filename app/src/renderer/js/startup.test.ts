import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openPage } from '../../../../tests/support/page.ts';
import { getStartupStrings } from '../../main/common/translations.ts';

test('the welcome window lists the loaded pages in the language chosen last', async () => {
  let sendTexts = () => {};
  const { page, push } = await openPage({
    file: 'startup.html',
    storage: { 'pallorin.language': 'de', 'pallorin.theme': 'dark' },
    answers: { getStartupStrings: language => new Promise(resolve => { sendTexts = () => resolve(getStartupStrings(language)); }) },
  });
  const status = page.locator('#startup-status');
  await push('onStartupProgress', ['dashboard', 'sales:analytics', 'new-page']);
  assert.equal(await status.innerText(), 'Checking for updates…');
  sendTexts();
  await page.getByText('Geladen: Dashboard · Verkaufsanalyse · new-page').waitFor();
  await push('onStartupProgress', []);
  assert.match(await status.innerText(), /^Geladen/);
  assert.equal(await page.locator('h1').innerText(), 'Willkommen bei Brindlemark');
  assert.equal(await page.locator('html').getAttribute('color-theme'), 'dark');
});

test('without texts the welcome window keeps its own', async () => {
  const { page, push, log } = await openPage({
    file: 'startup.html',
    storage: { 'pallorin.language': 'fr' },
    answers: { getStartupStrings: language => { throw new Error(`no texts for ${language}`); } },
  });
  await push('onStartupProgress', ['dashboard']);
  assert.deepEqual(await page.locator('h1, #startup-status').allInnerTexts(), ['Welcome to Brindlemark', 'Checking for updates…']);
  assert.match(log.join(), /\[startup\] Could not load translated strings:.*no texts for en/);
});
