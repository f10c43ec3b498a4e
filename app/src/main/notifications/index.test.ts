/*
 * Tests the notification service against a test database, with a window and a desktop that only
 * record what they are asked to do. All tests share one service, one database and one clock that
 * never goes back. Before each test the list, the settings and the records are reset, but other
 * state in the database stays, such as the count of failed updates.
 */
import assert from 'node:assert/strict';
import { beforeEach, test } from 'node:test';

import { createNotifications } from '../../../../tests/support/notifications.ts';
import type { AppWindow, NotificationOptions } from '../../platform/types.ts';
import { DAY_MS } from '../../shared/calendar.ts';
import { openTestDatabase } from '../database/assetDb/testDatabase.ts';
import { DEFAULT_SETTINGS } from './settings.ts';

const db = openTestDatabase();

/**
 * Two hours before midnight UTC: the milliseconds that pass in the tests don't reach the next day,
 * so the date in the event keys changes only where a test adds `DAY_MS`.
 */
let time = Date.parse('2026-03-01T22:00:00Z');
let isSupported = true;
let shown: NotificationOptions[] = [];
let told: unknown[][] = [];

const tell = (name: string) => async () => void told.push([name]);
/**
 * Always minimized, so that bringing it to the front has to restore it too.
 */
const window = {
  isDestroyed: () => false, isMinimized: () => true, restore: tell('restore'), show: tell('show'), focus: tell('focus'),
  send: (...message: unknown[]) => void told.push(message),
} as Partial<AppWindow> as AppWindow;

/**
 * Each reading of the clock is a millisecond later, which gives every test notification its own
 * event key and the list a definite order.
 */
const service = createNotifications(db, () => time += 1, {
  getWindow: () => window,
  desktop: {
    // Reads the variable at each call, as the tests change it after the service was created.
    isSupported: () => isSupported,
    async show(options) {
      shown.push(options);
      return true;
    },
  },
});

beforeEach(() => {
  service.clear();
  service.saveSettings({});
  // Comes last, because `clear` above already sends a message to the page that would stay in
  // `told`.
  [isSupported, shown, told] = [true, [], []];
});

test('settings are stored as they can be used', () => {
  // Without a stored row the defaults are read.
  db.exec('DELETE FROM notification_settings');
  assert.deepEqual(service.getSettings(), DEFAULT_SETTINGS);
  // In an object literal `__proto__` sets the prototype, so `approachingEnabled` is merely
  // inherited here and must not count.
  const { portfolioSize, ...saved } = service.saveSettings({
    enabled: false, nativeEnabled: 1, unknown: true,
    collectionBreakEven: { enabled: true, approachingPercent: 150, __proto__: { approachingEnabled: true } },
    newBestSeller: { metric: 'downloads', period: 'week' },
    assetMilestones: { earnings: '', downloads: Array.from({ length: 40 }, (_, index) => 40 - index) },
    revenueChange: { percentage: 5000, minimumAmount: -1, monthly: false },
    portfolioHealth: { thresholds: '5, 5, 150, many' },
    keywordVisibility: [80],
    agencyEarnings: { mode: '25', customAmount: '12.5' },
    portfolioSize: { step: -3, thresholds: [1] },
    lifetimeEarnings: { step: 0.001 },
    lifetimeDownloads: null,
  });
  assert.deepEqual(portfolioSize, { enabled: false, step: 1 });
  // Numbers out of range move to the nearest limit: 150 percent becomes 99, 5000 becomes 1000, -1
  // becomes 0. The thresholds `5, 5, 150, many` lose the duplicate and the word, and 150 becomes
  // 100. Of 40 descending thresholds the 30 smallest stay, so they are sorted before they are cut.
  // Unknown names are dropped, and `enabled` stays true although false was sent.
  assert.deepEqual(saved, {
    enabled: true, nativeEnabled: true,
    collectionBreakEven: { enabled: true, approachingEnabled: false, approachingPercent: 99 },
    newBestSeller: { enabled: false, metric: 'downloads', period: 'month' },
    assetMilestones: {
      enabled: false, earnings: [10, 50, 100, 500, 1000], downloads: Array.from({ length: 30 }, (_, index) => index + 1),
    },
    revenueChange: { enabled: false, monthly: false, halfYearly: true, percentage: 1000, minimumAmount: 0 },
    portfolioHealth: { enabled: false, thresholds: [5, 100] },
    keywordVisibility: { enabled: false, declinePercentage: 50 },
    agencyEarnings: { enabled: false, mode: 'always', customAmount: 12.5 },
    lifetimeEarnings: { enabled: false, step: 0.01 },
    lifetimeDownloads: { enabled: false, step: 10_000 },
  });
  assert.deepEqual(service.getSettings(), { ...saved, portfolioSize });

  // Zero gives 90, whereas 150 was cut to 99 above.
  assert.equal(service.saveSettings({ collectionBreakEven: { approachingPercent: 0 } }).collectionBreakEven.approachingPercent, 90);
  // Text that cannot be parsed must lead to the defaults and not to an error.
  db.exec("UPDATE notification_settings SET settings_json = '{broken'");
  assert.deepEqual(service.getSettings(), DEFAULT_SETTINGS);
});

test('the problem of an agency is told once a day for each step', () => {
  // The spaces around the step don't matter, as the repetition below shows. The third argument has
  // no effect on this step, which has a general text.
  const created = service.reportAgencyProblem('getty', ' online-scan ', 'Read later');
  assert.deepEqual(created, { created: true, nativeAttempted: false });
  told = [];
  assert.equal(service.reportAgencyProblem('getty', 'online-scan'), false);
  // A repetition doesn't make the page load its list again.
  assert.deepEqual(told, []);
  service.reportAgencyProblem('getty');
  // The two steps whose own message is shown, each under a title of its own.
  for (const [step, message, title] of [
    ['balance', 'Your balance is unread', 'Problem reading your balance at Getty / iStock'],
    ['earnings', '3 payments are missing', 'Problem reading the sales of Getty / iStock'],
  ] as const) {
    service.reportAgencyProblem('getty', step, message);
    assert.deepEqual([service.list().items[0]!.title, service.list().items[0]!.body], [title, message]);
  }
  // On the next day the same step is told again, which makes five: `online-scan` twice, `read`,
  // `balance` and `earnings`.
  time += DAY_MS;
  service.reportAgencyProblem('getty', 'online-scan');
  const { unread, items } = service.list();
  assert.deepEqual([unread, items.map(({ data }) => data.step)], [5, ['online-scan', 'earnings', 'balance', 'read', 'online-scan']]);
  assert.deepEqual([items[0]!.title, items[0]!.route], ['Problem reading the portfolio of Getty / iStock', 'help-support']);
});

test('an agency that fails while nobody is there is told of once, until it has worked again', () => {
  const login = { message: 'Please log in', needsLogin: true };
  const trouble = { message: 'No answer', needsLogin: false };
  const update = (problem?: typeof login) => {
    // Leaves just what this update creates in the list. The count of failures survives the
    // clearing, or the second `trouble` below could not be told.
    service.clear();
    service.noteUpdate('pond5', problem);
    return service.list().items.map(({ title, body }) => `${title}: ${body}`);
  };
  const [toldLogin, toldTrouble] = [[login], [trouble]].map(([problem]) => [`Pond5 could not be updated: ${problem!.message}`]);
  // The failures counted after each step are 1, 2, 3, 4, 0, then 2, 3, 0, 1, 0, 1, 2. A message
  // comes when the count reaches 2 from below; a missing login lifts it there at once, and a
  // success sets it back to 0.
  for (const [problem, expected] of [
    [trouble, []], [trouble, toldTrouble], [trouble, []], [login, []], [undefined, []],
    [login, toldLogin], [login, []], [undefined, []], [trouble, []], [undefined, []], [trouble, []], [login, toldLogin],
  ] as const) assert.deepEqual(update(problem), expected);

  // Pond5 leaves the loop with its message unread. Its success must mark that one as read, leave
  // the one of Getty alone and tell the page once.
  service.noteUpdate('getty', login);
  told = [];
  service.noteUpdate('pond5');
  assert.deepEqual(service.list().items.map(({ data, read }) => [data.agencyId, read]), [['getty', false], ['pond5', true]]);
  assert.deepEqual(told, [['notifications:changed']]);
});

test('the history is listed from the newest, and keeps when something was first read', () => {
  // One more than the longest list that can be asked for, so that the upper limit shows.
  for (let count = 0; count < 501; count += 1) service.test();
  // Zero counts as no limit given, a negative one becomes 1, a fraction is cut off and text is
  // read as a number. `unread` counts all 501, however few are listed.
  for (const [limit, listed] of [[undefined, 100], [0, 100], [-3, 1], [2.5, 2], ['7', 7], [1000, 500]]) {
    const { unread, items } = service.list({ limit });
    assert.deepEqual([unread, items.length], [501, listed], String(limit));
  }
  const [newest, second] = service.list().items;
  assert.ok(newest!.createdAt > second!.createdAt);

  told = [];
  const { unread, items } = service.markRead(second!.id);
  assert.deepEqual([unread, items[0]!.read, items[1]!.read, told], [500, false, true, [['notifications:changed']]]);
  const readAt = db.prepare('SELECT read_at FROM notifications WHERE id = ?').pluck();
  const firstReadAt = readAt.get(second!.id);
  // An empty id marks all the others too, but the one read before keeps its first time, although
  // the clock has moved on.
  assert.equal(service.markRead('').unread, 0);
  assert.equal(readAt.get(second!.id), firstReadAt);
  assert.ok(service.clear());
  assert.deepEqual(service.list(), { unread: 0, items: [] });
});

test('the desktop shows what the user wants to see there, and a click leads to its page', async () => {
  assert.deepEqual(service.test(), { stored: true, nativeSupported: true, nativeEnabled: false, nativeAttempted: false });
  service.saveSettings({ nativeEnabled: true });
  isSupported = false;
  // Wanted by the user but not offered by the system: the message is stored all the same, and
  // nothing is handed to the desktop.
  assert.deepEqual(service.test(), { stored: true, nativeSupported: false, nativeEnabled: true, nativeAttempted: false });
  assert.equal(shown.length, 0);
  isSupported = true;
  assert.equal(service.test().nativeAttempted, true);
  assert.deepEqual([shown.length, shown[0]!.title], [1, 'Test notification']);
  told = [];
  shown[0]!.onClick!();
  // The click returns no promise, so this lets the pending steps of restoring, showing and
  // focusing finish first.
  await new Promise(setImmediate);
  // Compared as sets, because the route is sent without waiting for the window and may come
  // between the other steps.
  assert.deepEqual(new Set(told.map(String)), new Set(['restore', 'show', 'focus', 'notifications:navigate,settings']));
  // All three tests were stored, and the click on the desktop message has not marked its
  // notification as read.
  assert.equal(service.list().unread, 3);
});
