import assert from 'node:assert/strict';
import { mock, test } from 'node:test';
import { inspect } from 'node:util';

import { type Item, getStage } from '../../../../../tests/sites/contributor.ts';
import { rewriteText } from '../../../../../tests/sites/habits/habit.ts';
import { PRIVATE_TEXTS, createGettyRecords, getPublicPath, listPublicItems } from '../../../../../tests/sites/records/getty.ts';
import { page, redirect, type Route, type SiteRequest, type Trouble } from '../../../../../tests/sites/site.ts';
import { startRefreshes } from '../../../../../tests/support/agencyRefresh.ts';
import { assertUpdated } from '../../../../../tests/support/assertUpdated.ts';
import type { ScrapeSuccess } from '../../../shared/agencies.ts';
import { systemClock } from '../../common/clock.ts';

// The half-finished import of this day has to go on when the days of new statements are over.
const { site, signIn, openWindow, refresh, passDays, read } = await startRefreshes('getty', {
  since: '2025-11-01', now: Date.parse('2026-03-16T09:00Z'), filesPerWeek: 25, salesPerFile: 4,
});
const { getAccountSummary } = await import('./accountSummary.ts');
const { getGettyBatchAssetDetails } = await import('./batchList.ts');
const { getAgency } = await import('../../agencies/agencies.ts');
const { createScrapeWindow } = await import('../../agencyManager/agencyWindows.ts');
const { scrapeGettyUnlocked } = await import('../../agencyManager/gettyRun.ts');
const { updateAgencyState } = await import('../../agencies/agencyState.ts');
const { getDatabase } = await import('../../database/assetDatabase.ts');
const { assertStoredAsRecorded } = await import('../../../../../tests/support/history.ts');

const hurriedClock = { ...systemClock, sleep: (ms: number) => systemClock.sleep(ms / site.speed) };
const TEAM_PURCHASE = Date.parse('2026-01-20T12:00Z');

const output: unknown[] = [];
for (const method of ['log', 'warn', 'error'] as const) {
  mock.method(console, method, (...values: unknown[]) => void output.push(...values));
}

/** The months whose statements were asked for. */
function readMonths(): string[] {
  const months = site.requests.map(({ form }) => form.get('Months') && `${form.get('Years')}-${form.get('Months')}`);
  return [...new Set(months.filter(month => month !== null))];
}

/** A team buys two items at once, one of them three times: all of it stands on one invoice. */
function sellToTeam(): void {
  const { sales, items } = site.contributor.getAccount('getty');
  const [first, second] = items.filter(item => getStage(item, TEAM_PURCHASE) === 'online') as [Item, Item];
  const bought = [first, second, first, first].map(item => ({ ...sales[0]!, item, time: TEAM_PURCHASE }));
  sales.splice(sales.findIndex(({ time }) => time < TEAM_PURCHASE), 0, ...bought);
}

test('a first import that stops in the middle goes on, also on a later day, and every sale is there once', async () => {
  sellToTeam();
  await signIn();
  // The contributor site's menu is there for everybody, below a notice.
  site.hosts.contributor!['/'] = () => page('Contributor home', `
    <a href="/news">Account Management is closed on Sunday</a> <a href="/account">Account Management</a>`);
  site.onRequest = ({ form }) => {
    if (form.get('Months') === '01') site.expireSessions();
  };
  const { success, message } = await refresh({ isUnattended: true });
  assert.deepEqual([success, message], [
    false, 'Getty / iStock asks for a new login. Update again, and log in if a window asks you to.',
  ]);

  // The session ends once more, but now the contributor site still knows its visitor.
  site.onRequest = ({ form }) => {
    if (form.get('Months') !== '12') return;
    site.expireSessions();
    site.onRequest = ({ path }) => { site.knowsVisitors = path === '/contribute/batches'; };
  };
  passDays(12);
  sellToTeam();
  await signIn();
  site.trouble = { kind: 'status', status: 503, path: '/api/submission/v1/submission_batches', times: 1 };
  const { data: _, state: __, ...result } = (await refresh()) as ScrapeSuccess;
  assert.deepEqual(result, {
    success: true, agencyId: 'getty', statusOnly: false, notificationBaselineOnly: true, warnings: [],
  });
  site.onRequest = () => {};
  assert.equal(readMonths()[0], '2026-01');
  assertStoredAsRecorded('getty', site);
});

test('nothing of the account that is nobody’s business stands in a table, a log or a report', () => {
  const records = ['account_summary_snapshots', 'portfolio_snapshots', 'assets', 'earnings', 'agency_submissions']
    .flatMap(table => getDatabase().prepare<[], string>(`SELECT raw_json FROM ${table}`).pluck().all());
  const texts = [
    ...records, read('SELECT group_concat(value) FROM agency_run_state'),
    inspect(output, { depth: 9, maxArrayLength: null, maxStringLength: null }),
  ].join('\n');
  assert.ok(site.requests.some(({ form }) => form.get('__RequestVerificationToken') === PRIVATE_TEXTS.token));
  for (const text of Object.values(PRIVATE_TEXTS)) assert.equal(texts.includes(text), false, text);
});

test('on the same day only the uploads are looked at, and only their list when nothing has changed', async () => {
  const { statusOnly, data } = (await refresh()) as ScrapeSuccess;
  assert.deepEqual([statusOnly, data!.portfolio], [true, null]);
  assert.deepEqual(site.requests.map(({ path }) => path).filter(path => path.startsWith('/api/submission')), [
    '/api/submission/v1/submission_batches',
  ]);
  assert.deepEqual([...new Set(site.requests.map(({ host }) => host))], ['contributor']);
});

test('after a login even a run that only reads uploads looks whose account it is', async () => {
  const host = Object.values(site.hosts).find(routes => '/Account/Profile' in routes)!;
  const profile = host['/Account/Profile']!;
  host['/Account/Profile'] = rewriteText(/6120044/, '77')(profile);
  updateAgencyState('getty', { isAccountKnown: false });
  const { success, message } = await refresh();
  assert.equal(success, false);
  assert.match(message!, /^You are logged in to Getty \/ iStock as .*\b77\b.*, but the stored sales are those of .*\b6120044\b/);
  assert.equal(site.requests.some(({ path }) => path.startsWith('/api/submission')), false);

  host['/Account/Profile'] = profile;
  assertUpdated(await refresh());
  assert.equal(site.requests.some(({ path }) => path.startsWith('/portfolio')), false, 'the public site can be out of order');
  assert.equal(site.requests.some(({ path }) => path.startsWith('/api/submission')), true);
});

test('a month later, new items and the statements that can have changed are read', async () => {
  passDays(28);
  sellToTeam();
  // The account site fails once, on the way to a new session there.
  site.trouble = { kind: 'status', status: 503, path: '/Account', times: 1 };
  // The session there ends while statements are read.
  const hosts = site.hosts.accountManagement!;
  const royalties = hosts['POST /Reports/Royalties']!;
  hosts['POST /Reports/Royalties'] = () => {
    hosts['POST /Reports/Royalties'] = royalties;
    return redirect('/Account/Login');
  };
  const { data } = (await refresh()) as ScrapeSuccess;
  assert.deepEqual(data!.publicScan, { run: true, reason: 'count-increased' });
  // After them comes what the site can have kept back in the first import.
  assert.deepEqual(readMonths().slice(0, 4), ['2026-03', '2026-02', '2026-01', '2025-12']);
  assert.equal(read("SELECT value FROM agency_run_state WHERE key = 'latest_statement'"), '2026-03');
});

test('a sold item that neither site lists comes from its public page', async () => {
  const { sales } = site.contributor.getAccount('getty');
  const { item } = sales.at(-1)!;
  for (const table of ['assets', 'agency_submissions']) {
    getDatabase().prepare(`DELETE FROM ${table} WHERE source_id = ?`).run(String(item.id));
  }
  passDays(1);
  getDatabase().exec('UPDATE earnings SET earnings_usd = NULL, normalization_version = NULL');
  const unbooked: unknown[] = [];
  site.onRequest = ({ path }) => {
    if (/^\/(photo|video)\//.test(path)) unbooked.push(read('SELECT COUNT(*) FROM earnings WHERE earnings_usd IS NULL'));
  };
  // Without a new statement or a login, the account's own site is not needed.
  site.trouble = { kind: 'status', status: 503, path: '/Account' };
  assertUpdated(await refresh());
  site.trouble = null;
  site.onRequest = () => {};
  assert.deepEqual([...new Set(unbooked)], [0], 'the application can be closed during the search');
  const columns = `SELECT json_array(title, original_filename, public_url) FROM assets WHERE source_id = '${item.id}'`;
  assert.deepEqual(JSON.parse(read(columns) as string), [
    item.file.title, item.file.name, site.getOrigin('public') + getPublicPath(item),
  ]);
});

test('a public scan that fell due stays due until it has reached its end', async () => {
  passDays(31);
  site.onRequest = ({ query }) => {
    if (query.get('sort') === 'newest') site.trouble = { kind: 'drop' };
  };
  const { success, message } = await refresh();
  assert.deepEqual([success, message], [
    false, 'Getty / iStock could not be reached. Check your internet connection and try again.',
  ]);
  site.onRequest = () => {};
  site.trouble = null;
  const { data } = (await refresh()) as ScrapeSuccess;
  assert.deepEqual(data!.publicScan, { run: true, reason: 'check-due' });
  assert.equal(read("SELECT COUNT(*) FROM assets WHERE status = 'online'"), listPublicItems(site).length);
});

test('the pages of the batches tell of the published items, too', async () => {
  const window = await openWindow();
  const assets = await getGettyBatchAssetDetails(window, hurriedClock);
  await window.close();
  const { now, getAccount } = site.contributor;
  const submitted = getAccount('getty').items.filter(item => getStage(item, now) !== 'uploaded');
  assert.deepEqual(assets.map(({ id }) => id).sort(), submitted.map(({ id }) => String(id)).sort());
  const { title, originalName, gettyContributions } = assets.find(({ id }) => id === String(submitted[0]!.id))!;
  const [{ batch }] = gettyContributions as [{ batch: { batchName: string } }];
  const { file, uploadedAt } = submitted[0]!;
  assert.deepEqual([title, originalName, batch.batchName], [
    file.title, file.name, `${new Date(uploadedAt).toISOString().slice(0, 7)} ${file.kind}s`,
  ]);
});

test('nothing is stored of another account that logs in while statements are read', async () => {
  passDays(30);
  const hosts = site.hosts.accountManagement!;
  const { '/Account/Profile': profile, 'POST /Reports/Royalties': royalties } = hosts as Record<string, Route>;
  hosts['POST /Reports/Royalties'] = () => {
    updateAgencyState('getty', { isAccountKnown: false });
    Object.assign(hosts, { '/Account/Profile': rewriteText(/6120044/, '77')(profile!), 'POST /Reports/Royalties': royalties });
    return redirect('/Account/Login');
  };
  const { message } = await refresh();
  assert.match(message!, /^You are logged in to Getty \/ iStock as .*\b77\b/);
  assert.equal(readMonths().length, 1);
  hosts['/Account/Profile'] = profile!;
});

test('a month that the site refuses does not pass for one without sales, and the user can ask for it again on the same day', async () => {
  const royalties = site.hosts.accountManagement!['POST /Reports/Royalties']!;
  const isMonth = ({ form }: SiteRequest): boolean => form.get('Months') === '05';
  const hosts = site.hosts.accountManagement!;
  hosts['POST /Reports/Royalties'] = request => (isMonth(request) ? { status: 500 } : royalties(request));
  const { success, message } = await refresh();
  assert.match(message!, /could not be read: May 2026\./);
  assert.equal(success, true);

  hosts['POST /Reports/Royalties'] = royalties;
  site.requests.length = 0;
  const now = new Date(site.contributor.now);
  const outside = { createScrapeWindow, sendProgress: () => {} };
  await scrapeGettyUnlocked({ now, clock: hurriedClock, isUnattended: true }, outside);
  assert.deepEqual(readMonths(), []);
  const again = (await refresh()) as ScrapeSuccess;
  assert.deepEqual([again.statusOnly, again.message, readMonths()], [true, undefined, ['2026-05']]);
  const sales = createGettyRecords(site).transactions.filter(({ saleDate }) => String(saleDate).startsWith('2026-05'));
  assert.equal(read("SELECT COUNT(*) FROM earnings WHERE sale_date LIKE '2026-05%'"), sales.length);
});

test('a site that fails while it hands over to the account has not ended the session', async () => {
  passDays(1);
  await signIn();
  const window = await openWindow();
  const troubles: Trouble[] = [{ kind: 'drop' }, { kind: 'status', status: 503 }];
  let attempt = -1;
  site.trouble = ({ path }) => {
    if (path === '/Account') attempt += 1;
    return (path === '/sso' && troubles[attempt]) || null;
  };
  assert.ok((await getAccountSummary(window, getAgency('getty'))).contributorId);
  site.trouble = null;
  await window.close();
});

test('who has no session is asked to log in, also when the site leads to another host instead of refusing', async () => {
  site.expireSessions();
  site.hosts.contributor!['/api/account/v1/users/current'] = () => redirect(`${site.getOrigin('identity')}/`);
  const { message } = await refresh({ isUnattended: true });
  assert.match(message!, /asks for a new login/);
});
