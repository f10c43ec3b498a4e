/*
 * Checks which manifests are accepted and with which error the others are refused. The first half
 * calls `validateManifest` directly with small changes to one valid manifest. The second half
 * fetches signed envelopes from a local test server, whose routes are replaced between reads to
 * bring about one fault at a time.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';

import { answer, redirect, startUpdateServer } from '../../../../tests/support/updateServer.ts';
import { fetchSignedManifest, validateManifest } from './manifest.ts';

/**
 * The size is the largest allowed, 3 GiB, so one byte more has to fail below.
 */
const artifact = { kind: 'dmg', url: 'https://updates.example/a.dmg', sha256: 'a'.repeat(64), size: 3 * 1024 ** 3 };
/**
 * Also at the limits: 4000 characters of notes, and a minimum version equal to the version itself.
 */
const valid = {
  schema: 1, product: 'brindlemark', channel: 'live', version: '1.1.0', minimumVersion: '1.1.0', notes: 'x'.repeat(4000),
  artifacts: { 'darwin-arm64': artifact },
};

test('a manifest at its limits passes as it is', () => {
  for (const changes of [{}, { notes: undefined }, { notes: '' }, { artifacts: {} }, { more: true }]) {
    const manifest = { ...valid, ...changes };
    // The very same object comes back, so unknown fields such as `more` are neither refused nor
    // removed.
    assert.equal(validateManifest(manifest), manifest);
  }
});

for (const [changes, message] of [
  [{ schema: '1' }, 'Unsupported manifest schema.'],
  [{ product: 'another' }, 'The manifest is for a different product.'],
  [{ channel: 'staging' }, 'The manifest is for a different release channel.'],
  [{ version: '1.1' }, 'Invalid version: 1.1'],
  [{ minimumVersion: undefined }, 'Invalid version: undefined'],
  [{ minimumVersion: '1.1.1' }, 'The minimum version is newer than the release version.'],
  [{ notes: 'x'.repeat(4001) }, 'The release notes are invalid.'],
  [{ notes: null }, 'The release notes are invalid.'],
  [{ artifacts: null }, 'No artifacts listed.'],
  [{ artifacts: { 'linux-ia32': artifact } }, 'Unknown platform key: linux-ia32'],
  [{ artifacts: { 'linux-x64': null } }, 'Unknown installer kind for linux-x64.'],
  [{ artifacts: { 'linux-x64': { ...artifact, kind: 'deb' } } }, 'Unknown installer kind for linux-x64.'],
  [{ artifacts: { 'linux-x64': { ...artifact, url: 'http://127.0.0.1/a' } } }, 'The download URL for linux-x64 must use HTTPS.'],
  [{ artifacts: { 'linux-x64': { ...artifact, sha256: 'A'.repeat(64) } } }, 'Invalid checksum for linux-x64.'],
  ...[0, -1, 1.5, '100', 3 * 1024 ** 3 + 1].map(size =>
    [{ artifacts: { 'linux-x64': { ...artifact, size } } }, 'Invalid size for linux-x64.'] as const),
] as const) {
  test(`a manifest with ${JSON.stringify(changes).slice(0, 160)} is refused`, () => {
    // Versions are refused by `parseVersion`, which has a code of its own. The other rules share
    // one code and differ by message.
    const code = message.startsWith('Invalid version') ? 'invalid-version' : 'invalid-manifest';
    assert.throws(() => validateManifest({ ...valid, ...changes }), { name: 'UpdateError', code, message });
  });
}

/**
 * `read` takes changes to the options, so each case names just what it varies.
 */
async function startServer(t: TestContext) {
  const server = await startUpdateServer(t);
  const read = (changes = {}) => fetchSignedManifest({
    url: server.manifestUrl, publicKey: server.publicKey, allowLocalhost: true, ...changes,
  });
  return { ...server, read };
}

test('only what the maker has signed is read', async t => {
  const { read, publish, routes, signEnvelope } = await startServer(t);
  publish({ version: '2.0.0', channel: 'staging' });
  assert.equal((await read({ channel: 'staging' })).version, '2.0.0');
  await assert.rejects(read(), { message: 'The manifest is for a different release channel.' });
  // A second server brings a well-formed key that did not sign this manifest. The text 'no key'
  // can't even be parsed, yet both end as a bad signature.
  const otherKey = (await startUpdateServer(t)).publicKey;
  for (const publicKey of [otherKey, 'no key']) await assert.rejects(read({ publicKey }), { code: 'bad-signature' });
  await assert.rejects(read({ publicKey: '' }), { code: 'not-configured' });

  // Each case spoils one thing in a sound envelope. A single space after the signed text is
  // enough, because the signature covers the exact text. The last two are signed properly, so they
  // get past the signature and fail on their content.
  const envelope = signEnvelope(JSON.stringify(valid));
  for (const [body, code] of [
    [{ ...envelope, manifest: `${envelope.manifest} ` }, 'bad-signature'],
    [{ ...envelope, signature: 'AAAA' }, 'bad-signature'],
    [{ ...envelope, algorithm: 'none' }, 'invalid-manifest'],
    [{ ...envelope, signature: undefined }, 'invalid-manifest'],
    [null, 'invalid-manifest'],
    [signEnvelope('{'), 'invalid-manifest'],
    [signEnvelope('null'), 'invalid-manifest'],
  ] as const) {
    routes['/latest.json'] = answer(JSON.stringify(body));
    await assert.rejects(read(), { name: 'UpdateError', code }, JSON.stringify(body));
  }
});

test('a manifest comes from an allowed address, in time and in a sensible size', async t => {
  const { read, routes, requests, signEnvelope, manifestUrl, port } = await startServer(t);
  await assert.rejects(read({ url: '' }), { code: 'not-configured' });
  await assert.rejects(read({ allowLocalhost: false }), { code: 'insecure-url', message: 'The update URL must use HTTPS.' });
  // Both addresses were refused before a request went out.
  assert.deepEqual(requests, []);

  const envelope = JSON.stringify(signEnvelope(JSON.stringify(valid)));
  // Spaces after JSON are legal, so padding reaches exactly 256 * 1024 = 262144 bytes without
  // spoiling the envelope. One more byte is too many.
  routes['/latest.json'] = answer(envelope.padEnd(262_144));
  assert.equal((await read()).version, '1.1.0');
  routes['/latest.json'] = answer(envelope.padEnd(262_145));
  await assert.rejects(read(), { message: 'The update manifest is too large.' });

  // This computer too, but not by one of the names that are allowed.
  routes['/latest.json'] = redirect(`http://0.0.0.0:${port}/elsewhere`);
  // The target serves a sound envelope, so its address alone can be the reason for the refusal.
  routes['/elsewhere'] = answer(envelope);
  await assert.rejects(read(), { code: 'insecure-url', message: 'The update URL redirected to a non-HTTPS address.' });

  // The answer begins but never ends, so the time limit has to strike while the body is being
  // read.
  routes['/latest.json'] = (_request, response) => void response.write(envelope.slice(0, 10));
  await assert.rejects(read({ timeoutMs: 200 }), { code: 'network', message: /^The update server could not be reached: / });
  await assert.rejects(read({ url: `${manifestUrl}.old` }), { message: 'The update server answered with status 404.' });
  // Depending on the client, the port is refused by the system or blocked beforehand. The message
  // carries the underlying cause in both cases.
  await assert.rejects(read({ url: 'http://127.0.0.1:1/' }), { code: 'network', message: /ECONNREFUSED|bad port/ });
});
