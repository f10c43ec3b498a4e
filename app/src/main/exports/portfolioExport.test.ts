import assert from 'node:assert/strict';
import { test } from 'node:test';

import type { RuntimeState } from '../../shared/agencies.ts';
import { exportAllUniquePortfolio } from './portfolioExport.ts';

test('the unique files of those agencies are exported that are connected, also without a login', async () => {
  const state = {
    pond5: { enabled: true, status: 'loggedIn' },
    adobe: { enabled: true, status: 'loggedOut' },
    getty: { enabled: false, status: 'loggedIn' },
    dreamstime: { enabled: true, status: 'loggedIn' },
  } as RuntimeState;
  const createUniqueFile = async (agencyIds: unknown) => { throw new Error(String(agencyIds)); };
  // A dialog, for which the window is missing here, opens only when the file could be made.
  await assert.rejects(exportAllUniquePortfolio(null as never, { createUniqueFile } as never, state), /^Error: pond5,adobe,dreamstime$/);
});
