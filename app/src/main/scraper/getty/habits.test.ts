import assert from 'node:assert/strict';
import { mock, test } from 'node:test';

import {
  apologise, breakStatements, halveBatches, halveStatements, holdBackStatements, reissueStatements,
} from '../../../../../tests/sites/gettyHabits.ts';
import { CONTRACTS, listPublicItems } from '../../../../../tests/sites/records/getty.ts';
import { startRefreshes } from '../../../../../tests/support/agencyRefresh.ts';
import type { ScrapeSuccess } from '../../../shared/agencies.ts';

const { site, signIn, refresh, passDays, read } = await startRefreshes('getty', {
  since: '2025-10-15', now: Date.parse('2026-02-08T09:00Z'), filesPerWeek: 25, salesPerFile: 4,
});
let endApology = (): void => {};
const { getDatabase } = await import('../../database/assetDatabase.ts');
const { assertSalesAsRecorded } = await import('../../../../../tests/support/history.ts');

for (const method of ['log', 'warn', 'error'] as const) mock.method(console, method, () => {});

/** Refreshes, and expects no message: the user need not hear of any of these habits. */
async function refreshInSilence(): Promise<ScrapeSuccess> {
  const result = (await refresh()) as ScrapeSuccess;
  assert.deepEqual([result.success, result.message], [true, undefined]);
  return result;
}

/** The months whose statements the last refresh has asked for. */
function listAskedMonths(): string[] {
  const months = site.requests.map(({ form }) => form.get('Months') && `${form.get('Years')}-${form.get('Months')}`);
  return [...new Set(months.filter(month => month !== null))];
}

test('what came in part is read again the next day: batches, and public items after a page that was refused', async () => {
  const countMissing = () => [
    site.contributor.getAccount('getty').items.length - (read('SELECT COUNT(*) FROM agency_submissions') as number),
    listPublicItems(site).length - (read("SELECT COUNT(*) FROM assets WHERE status = 'online'") as number),
  ];
  await signIn();
  endApology = apologise(site);
  const end = halveBatches(site);
  site.trouble = ({ query }) => (query.get('page') === '2' ? { kind: 'status', status: 429 } : null);
  await refreshInSilence();
  assert.ok(countMissing().every(count => count > 0));

  end();
  site.trouble = null;
  passDays(1);
  await refreshInSilence();
  assert.deepEqual(countMissing(), [0, 0]);
});

test('a first import that was shown no statement goes on when the site shows them, and that is no news', async () => {
  const months = listAskedMonths();
  assert.equal(months.length, 12);
  const asked: string[][] = [];
  for (let day = 3; day <= 5; day += 1) {
    passDays(1);
    const { notificationBaselineOnly } = await refreshInSilence();
    assert.equal(notificationBaselineOnly, false, 'other agencies may have news');
    asked.push(listAskedMonths());
  }
  assert.deepEqual(asked, [months, months, []]);

  endApology();
  const end = breakStatements(site, '2025-12');
  passDays(6);
  const { message, notificationBaselineOnly } = (await refresh()) as ScrapeSuccess;
  assert.match(message!, /could not be read: December 2025\./);
  assert.equal(notificationBaselineOnly, true);
  end();
  await refreshInSilence();
  assert.deepEqual(listAskedMonths(), ['2025-12']);
  assertSalesAsRecorded('getty', site);
});

test('the statement of a contract that comes after that of another one is read as soon as it is out', async () => {
  passDays(25);
  const end = holdBackStatements(site, '2026-02', CONTRACTS.video);
  await refreshInSilence();
  end();
  passDays(2);
  await refreshInSilence();
  assertSalesAsRecorded('getty', site);
});

test('a statement that is issued again replaces the one before, but not half of one that comes once', async () => {
  const readMonths = () => getDatabase().prepare<[], [string, number, number]>(`
    SELECT SUBSTR(sale_date, 1, 7) AS month, COUNT(*), SUM(transaction_key GLOB '*-R*') FROM earnings
    WHERE month < '2026-03' GROUP BY month`).raw().all();
  const before = readMonths();
  passDays(29);
  reissueStatements(site, '2026-02');
  const end = halveStatements(site, '2026-01');
  site.onRequest = ({ form }) => {
    const isLast = form.get('contractId') === CONTRACTS.video && form.get('exportFormat') === 'ctsv';
    if (isLast && form.get('Months') === '01') end();
  };
  await refreshInSilence();
  const [[, count]] = before.slice(-1) as [[string, number, number]];
  assert.deepEqual(readMonths(), [...before.slice(0, -1), ['2026-02', count - 2, count - 2]]);
});
