/*
 * Tests how versions are ordered and parsed: pairs in rising order, spellings that count as equal,
 * and texts that must be refused.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';

import { compareVersions, parseVersion } from './versions.ts';

// Both directions are tested for each pair. Capitals sort before small letters, so `RC` is below
// `beta`, and `rc1` is compared as text, not as `rc` with a number.
for (const [lower, higher] of [
  ['1.9.9', '1.10.0'],
  ['1.2.3-alpha', '1.2.3'],
  ['1.2.3-alpha', '1.2.3-alpha.1'],
  ['1.2.3-alpha.1', '1.2.3-alpha.beta'],
  ['1.2.3-2', '1.2.3-10'],
  ['1.2.3-RC', '1.2.3-beta'],
  ['1.2.3-rc', '1.2.3-rc1'],
] as const) {
  test(`${lower} is lower than ${higher}`, () => {
    assert.equal(compareVersions(lower, higher), -1);
    assert.equal(compareVersions(higher, lower), 1);
  });
}

test('build metadata, leading zeros and white space around a version don\'t count', () => {
  for (const same of ['1.2.3+build.7', '01.2.03', ' 1.2.3\n']) assert.equal(compareVersions(same, '1.2.3'), 0, same);
});

test('what is no version is refused', () => {
  for (const text of ['1.2', 'v1.2.3', '1.2.3-', '1.2.3+', '1.2.3/../x', '', undefined]) {
    assert.throws(() => parseVersion(text), { code: 'invalid-version', message: `Invalid version: ${text}` });
  }
});
