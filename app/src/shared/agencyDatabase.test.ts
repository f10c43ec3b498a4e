import assert from 'node:assert/strict';
import { test } from 'node:test';

import { getLastUpdate, hasAgencyDatabase } from './agencyDatabase.ts';

const TIME = '2026-01-02T03:04:05.678Z';

for (const [agency, lastUpdate] of [
  [{ lastUpdate: TIME, lastSync: 'never' }, TIME],
  [{ lastUpdate: null, lastSync: 'never' }, null],
  [{ lastUpdate: null, lastSync: TIME }, TIME],
  [{ lastSyncAt: TIME, lastSync: 'never' }, TIME],
  [{ lastUpdate: 'NEVER', lastSync: TIME }, null],
  [{ lastUpdate: 'soon', lastSync: TIME }, null],
  [{ lastUpdate: '12', lastSync: TIME }, null],
  [{ lastUpdate: '', lastSync: TIME }, null],
  [undefined, null],
] as const) {
  test(`the last update of ${JSON.stringify(agency)} is ${lastUpdate}`, () => {
    assert.equal(getLastUpdate(agency), lastUpdate);
    assert.equal(hasAgencyDatabase(agency), lastUpdate !== null);
  });
}
