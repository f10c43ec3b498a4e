import assert from 'node:assert/strict';
import { test } from 'node:test';

import { openTestDatabase } from '../../app/src/main/database/assetDb/testDatabase.ts';
import { AGENCY_ORDER } from '../../app/src/shared/agencies.ts';
import { type Contributor, createContributor, getStage } from '../sites/contributor.ts';
import { saveHistory } from './history.ts';

const db = openTestDatabase();

function assertAllStored({ getAccount, now }: Contributor): void {
  const read = (sql: string, agencyId: string): unknown => db.prepare(sql).pluck().get(agencyId);
  // Getty's statement of a month comes out in the middle of the next one.
  const [thisMonth] = new Date(now).toISOString().split(/-\d\dT/);
  for (const agencyId of AGENCY_ORDER) {
    const { items, sales, payments, payouts } = getAccount(agencyId);
    const booked = [...sales, ...payments]
      .filter(({ time }) => agencyId !== 'getty' || !new Date(time).toISOString().startsWith(thisMonth!));
    const cents = booked.reduce((sum, { amount }) => sum + Math.round(amount * 100), 0);
    const statementRows = booked.length + (agencyId === 'pond5' ? payouts.length : 0);
    const online = items.filter(item => getStage(item, now) === 'online').length;

    assert.equal(read('SELECT COUNT(*) FROM earnings WHERE agency_id = ?', agencyId), statementRows, agencyId);
    const stored = read('SELECT ROUND(SUM(earnings_amount_original) * 100) FROM earnings WHERE agency_id = ?', agencyId);
    assert.equal(stored, cents, agencyId);
    const countItems = "SELECT COUNT(*) FROM assets WHERE agency_id = ? AND source_id NOT LIKE '\\_\\_%' ESCAPE '\\'";
    assert.equal(read(countItems, agencyId), online, agencyId);
    assert.equal(read('SELECT COUNT(*) FROM assets WHERE agency_id = ? AND normalization_version IS NULL', agencyId), 0);
    assert.equal(read('SELECT COUNT(*) FROM earnings WHERE agency_id = ? AND normalization_version IS NULL', agencyId), 0);
  }
}

test('what the contributor has booked is stored to the cent, and two weeks later so is the rest', async () => {
  for (const now of ['2026-02-20T09:30Z', '2026-02-20T09:30Z', '2026-03-16T18:00Z']) {
    const contributor = createContributor({ since: '2024-06-01', now: Date.parse(now) });
    await saveHistory(contributor);
    assertAllStored(contributor);
  }
});
