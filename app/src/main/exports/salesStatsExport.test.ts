/*
 * Writes lists of payments that belong to no item as CSV and PDF, and checks the order of the
 * rows, the cells left empty and the file names. The time and the logo are passed in, so that the
 * names stay the same on any day and the logo comes from the source folder.
 */
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { test } from 'node:test';

import { setUserDataFolder } from '../../platform/userData.ts';
import type { SalesStats, UnattributedPayoutDetail } from '../../shared/salesStats.ts';
import { createTestFolder } from '../database/assetDb/testDatabase.ts';
import { createPayoutsFile } from './salesStatsExport.ts';

const LOGO = readFileSync(new URL('../../renderer/Media/dashboard/logo-mark-transparent.png', import.meta.url));
const NOW = new Date('2026-03-18T23:00:00Z');

/**
 * Holds the payments alone; the casts hide that all other figures are absent.
 */
function createStats(...payouts: Partial<UnattributedPayoutDetail>[]): SalesStats {
  return { unattributedDetails: payouts } as unknown as SalesStats;
}

// The payment without a date comes first. The others share a day, so agency and then category
// decide. The time of 23:30 is dropped, both in the cell and for the order: otherwise Free
// collection would not stand level with the rest of its day.
test('payments are written by day, agency and category', async () => {
  const { name, content } = await createPayoutsFile(createStats(
    { category: 'Prize', agencyName: 'Shutterstock', date: '2024-03-05', transactionId: 3, earnings: 0.5 },
    { category: 'Free collection', agencyName: 'Adobe Stock', date: '2024-03-05T23:30:00.000Z', transactionId: 2, earnings: 12.75, originalFilename: '=1+1' },
    { category: 'AI training', agencyName: 'Adobe Stock', date: '2024-03-05', transactionId: 1, earnings: 4, assetType: 'image' },
    { category: 'AI training', agencyName: 'Pond5', date: null, transactionId: 4, earnings: 1 },
  ), 'custom', 'csv', NOW);
  assert.equal(name, 'unattributed-payout-details-custom-2026-03-18.csv');
  assert.deepEqual(String(content).split('\r\n'), [
    '\ufeff"Category","Agency","Transaction ID","Sale date","Earnings USD","Transaction type","Product type","License type","Asset ID","Original filename","Asset type"',
    '"AI training","Pond5","4","","1","","","","","",""',
    '"AI training","Adobe Stock","1","2024-03-05","4","","","","","","image"',
    '"Free collection","Adobe Stock","2","2024-03-05","12.75","","","","","\'=1+1",""',
    '"Prize","Shutterstock","3","2024-03-05","0.5","","","","","",""',
  ]);
});

test('a list of any length prints, and a file name holds nothing of a path', async () => {
  setUserDataFolder(createTestFolder());
  // One row more than the 1500 that `printTable` puts into one part, so a second part is needed
  // there.
  const many = Array.from({ length: 1501 }, (_, index) => (
    { category: 'AI <b>training</b>', agencyName: 'Adobe Stock', date: '2024-03-05', transactionId: index, earnings: 1 }));
  const { name, content } = await createPayoutsFile(createStats(...many), '../ a/l\\l', 'pdf', NOW, () => LOGO);
  // Dots, slashes and the space are removed from the period, which leaves `all`. A blank period,
  // tested below, gives the same word.
  assert.equal(name, 'unattributed-payout-details-all-2026-03-18.pdf');
  assert.match((content as Buffer).toString('latin1'), /^%PDF-/);
  assert.equal((await createPayoutsFile(createStats(), ' ', 'csv', NOW)).name, 'unattributed-payout-details-all-2026-03-18.csv');
  // Missing figures are refused, while the empty list above still makes a file.
  await assert.rejects(createPayoutsFile(null, 'all', 'csv'), { message: 'Invalid unattributed payout export.' });
});
