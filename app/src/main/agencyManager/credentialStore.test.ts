import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, beforeEach, test } from 'node:test';

import { secretStorage } from '../../platform/secretStorage.ts';
import { setUserDataFolder } from '../../platform/userData.ts';
import {
  deleteCredentials, getCredentialSummary, getCredentials, getVainLogins, saveCredentials, setVainLogins,
} from './credentialStore.ts';

const folder = mkdtempSync(join(tmpdir(), 'brindlemark-credentials-'));
const file = join(folder, 'agency-credentials.json');
const skip = !(await secretStorage.isAvailable()) && 'needs a key ring';
setUserDataFolder(folder);
beforeEach(() => writeFileSync(file, '[]'));
after(() => rmSync(folder, { recursive: true }));

const read = () => JSON.parse(readFileSync(file, 'utf8'));

test('details come back as they were typed, and the file does not show the password', { skip }, async () => {
  await Promise.all([saveCredentials('pond5', ' ada ', ' open "sesame" '), saveCredentials('getty', 'bob', 'hush')]);

  assert.deepEqual(await getCredentials('pond5'), { username: 'ada', password: ' open "sesame" ' });
  assert.deepEqual(await getCredentials('getty'), { username: 'bob', password: 'hush' });
  assert.deepEqual(getCredentialSummary('pond5'), { hasCredentials: true, username: 'ada' });
  assert.doesNotMatch(readFileSync(file, 'latin1'), /sesame|hush/);
  assert.doesNotMatch(Buffer.from(read().getty.password, 'base64').toString('latin1'), /hush/);
  if (process.platform !== 'win32') assert.equal(statSync(file).mode & 0o777, 0o600);
  assert.deepEqual(readdirSync(folder), ['agency-credentials.json']);

  setVainLogins('pond5', 2);
  assert.deepEqual([getVainLogins('pond5'), getVainLogins('getty')], [2, 0]);
  await saveCredentials('pond5', 'ada', 'new');
  assert.equal(getVainLogins('pond5'), 0);
});

test('deleting and refused saves leave everything else in the file alone', { skip }, async () => {
  writeFileSync(file, '{ "getty": { "username": "bob", "password": "AAAA" }, "later": 1 }');
  const untouched = readFileSync(file, 'utf8');
  deleteCredentials('pond5');
  await assert.rejects(saveCredentials('getty', '  ', 'x'), { message: 'Username and password are required.' });
  await assert.rejects(saveCredentials('getty', 'bob', ''), { message: 'Username and password are required.' });
  assert.equal(readFileSync(file, 'utf8'), untouched);

  deleteCredentials('getty');
  assert.deepEqual(read(), { later: 1 });
});

test('details that the agency has refused stay refused until the user has logged in', () => {
  writeFileSync(file, '{ "getty": { "username": "bob", "password": "AAAA", "refused": true } }');
  assert.equal(getVainLogins('getty'), Infinity);
  setVainLogins('getty', 0);
  assert.equal(getVainLogins('getty'), 0);
});

test('a password that cannot be decrypted counts as saved but is not given out', { skip }, async () => {
  writeFileSync(file, '{ "getty": { "username": "bob", "password": "AAAA" } }');
  assert.equal(await getCredentials('getty'), null);
  assert.deepEqual(getCredentialSummary('getty'), { hasCredentials: true, username: 'bob' });
  assert.deepEqual(getCredentialSummary('pond5'), { hasCredentials: false, username: '' });
});

test('what cannot be read now is neither replaced nor reported as deleted', { skip }, async () => {
  rmSync(file);
  mkdirSync(file);
  assert.deepEqual(getCredentialSummary('getty'), { hasCredentials: false, username: '' });
  assert.throws(() => deleteCredentials('getty'), { code: 'EISDIR' });
  await assert.rejects(saveCredentials('getty', 'bob', 'hush'), { code: 'EISDIR', syscall: 'read' });
  rmSync(file, { recursive: true });
});
