/*
 * Checks which source `updateConfig` takes its settings from. For a packaged build the manifest's
 * address must follow from server and channel alone, while a development run gets it from the
 * environment. The packaged cases pass the filled `env` too, so that any influence of it would
 * show.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';

import { updateConfig } from './config.ts';

const env = {
  BRINDLEMARK_UPDATE_URL: 'http://localhost:1/latest.json',
  BRINDLEMARK_UPDATE_PUBLIC_KEY: 'a key',
  BRINDLEMARK_UPDATE_CURRENT_VERSION: '0.9.0',
};
const server = 'https://updates.example';

test('a packaged build takes nothing from its environment', () => {
  const fromEnvironment = updateConfig({ env, isPackaged: true, server });
  assert.deepEqual(fromEnvironment, updateConfig({ env: {}, isPackaged: true, server }));
  assert.equal(fromEnvironment.manifestUrl, 'https://updates.example/updates/brindlemark/latest.json');
  assert.equal(fromEnvironment.allowLocalhost, false);
});

test('a development run checks only the server that it is told', () => {
  const { BRINDLEMARK_UPDATE_URL: manifestUrl, ...rest } = env;
  assert.deepEqual(updateConfig({ env, server }), {
    channel: 'live', manifestUrl, publicKey: 'a key', allowLocalhost: true, currentVersionOverride: '0.9.0',
  });
  // Without the manifest's address the remaining variables count for nothing: neither their key
  // nor their version is taken over.
  const { publicKey, ...untold } = updateConfig({ env: rest, server });
  assert.deepEqual(untold, { channel: 'live', manifestUrl: '', allowLocalhost: false, currentVersionOverride: '' });
  assert.notEqual(publicKey, 'a key');
});

test('without an update server no check runs', () => {
  assert.equal(updateConfig({ env, isPackaged: true, server: '' }).manifestUrl, '');
});

// A capital letter, a slash or an empty name fails the channel's pattern; the channel then becomes
// 'live', whose manifest lies in no folder of its own.
for (const [channel, path] of [
  ['staging-2', 'staging-2/latest.json'],
  ['Beta', 'latest.json'],
  ['staging/x', 'latest.json'],
  ['', 'latest.json'],
] as const) {
  test(`the channel "${channel}" reads ${path}`, () => {
    const { manifestUrl } = updateConfig({ env, isPackaged: true, channel, server });
    assert.equal(manifestUrl, `https://updates.example/updates/brindlemark/${path}`);
  });
}
