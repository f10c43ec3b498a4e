/*
 * Saves a contributor's history into a test database at successive moments and compares every
 * agency with its books each time.
 */
import { test } from 'node:test';

import { openTestDatabase } from '../../app/src/main/database/assetDb/testDatabase.ts';
import { AGENCY_ORDER } from '../../app/src/shared/agencies.ts';
import { createContributor } from '../sites/contributor.ts';
import { assertBooked, saveHistory } from './history.ts';

openTestDatabase();

test('what the contributor has booked is stored to the cent, and two weeks later so is the rest', async () => {
  // The repeated moment shows that saving again adds nothing; the last lets Getty's February
  // count.
  for (const now of ['2026-02-20T09:30Z', '2026-02-20T09:30Z', '2026-03-16T18:00Z']) {
    const contributor = createContributor({ since: '2024-06-01', now: Date.parse(now) });
    await saveHistory(contributor);
    for (const agencyId of AGENCY_ORDER) assertBooked(agencyId, contributor);
  }
});
