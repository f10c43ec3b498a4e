/*
 * Plays one long visit to the notification panel against a simulated main process. The answers
 * read `list` and `isBroken` at the moment of each call, so the test changes what the program sees
 * by assigning to them. The steps build on each other: the entries from the last round of the
 * counter are the ones opened, clicked and finally cleared.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openShell } from '../../../../../tests/support/page.ts';
import type { NotificationItem, NotificationList } from '../../../shared/notifications.ts';

/**
 * The body holds markup to show that it appears as plain text.
 */
const createItem = (id: string, more: Partial<NotificationItem> = {}): NotificationItem => ({
  id, type: 'test', title: `Title ${id}`, body: '<b>Body</b>', route: null, data: {},
  createdAt: '2026-03-05T09:30:00.000Z', read: false, ...more,
});

test('the bell counts what is unread, and its panel leads to the pages', async () => {
  let list: NotificationList = { unread: 0, items: [] };
  let isBroken = false;
  const { page, calls, push } = await openShell({ answers: {
    getNotifications: () => list,
    markNotificationsRead: () => {
      if (isBroken) throw new Error('no database');
      return list;
    },
    clearNotifications: () => {
      list = { unread: 0, items: [] };
      return true;
    },
  } });
  const bell = page.locator('#notification-center-button');
  const drawer = page.locator('#notification-drawer');
  const badge = page.locator('#notification-badge');
  assert.equal(await badge.isVisible(), false);
  // One is the least that shows the badge; 99 and 100 are the two sides of the limit.
  for (const [unread, shown] of [[1, '1'], [99, '99'], [100, '99+']] as const) {
    // The second entry has a date that can't be read, which must appear as it stands.
    list = { unread, items: [createItem('a', { route: 'goals' }), createItem('b', { read: true, createdAt: 'soon' })] };
    await push('onNotificationsChanged');
    await badge.getByText(shown, { exact: true }).waitFor();
  }

  // The second click must not close the panel again.
  await bell.dblclick();
  await drawer.waitFor();
  const entries = await drawer.locator('.notification').allInnerTexts();
  assert.deepEqual(entries.map(text => text.replace(/\s(?=AM)/, ' ')), [
    'Title a\n<b>Body</b>\n5 Mar 2026, 09:30', 'Title b\n<b>Body</b>\nsoon',
  ]);
  assert.equal(await drawer.locator('.is-unread').count(), 1);
  await page.keyboard.press('Escape');
  assert.equal(await drawer.isVisible(), false);
  assert.equal(await bell.evaluate(element => element === document.activeElement), true);

  await bell.click();
  // Marking now throws, so the click must neither close the panel nor change the page.
  isBroken = true;
  await drawer.getByText('Title a').click();
  isBroken = false;
  assert.equal(await drawer.isVisible(), true);
  await drawer.getByText('Title a').click();
  await drawer.waitFor({ state: 'hidden' });
  assert.equal(await page.locator('.page.active').getAttribute('data-page'), 'goals');
  const marked = calls.filter(({ member }) => member === 'markNotificationsRead');
  // The failed try is recorded too, hence the same id twice.
  assert.deepEqual(marked.map(({ args }) => args), [['a'], ['a']]);

  await bell.click();
  await drawer.getByText('Clear history').click();
  await drawer.getByText('No notifications yet.').waitFor();
  await page.locator('#notification-scrim').click({ position: { x: 5, y: 5 } });
  await bell.click();
  // Tells through the title whether a click gets to the shell: the first one closes the panel, so
  // the second could land on what was behind it.
  await page.locator('.app-shell').evaluate(shell => shell.addEventListener('click', () => { document.title = 'pressed'; }));
  await drawer.getByText('Choose notifications').dblclick();
  assert.notEqual(await page.title(), 'pressed', 'a double click does not reach the page behind the panel');
  await push('onNotificationNavigate', 'sales');
  assert.equal(await page.locator('.page.active').getAttribute('data-page'), 'sales');
});
