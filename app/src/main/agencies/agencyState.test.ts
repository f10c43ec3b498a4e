import assert from 'node:assert/strict';
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, mock, test } from 'node:test';

import { application } from '../../platform/index.ts';
import { setUserDataFolder } from '../../platform/userData.ts';

const folder = mkdtempSync(join(tmpdir(), 'agency-state-'));
after(() => rmSync(folder, { recursive: true }));
setUserDataFolder(folder);
const stateFile = join(folder, 'agency-state.json');

const { getAgencies, getAgency } = await import('./agencies.ts');
const {
  createDefaultAgencyState, createInitialRuntimeState, getAgencyState, getRuntimeState, hasLostState, updateAgencyState,
} = await import('./agencyState.ts');

const agencyIds = ['adobe', 'pond5', 'depositphotos', 'shutterstock', 'dreamstime', 'getty'];

test('the agencies keep their order, and unknown ones are refused', () => {
  assert.deepEqual(Object.keys(getAgencies()), agencyIds);
  assert.deepEqual(Object.keys(getRuntimeState()), agencyIds);
  assert.throws(() => getAgency('toString'), { message: 'Unknown agency: toString' });
  assert.throws(() => getAgencyState('toString'), { message: 'Unknown agency state: toString' });
});

test('a change reaches every holder and the file, which holds all agencies', () => {
  const held = getRuntimeState().getty;
  updateAgencyState('getty', { enabled: true, lastError: { step: 'login', found: 'form' } });
  updateAgencyState('getty', { lastError: null });
  assert.deepEqual(held, { ...createDefaultAgencyState(), enabled: true, lastError: null });
  assert.deepEqual(JSON.parse(readFileSync(stateFile, 'utf8')), getRuntimeState());
  assert.deepEqual(readdirSync(folder), ['agency-state.json']);
});

test('what goes wrong while the application is ending is not kept', t => {
  const before = readFileSync(stateFile, 'utf8');
  t.mock.method(application, 'isQuitting', () => true);
  updateAgencyState('adobe', { status: 'error' });
  assert.equal(readFileSync(stateFile, 'utf8'), before);
});

test('a saved state fills in over the defaults; agencies without a row vanish', () => {
  writeFileSync(stateFile, JSON.stringify({
    adobe: { enabled: true, note: 'kept' }, closed: { enabled: true }, getty: { enabled: true, status: 'checking' },
  }));
  const state = createInitialRuntimeState();
  assert.deepEqual(Object.keys(state), agencyIds);
  assert.deepEqual(state.adobe, { ...createDefaultAgencyState(), enabled: true, note: 'kept' });
  assert.deepEqual(state.pond5, createDefaultAgencyState());
  assert.equal(state.getty.status, 'loggedIn', 'a check that was cut off says nothing against the session');
});

test('a broken file gives the defaults and says so', () => {
  const log = mock.method(console, 'error', () => {});
  writeFileSync(stateFile, '{"adobe": {');
  assert.equal(hasLostState(), false);
  assert.deepEqual(createInitialRuntimeState().adobe, createDefaultAgencyState());
  assert.equal(hasLostState(), true);
  assert.equal(log.mock.calls[0]?.arguments[0], 'Failed to load agency state:');
  log.mock.restore();
});
