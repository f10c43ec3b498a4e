import assert from 'node:assert/strict';
import { test } from 'node:test';

import { type AgencySite, requireOwnAddress, requireSitePage } from './site.ts';
import { ChallengeError, SessionError } from './siteError.ts';

const site: AgencySite = { id: 'pond5', name: 'Pond5', origin: 'https://www.pond5.com' };

test('a page that another one names is opened at the site itself, or not at all', () => {
  for (const address of ['/artist/ada?a=1', 'http://www.pond5.com/artist/ada?a=1', 'https://pond5.com/artist/ada?a=1#top']) {
    assert.equal(requireOwnAddress(site, 'profile', address), 'https://www.pond5.com/artist/ada?a=1');
  }
  for (const address of ['//pond5.com.example/artist/ada', 'https://help.pond5.com/', 'javascript:alert(1)', 'https://']) {
    assert.throws(() => requireOwnAddress(site, 'profile', address), /outside of the site/);
  }
});

test('a signed-out visitor is recognised in every language', () => {
  const open = (path: string, status = 200, isBotCheck = false) => () => requireSitePage(
    { ...site, signedOutPath: '/' }, 'sales', new URL('/my-sales', site.origin), { address: site.origin + path, status, isBotCheck });
  for (const path of ['/', '/es', '/es/', '/login', '/es/login.php']) assert.throws(open(path), SessionError, path);
  assert.throws(open('/my-sales', 401), SessionError);
  assert.throws(open('/my-sales', 401, true), ChallengeError);
  for (const path of ['/my-sales', '/es/my-sales', '/es/logins']) assert.doesNotThrow(open(path), path);
});
