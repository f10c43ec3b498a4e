import assert from 'node:assert/strict';
import { beforeEach, test } from 'node:test';

import { createApi } from './pageApi.ts';
import type { Api } from './src/shared/api.ts';

type Listener = (...payload: unknown[]) => void;

let sent: unknown[][];
let listeners: Map<string, Set<Listener>>;
let reply: () => Promise<unknown>;
let api: Api;

beforeEach(() => {
  sent = [];
  listeners = new Map();
  reply = async () => 'reply';
  api = createApi({
    request(channel, ...args) {
      sent.push([channel, ...args]);
      return reply();
    },
    send: (channel, ...args) => void sent.push([channel, ...args]),
    subscribe(channel, listener) {
      const known = listeners.get(channel) ?? new Set();
      listeners.set(channel, known.add(listener));
      return () => void known.delete(listener);
    },
  });
});

function push(channel: string, ...payload: unknown[]): void {
  for (const listener of listeners.get(channel) ?? []) listener(...payload);
}

test('the page has its 93 members', () => {
  assert.equal(Object.keys(api).length, 93);
});

test('start-up reads are reported around the request, also when they fail', async () => {
  await api.copyText('untracked');
  assert.equal(await api.getAppState(), 'reply');
  reply = () => Promise.reject(new Error('no sales'));
  await assert.rejects(api.getSalesAnalytics({ period: 'year' }), { message: 'no sales' });
  assert.deepEqual(sent, [
    ['app:copy-text', 'untracked'],
    ['app:startup-request-start', 'startup-1'],
    ['app:get-state'],
    ['app:startup-request-finish', 'startup-1'],
    ['app:startup-request-start', 'startup-2'],
    ['sales:get-analytics', { period: 'year' }],
    ['app:startup-request-finish', 'startup-2'],
  ]);
});

test('after the preload nothing new is tracked, but open reads still report their end', async () => {
  const open = api.getDashboardData();
  api.finishStartupPreload();
  api.finishStartupPreload();
  await Promise.all([open, api.getAppInfo()]);
  assert.deepEqual(sent, [
    ['app:startup-request-start', 'startup-1'],
    ['dashboard:get-data'],
    ['app:startup-preload-finished'],
    ['app:get-info'],
    ['app:startup-request-finish', 'startup-1'],
  ]);
});

test('only the exact value true switches something on', async () => {
  await api.setDesktopWidgetVisible('yes' as never);
  await api.setGoalDashboardVisible(4, 1 as never);
  await api.setGoalDashboardVisible(4, true);
  await api.scrapeAgency('adobe');
  assert.deepEqual(sent, [
    ['desktop-widget:set-visible', false],
    ['goals:set-dashboard-visible', 4, false],
    ['goals:set-dashboard-visible', 4, true],
    ['agency:scrape', 'adobe', {}],
  ]);
});

test('ending a subscription leaves the others, also of the same callback', () => {
  const received: unknown[] = [];
  const callback = (route: string) => received.push(route);
  const end = api.onNotificationNavigate(callback);
  api.onNotificationNavigate(callback);
  push('notifications:navigate', 'goals');
  end();
  end();
  push('notifications:navigate', 'sales');
  assert.deepEqual(received, ['goals', 'goals', 'sales']);
});

test('callbacks get what they can use', () => {
  const received: unknown[] = [];
  api.onStartupProgress(pages => received.push(pages));
  push('app:startup-progress', 'not a list');
  api.onNotificationsChanged((...payload) => received.push(payload));
  push('notifications:changed', 'unexpected');
  assert.deepEqual(received, [[], []]);

  api.onUpdateAvailable(undefined as never)();
  assert.equal(listeners.has('app:update-available'), false);
});
