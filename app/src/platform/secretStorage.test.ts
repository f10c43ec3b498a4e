import assert from 'node:assert/strict';
import { spawnSync } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';

const hasKeyRing = ['dbus-run-session', 'gnome-keyring-daemon'].every(program => {
  return spawnSync(program, ['--version']).status === 0;
});

/** Runs one process of the application beside a key ring of the test's own, which a wrong password leaves locked. */
function runBesideKeyRing(folder: string, password: string, script: string): string {
  const program = `import { secretStorage } from ${JSON.stringify(new URL('secretStorage.ts', import.meta.url).href)}; ${script}`;
  const unlock = `printf ${password} | gnome-keyring-daemon --unlock --components=secrets >/dev/null; exec "$@"`;
  const application = [process.execPath, '--input-type=module', '-e', program];
  const { DISPLAY, ...env } = process.env;
  const { stdout, stderr } = spawnSync('dbus-run-session', ['--', 'sh', '-c', unlock, 'sh', ...application], {
    env: { ...env, XDG_DATA_HOME: folder },
    encoding: 'utf8',
    timeout: 30_000,
  });
  return stdout.trim() || stderr;
}

test('secrets outlast the process, and a locked key ring refuses without losing the key', { skip: !hasKeyRing && 'needs dbus and gnome-keyring' }, t => {
  const folder = mkdtempSync(join(tmpdir(), 'brindlemark-keyring-'));
  t.after(() => rmSync(folder, { recursive: true }));

  // Two first uses at once: both must end up with the one key that is kept.
  const encrypted = JSON.parse(runBesideKeyRing(folder, 'right', `
    const secrets = await Promise.all([secretStorage.encrypt('pässword'), secretStorage.encrypt('')]);
    console.log(JSON.stringify(secrets.map(secret => secret.toString('hex'))));
  `)) as [string, string];

  assert.equal(runBesideKeyRing(folder, 'wrong', `
    console.log(await secretStorage.isAvailable(), await secretStorage.encrypt('x').catch(() => 'refused'));
  `), 'false refused');

  const decrypted = runBesideKeyRing(folder, 'right', `
    const decrypt = hex => secretStorage.decrypt(Buffer.from(hex, 'hex')).catch(() => 'refused');
    const [text, empty] = ${JSON.stringify(encrypted)};
    const changed = text.slice(0, -1) + (text.endsWith('0') ? '1' : '0');
    console.log(JSON.stringify([await decrypt(text), await decrypt(empty), await decrypt(changed), await decrypt('00')]));
  `);
  assert.deepEqual(JSON.parse(decrypted), ['pässword', '', 'refused', 'refused']);
});
