import assert from 'node:assert/strict';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';

import { chooseAddresses } from './addresses.ts';

test('a development run replaces the addresses that its file names; a packaged run does not', t => {
  const folder = mkdtempSync(join(tmpdir(), 'addresses-'));
  t.after(() => rmSync(folder, { recursive: true }));
  const file = join(folder, 'addresses.json');
  writeFileSync(file, JSON.stringify({ agencies: { pond5: { main: 'http://pond5.localhost:8080' } } }));

  const replaced = chooseAddresses(file, false);
  assert.equal(replaced.agencies.pond5.main, 'http://pond5.localhost:8080');
  assert.equal(replaced.agencies.adobe.contributor, 'https://contributor.stock.adobe.com');
  assert.equal(chooseAddresses(file, true).agencies.pond5.main, 'https://www.pond5.com');
  assert.throws(() => chooseAddresses(join(folder, 'missing.json'), false), /missing\.json/);
});
