import assert from 'node:assert/strict';
import { test } from 'node:test';
import { appState } from './state.ts';
import { formatDateTime, getStatusClass, t, translateStatus } from './translations.ts';

appState.translations = {
  updates: { availableNotice: 'Version {version} is available, {name}. {version}!' },
  session: { loggedIn: 'Logged in', unknown: 'Not checked' },
};

test('a text is found by its dotted key and its placeholders are filled', () => {
  assert.equal(t('updates.availableNotice', { version: '$&2', other: 1 }), 'Version $&2 is available, {name}. $&2!');
  for (const key of ['updates', 'updates.none', 'updates.availableNotice.more', 'toString']) assert.equal(t(key), key);
});

test('an unknown agency status reads as not checked', () => {
  assert.deepEqual(['loggedIn', 'paused'].map(status => translateStatus({ status })), ['Logged in', 'Not checked']);
  assert.deepEqual(['loggedIn', 'constructor'].map(getStatusClass), ['status-logged-in', 'status-unknown']);
});

test('dates follow the interface language', () => {
  appState.currentLanguage = 'de';
  assert.equal(formatDateTime('2026-03-07T12:00:00'), '07.03.2026, 12:00');
  appState.currentLanguage = 'en';
  assert.equal(formatDateTime('2026-03-07T12:00:00'), '7 Mar 2026, 12:00');
  assert.deepEqual(['', null, 'soon'].map(formatDateTime), ['—', '—', 'soon']);
});
