import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { type OpenedPage, openShell } from '../../../../../../tests/support/page.ts';
import { mergeSettings } from '../../../../main/notifications/settings.ts';

const getArguments = ({ calls }: OpenedPage, member: string): any[] => (
  calls.filter(call => call.member === member).map(({ args }) => args[0]));

test('a failed language change leaves the interface as it was', async () => {
  const { page } = await openShell({ answers: { setLanguage: () => { throw new Error('Unsupported language.'); } } });
  await page.click('.sidebar-item[data-page="settings"]');
  await page.selectOption('#language-select', 'nl');
  await page.getByRole('alert').waitFor();
  assert.deepEqual(
    await page.evaluate(() => [document.documentElement.lang, localStorage['pallorin.language']]), ['en', undefined],
  );
});

test('the widget switch follows the main process', async () => {
  let fails = false;
  const { page, push } = await openShell({
    answers: {
      getDesktopWidgetSettings: () => ({ visible: true }),
      setDesktopWidgetVisible: async visible => {
        await sleep(100);
        if (fails) throw new Error('Could not save desktop widget preference.');
        return { visible };
      },
    },
  });
  await page.click('.sidebar-item[data-page="settings"]');
  const toggle = page.locator('#desktop-widget-enabled');
  const expectState = async (text: string, checked: boolean) => {
    await page.locator('#desktop-widget-status', { hasText: text }).waitFor();
    assert.equal(await toggle.isChecked(), checked);
  };
  await expectState('Widget enabled.', true);
  await push('onDesktopWidgetVisibilityChanged', { visible: false });
  await expectState('Widget disabled.', false);
  fails = true;
  await toggle.press('Space');
  await expectState('Could not update widget settings.', false);
  assert.ok(await toggle.evaluate(control => control === document.activeElement), 'the keyboard is still on the switch');
});

test('an update check tells its result', async () => {
  const { page, push } = await openShell({ answers: { checkForUpdates: () => ({ status: 'current' }) } });
  await page.click('.sidebar-item[data-page="settings"]');
  await page.click('#settings-check-updates');
  await page.getByText('You have the latest version.').waitFor();
  await push('onUpdateAvailable', '2.1.0');
  await page.getByText('Version 2.1.0 is available.').waitFor();
});

test('the card sends what the rules\' fields say, and shows what was stored', async () => {
  let isBroken = false;
  const opened = await openShell({ answers: {
    getNotificationSettings: () => mergeSettings({
      portfolioHealth: { enabled: true }, agencyEarnings: { mode: '50' },
    }),
    saveNotificationSettings: input => {
      if (isBroken) throw new Error('no database');
      return mergeSettings(input);
    },
  } });
  const { page } = opened;
  await page.locator('.sidebar-item[data-page=settings]').click();
  const field = (rule: string, setting: string) => page.locator(`[data-rule=${rule}] [data-setting=${setting}]`);
  const status = page.locator('#notification-settings-status');
  assert.equal(await field('portfolioHealth', 'thresholds').inputValue(), '10, 20');
  assert.equal(await field('agencyEarnings', 'customAmount').isDisabled(), true);

  await field('collectionBreakEven', 'enabled').check();
  const saveButton = await page.locator('#notification-save-settings').boundingBox();
  assert.ok(saveButton!.y + saveButton!.height < 900, 'what a switch still needs is in view');
  await field('collectionBreakEven', 'approachingPercent').fill('150');
  await field('portfolioHealth', 'thresholds').fill('20, 10, 10, x');
  await field('assetMilestones', 'enabled').check();
  await field('assetMilestones', 'earnings').fill('');
  await field('assetMilestones', 'downloads').fill('2.500, 1000');
  await field('assetMilestones', 'enabled').uncheck();
  await page.locator('#notification-save-settings').click();
  await status.getByText('Notification settings saved.').waitFor();
  const [sent] = getArguments(opened, 'saveNotificationSettings');
  const { thresholds } = sent.portfolioHealth;
  const { earnings, downloads } = sent.assetMilestones;
  assert.deepEqual([thresholds, earnings, downloads], [[10, 20], [], [2.5, 1000]]);
  assert.equal(sent.agencyEarnings.mode, '50');
  assert.equal(await field('collectionBreakEven', 'approachingPercent').inputValue(), '99');
  assert.equal(await field('assetMilestones', 'earnings').inputValue(), '10, 50, 100, 500, 1000');

  isBroken = true;
  await page.locator('#notification-save-settings').click();
  await status.getByText('Could not save notification settings.').waitFor();

  isBroken = false;
  await page.selectOption('#language-select', 'de');
  await field('portfolioHealth', 'thresholds').fill('2.500, 2.5');
  await page.locator('#notification-save-settings').click();
  await status.getByText('Einstellungen für Benachrichtigungen gespeichert.').waitFor();
  assert.deepEqual(getArguments(opened, 'saveNotificationSettings').at(-1).portfolioHealth.thresholds, [2.5, 2500]);
});

test('rules that could not be read are not replaced by an empty card, and read when it is shown again', async () => {
  let isBroken = true;
  const { page, calls } = await openShell({ answers: { getNotificationSettings: () => {
    if (isBroken) throw new Error('database is locked');
    return mergeSettings({ agencyEarnings: { enabled: true } });
  } } });
  await page.locator('.sidebar-item[data-page=settings]').click();
  await page.locator('#notification-save-settings').click();
  await page.getByText('Could not save notification settings.').waitFor();
  assert.equal(calls.some(({ member }) => member === 'saveNotificationSettings'), false);
  isBroken = false;
  await page.locator('.sidebar-item[data-page=agencies]').click();
  await page.locator('.sidebar-item[data-page=settings]').click();
  await page.locator('[data-rule=agencyEarnings] [data-setting=enabled]:checked').waitFor();
});

test('the links beside the version open their section of the settings, and a license its source', async () => {
  const opened = await openShell();
  const { page } = opened;
  assert.equal(await page.innerText('#sidebar-app-version'), 'v1.2.3');
  await page.click('.sidebar-meta >> text=Privacy');
  await page.waitForFunction(() => Math.abs(document.querySelector('#settings-privacy')!.getBoundingClientRect().top) < 100);
  assert.deepEqual(
    await page.locator('#settings-about details[open]').evaluateAll(sections => sections.map(({ id }) => id)), ['settings-privacy'],
  );
  assert.equal(await page.evaluate(() => document.activeElement!.textContent), 'Privacy policy');
  await page.click('#settings-licenses summary');
  for (const link of await page.locator('[data-license-source]').all()) await link.click();
  assert.deepEqual(getArguments(opened, 'openLicenseSource'), ['runtime', 'engine', 'transformers', 'onnx', 'model']);
});

test('without its details the application describes itself as far as the page knows', async () => {
  const opened = await openShell({ answers: { copyText: () => true, getAppInfo: () => { throw new Error('no info'); } } });
  const { page, log } = opened;
  await page.click('.sidebar-item[data-page="settings"]');
  await page.click('#settings-copy-diagnostics');
  await page.getByRole('button', { name: 'Copied' }).waitFor();
  const platform = await page.evaluate(() => navigator.platform);
  assert.equal(getArguments(opened, 'copyText')[0], `Application: Brindlemark
Version: —
System: ${platform} (—)
Node.js: —
Chromium: —
Interface language: en
Theme: light`);
  assert.equal(await page.innerText('#settings-app-version'), '—');
  assert.ok(log.some(line => line.startsWith('[settings] Could not load application information:')));
});
