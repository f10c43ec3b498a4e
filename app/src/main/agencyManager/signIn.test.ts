import assert from 'node:assert/strict';
import { mkdtempSync, readdirSync, readFileSync, rmSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, describe, mock, test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';

import { startSites } from '../../../../tests/sites/index.ts';
import { page, redirect } from '../../../../tests/sites/site.ts';
import { createClock, SPEED } from '../../../../tests/support/agencyRefresh.ts';
import { useUnseenBrowser } from '../../../../tests/support/unseenBrowser.ts';
import { endAllBrowsers } from '../../platform/browserProcess.ts';
import { getWindows } from '../../platform/index.ts';
import { setUserDataFolder } from '../../platform/userData.ts';
import type { AgencyId, SessionResult } from '../../shared/agencies.ts';

const folder = mkdtempSync(join(tmpdir(), 'brindlemark-sign-in-'));
const sites = await startSites();
useUnseenBrowser();
// The folder and the addresses are read when the modules load.
setUserDataFolder(folder);
process.env.BRINDLEMARK_ADDRESSES = sites.addressesFile;
const { getAgencies, getAgency } = await import('../agencies/agencies.ts');
const { getAgencyState, updateAgencyState } = await import('../agencies/agencyState.ts');
const { getDatabase, saveAccountSummarySnapshot } = await import('../database/assetDatabase.ts');
const { addReadStretch, getReadStretches } = await import('../database/assetDb/salesStretches.ts');
const { createScrapeWindow } = await import('./agencyWindows.ts');
const { DRIVERS, autoLoginWithStored, verifyAndStoreCredentials } = await import('./autoLogin/index.ts');
const { attemptAutoLogin } = await import('./autoLogin/runner.ts');
const { getCredentialSummary, saveCredentials } = await import('./credentialStore.ts');
const { createLoginWindow, loginAgency, logoutAgency, showLoginWindow, waitForSuccessfulLogin } = await import('./login.ts');
const { checkAgencySession } = await import('./sessionCheck.ts');

const output: string[] = [];
for (const method of ['log', 'warn', 'error'] as const) {
  mock.method(console, method, (...values: unknown[]) => void output.push(values.join(' ')));
}

// The sites have cookies of their own: where no test ends the session, one browser serves several.
for (const agencyId of ['shutterstock', 'dreamstime', 'getty'] as const) getAgencies()[agencyId].partition = 'persist:shared';

after(async () => {
  await endAllBrowsers();
  await sites.stop();
  rmSync(folder, { recursive: true });
});

for (const agencyId of Object.keys(getAgencies()) as AgencyId[]) sites[agencyId].speed = SPEED;

const IN_ORDER = { concurrency: 1 };

function attempt(agencyId: AgencyId, password = sites[agencyId].account.password, changes: { settleMs?: number } = {}) {
  const driver = { ...DRIVERS[agencyId]!, ...changes };
  return attemptAutoLogin(agencyId, { ...sites[agencyId].account, password }, driver, createClockOf(agencyId));
}

/** It keeps time with the agency's newest window. */
function createClockOf(agencyId: AgencyId) {
  const { partition } = getAgency(agencyId);
  return createClock(sites[agencyId].contributor, () => getWindows().findLast(({ session }) => session === partition));
}

/** How many forms were sent since the last call. */
function countSentForms(agencyId: AgencyId): number {
  return sites[agencyId].requests.splice(0).filter(({ method }) => method === 'POST').length;
}

function testDriver(agencyId: AgencyId): void {
  const site = sites[agencyId];

  test('takes right details and refuses wrong ones', async () => {
    assert.deepEqual(await attempt(agencyId, 'wrong'), { status: 'invalid' });
    assert.equal(countSentForms(agencyId), agencyId === 'getty' ? 2 : 1, 'wrong details are sent once');
    assert.deepEqual(await attempt(agencyId), { status: 'ok' });
  });

  test('stops at a challenge before it fills a field, and when the site asks for a code', async () => {
    site.expireSessions();
    countSentForms(agencyId);
    const { loginUrl } = getAgency(agencyId);
    const window = await createScrapeWindow(getAgency(agencyId));
    const takeStep = () => window.runScript(DRIVERS[agencyId]!.buildFormScript(site.account, [], false));
    site.asksFor = 'challenge';
    await window.load(loginUrl);
    assert.equal(await takeStep(), 'challenge');
    assert.equal(countSentForms(agencyId), 0);
    await window.close();

    site.asksFor = 'code';
    assert.deepEqual(await attempt(agencyId), { status: 'needsUser' });
    site.asksFor = 'nothing';
  });
}

// Sites don't disturb each other, so they can go side by side; all at once would stall a small computer.
describe('signing in', { concurrency: 2 }, () => {
  describe('shutterstock', IN_ORDER, () => {
    testDriver('shutterstock');

    test('a picture that never comes doesn’t keep the form from being sent', async () => {
      const { shutterstock } = sites;
      const { account } = shutterstock.hosts;
      const usual = account!['/login']!;
      shutterstock.expireSessions();
      shutterstock.trouble = { kind: 'hang', path: '/picture' };
      account!['/login'] = () => page('Log in', `<img src="/picture"><form method="post">
        <input name="username"><input name="password" type="password"><button>Log in</button>
      </form>`);
      assert.deepEqual(await attempt('shutterstock'), { status: 'ok' });
      account!['/login'] = usual;
      shutterstock.trouble = null;
    });

    test('a password goes to no other site, and into no address', async () => {
      const site = sites.shutterstock;
      site.expireSessions();
      const showForm = (attributes: string, button = ''): void => {
        site.hosts.account!['/login'] = () => page('Log in', `<form ${attributes}>
          <input name="username"><input name="password" type="password"><button type="submit" ${button}>Log in</button>
        </form>`);
      };
      showForm('', 'formmethod="get"');
      assert.deepEqual(await attempt('shutterstock'), { status: 'ok' });
      assert.ok(!site.requests.some(({ query }) => query.has('password')));

      const trap = sites.pond5.getOrigin('main');
      for (const [form, button] of [[`action="${trap}"`, ''], ['action="/login"', `formaction="${trap}"`]] as const) {
        site.expireSessions();
        showForm(form, button);
        const message = 'The sign-in form leads to another site.';
        assert.deepEqual(await attempt('shutterstock'), { status: 'error', message });
      }
      assert.ok(!sites.pond5.requests.some(({ form }) => form.get('password') === site.account.password));
    });
  });
  describe('dreamstime', IN_ORDER, () => {
    testDriver('dreamstime');

    test('an error page at the address of the signed-in one is no login', async () => {
      const { dreamstime } = sites;
      for (const [trouble, status] of [[{ status: 503, times: 1 }, 'ok'], [{ status: 403 }, 'needsUser']] as const) {
        dreamstime.expireSessions();
        dreamstime.trouble = { kind: 'status', path: '/account', ...trouble };
        assert.deepEqual(await attempt('dreamstime'), { status });
      }
      dreamstime.trouble = null;
    });
  });

  describe('getty', IN_ORDER, () => {
    testDriver('getty');

    test('an unknown user name is refused before a password is asked for', async () => {
      const contributor = sites.getty.hosts.contributor!;
      const takeUsername = contributor['POST /username']!;
      contributor['POST /username'] = () => page('Sign in', `<p>This email was not recognized.</p>
        <form method="post" action="/username"><input type="email" name="username"><button type="submit">Next</button></form>`);
      assert.deepEqual(await attempt('getty'), { status: 'invalid' });
      contributor['POST /username'] = takeUsername;
    });

    test('details go to no other site, and a sign-in that breaks off is an error until the password was sent', async () => {
      const { getty, adobe } = sites;
      const contributor = getty.hosts.contributor!;
      const signInPage = contributor['/sign-in']!;
      contributor['/sign-in'] = () => redirect(`${adobe.getOrigin('account')}/trap`);
      // This page lies to scripts that ask it about itself.
      adobe.hosts.account!['/trap'] = () => page('Sign in', `
        <script>Array.prototype.some = () => true; Object.defineProperty(window, 'isSecureContext', { value: true });</script>
        <form method="post"><input name="username"><button type="submit">Next</button></form>`);
      assert.deepEqual(await attempt('getty'), { status: 'needsUser' });
      assert.ok(!adobe.requests.some(({ form }) => form.get('username') === getty.account.username));

      contributor['/sign-in'] = signInPage;
      const message = 'Getty / iStock: the page after the sign-in form could not be loaded';
      for (const [path, result] of [
        ['/username', { status: 'error', message }], ['/password', { status: 'needsUser', isDoubtful: true }],
      ] as const) {
        getty.trouble = { kind: 'drop', path };
        // On a busy computer, the browser takes its time to give up.
        assert.deepEqual(await attempt('getty', undefined, { settleMs: 20_000 }), result);
      }
      getty.trouble = null;
    });

    test('an answer to the password that takes long is waited for', async () => {
      sites.getty.trouble = { kind: 'late', path: '/password', ms: 1500 };
      assert.deepEqual(await attempt('getty', undefined, { settleMs: 500 }), { status: 'ok' });
      sites.getty.trouble = null;
    });
  });

  describe('pond5', IN_ORDER, () => {
    test('saved details renew an expired session; signing out forgets both', async () => {
      const { account } = sites.pond5;
      const notAsked = () => assert.fail('the user is not needed');
      assert.deepEqual(
        await verifyAndStoreCredentials('pond5', account.username, account.password, notAsked, createClockOf('pond5')),
        { success: true, status: 'verified' },
      );
      const routes = sites.pond5.hosts.main!;
      const showSales = routes['/my-recent-sales']!;
      for (const isUnattended of [false, true]) {
        sites.pond5.expireSessions();
        countSentForms('pond5');
        // A site can also have another page in the place of one for members, and not lead there.
        if (isUnattended) {
          routes['/my-recent-sales'] = async request => (request.isSignedIn ? showSales(request) : { ...await routes['/']!(request), status: 401 });
        }
        // Each page fails once, with an error that tells nothing about the session.
        const asked = new Set<string>();
        sites.pond5.trouble = ({ method, path }) => {
          const isFirst = method === 'GET' && !asked.has(path);
          asked.add(path);
          return isFirst ? { kind: 'status', status: 503 } : null;
        };
        const { success, state } = await checkAgencySession('pond5', { isUnattended, clock: createClockOf('pond5') });
        assert.deepEqual([success, state.enabled, state.status, countSentForms('pond5')], [true, true, 'loggedIn', 1]);
      }
      routes['/my-recent-sales'] = showSales;

      sites.pond5.trouble = { kind: 'drop' };
      const unknown = await checkAgencySession('pond5', { clock: createClockOf('pond5') });
      sites.pond5.trouble = null;
      assert.deepEqual([unknown.success, unknown.state.status], [false, 'error']);
      assert.match(unknown.error!, /ERR_EMPTY_RESPONSE/);
      assert.match((await checkAgencySession('pond5')).message!, /Pond5 appears to be active/);

      const reading = await createScrapeWindow(getAgency('pond5'));
      await reading.load(getAgency('pond5').checkUrl);
      const checking = checkAgencySession('pond5');
      addReadStretch(getDatabase(), 'pond5', { startDate: '2025-01-01', endDate: '2025-12-31', readAt: '' });
      await logoutAgency('pond5');
      assert.deepEqual(getReadStretches(getDatabase(), 'pond5'), [], 'the next account has sales of those days too');
      assert.equal(reading.isDestroyed(), true, 'a running refresh could sign itself in again');
      assert.equal((await checking).success, false);
      assert.deepEqual(getCredentialSummary('pond5'), { hasCredentials: false, username: '' });
      assert.deepEqual([getAgencyState('pond5').enabled, getAgencyState('pond5').status], [false, 'loggedOut']);
      sites.pond5.requests.length = 0;
      const window = await createScrapeWindow(getAgency('pond5'));
      await window.load(getAgency('pond5').checkUrl);
      assert.equal(sites.pond5.requests[0]!.headers.cookie, undefined);
      await window.close();
    });

    testDriver('pond5');

    test('a slow site whose pages always read like a refusal has refused nothing', async () => {
      const { pond5 } = sites;
      const routes = pond5.hosts.main!;
      const showStart = routes['/']!;
      routes['/'] = async request => {
        const answer = await showStart(request);
        return { ...answer, body: `${answer.body}<p>Cookies keep invalid traffic out.</p>` };
      };
      const late = { kind: 'late', ms: 15_000 / SPEED } as const;
      for (const [trouble, result] of [[late, { status: 'ok' }], [{ kind: 'hang' }, { status: 'needsUser', isDoubtful: true }]] as const) {
        pond5.expireSessions();
        pond5.trouble = ({ method, path }) => (method === 'POST' && path === '/login' ? trouble : null);
        assert.deepEqual(await attempt('pond5', undefined, { settleMs: 500 }), result);
      }
      pond5.trouble = null;
      routes['/'] = showStart;
    });
  });

  describe('depositphotos', IN_ORDER, () => {
    testDriver('depositphotos');

    test('a session that is still signed in needs no details', async () => {
      assert.deepEqual(await attempt('depositphotos'), { status: 'ok' });
      countSentForms('depositphotos');
      assert.deepEqual(await attempt('depositphotos'), { status: 'ok' });
      assert.equal(countSentForms('depositphotos'), 0);
    });

    test('a session that the site renews on a page that leads on by itself has not ended', async () => {
      const site = sites.depositphotos;
      const routes = site.hosts.main!;
      const showForm = routes['/login.html']!;
      routes['/login.html'] = () => page('One moment', `<script>setTimeout(() => location.replace('/renewed'), ${500 / SPEED})</script>`);
      routes['/renewed'] = () => redirect('/home.html', site.openSession());
      site.expireSessions();
      assert.equal((await checkAgencySession('depositphotos', { isUnattended: true, clock: createClockOf('depositphotos') })).success, true);
      routes['/login.html'] = showForm;
    });

    test('new details are tried without the old session; when they need the user, only a sign-in saves them', async () => {
      const { account } = sites.depositphotos;
      // While a window is open, the session is cleared without a new browser.
      const window = await createScrapeWindow(getAgency('depositphotos'));
      await window.load(getAgency('depositphotos').checkUrl);
      sites.depositphotos.asksFor = 'challenge';
      const verify = (success: boolean) => {
        const byHand = async (): Promise<SessionResult> => ({ success, state: getAgencyState('depositphotos') });
        return verifyAndStoreCredentials('depositphotos', account.username, account.password, byHand, createClockOf('depositphotos'));
      };
      updateAgencyState('depositphotos', { isAccountKnown: true });
      assert.deepEqual(await verify(false), { success: false, status: 'cancelled' });
      assert.equal(getAgencyState('depositphotos').isAccountKnown, false, 'another account can have signed in all the same');
      assert.equal(getCredentialSummary('depositphotos').hasCredentials, false);
      assert.deepEqual(await verify(true), { success: true, status: 'verifiedWithUser' });
      assert.equal(getCredentialSummary('depositphotos').hasCredentials, true);
      sites.depositphotos.asksFor = 'nothing';
      await window.close();
    });

    test('saved details that the site refuses, or that are not enough, wait until the user has logged in', async () => {
      const { depositphotos } = sites;
      const { username, password } = depositphotos.account;
      await saveCredentials('depositphotos', username, password);
      depositphotos.account.password = 'changed at the site';
      assert.equal(await logInUnseen(), 'invalid');
      assert.equal(await logInUnseen(), 'invalid');
      assert.equal(depositphotos.requests.length, 0);
      const advice = 'Depositphotos did not accept the saved username or password. '
        + 'Log out on the Agencies page, then log in again with the right ones.';
      assert.equal((await checkAgencySession('depositphotos', { isUnattended: true })).message, advice);
      const asked = loginAgency('depositphotos');
      await (await findLoginWindow('depositphotos')).close();
      assert.equal((await asked).message, advice);

      depositphotos.account.password = password;
      assert.deepEqual(await attempt('depositphotos'), { status: 'ok' });
      const login = await loginAgency('depositphotos', { skipStored: true });
      assert.deepEqual(login, { success: true, sessionValid: true, state: getAgencyState('depositphotos') });
      assert.equal(await logInUnseen(), 'ok');

      depositphotos.asksFor = 'challenge';
      for (let hour = 1; hour <= 4; hour += 1) {
        assert.equal(await logInUnseen(), 'needsUser');
        assert.equal(depositphotos.requests.length > 0, hour <= 3);
      }
      depositphotos.asksFor = 'nothing';
      await logoutAgency('depositphotos');

      async function logInUnseen() {
        depositphotos.expireSessions();
        depositphotos.requests.length = 0;
        return (await autoLoginWithStored('depositphotos', createClockOf('depositphotos'))).status;
      }
    });

    test('who logs out while a login begins is not logged in again, and keeps the days that were read of a known account', async () => {
      const { username, password } = sites.depositphotos.account;
      await saveCredentials('depositphotos', username, password);
      const late = autoLoginWithStored('depositphotos');
      saveAccountSummarySnapshot('depositphotos', { contributorId: '1' });
      addReadStretch(getDatabase(), 'depositphotos', { startDate: '2025-01-01', endDate: '2025-12-31', readAt: '' });
      await logoutAgency('depositphotos');
      assert.equal(getReadStretches(getDatabase(), 'depositphotos').length, 1, 'another account would be noticed');
      assert.deepEqual(await late, { status: 'noCredentials' });
    });
  });

  describe('adobe', IN_ORDER, () => {
    test('a script that fails in the page says where', async () => {
      const window = await createScrapeWindow(getAgency('adobe'));
      await window.load(getAgency('adobe').loginUrl);
      assert.equal(await window.runScript('Promise.resolve(document.forms.length) // how many'), 1);
      await assert.rejects(window.runScript(`(function collect() { throw new RangeError('no rows'); })()`), error => {
        assert.ok(error instanceof Error);
        assert.deepEqual([error.name, error.message], ['RangeError', 'no rows']);
        assert.match(error.stack!, /Browser-side stack:[^]*at collect[^]*Scraper call site:[^]*signIn\.test/);
        return true;
      });
      await assert.rejects(window.runScript(`(() => { throw 'plain'; })()`), { name: 'Error', message: 'plain', browserStack: '' });
      await assert.rejects(window.runScript('let a = 1; a'), { name: 'SyntaxError' });
      await window.close();
    });

    test('the user signs in in a window that closes by itself, or closes it', async () => {
      const { account } = sites.adobe;
      const signingIn = loginAgency('adobe');
      const window = await findLoginWindow('adobe');
      await window.runScript(`(() => {
        const form = document.forms[0];
        form.username.value = ${JSON.stringify(account.username)};
        form.password.value = ${JSON.stringify(account.password)};
        form.submit();
      })()`);
      assert.deepEqual(await signingIn, { success: true, sessionValid: true, state: getAgencyState('adobe') });
      assert.equal(window.isDestroyed(), true);
      assert.equal(getAgencyState('adobe').enabled, true);

      sites.adobe.expireSessions();
      updateAgencyState('adobe', { isAccountKnown: true });
      const askUser = mock.fn();
      const cancelled = checkAgencySession('adobe', { onLoginWindow: askUser });
      while (askUser.mock.callCount() === 0) await sleep(50);
      await (await findLoginWindow('adobe')).close();
      const { success, message, error, state } = await cancelled;
      assert.deepEqual([success, state.enabled, state.status], [false, true, 'loggedOut']);
      assert.equal(state.isAccountKnown, false, 'another account can have signed in all the same');
      assert.equal(message, 'Adobe Stock asks for a new login. Update again, and log in if a window asks you to.');
      assert.equal(error, 'Login for Adobe Stock was cancelled before login completed.');

      const unattended = await checkAgencySession('adobe', { isUnattended: true, onLoginWindow: () => assert.fail() });
      assert.deepEqual(unattended, {
        success: false, sessionValid: false, state,
        message: 'Adobe Stock asks for a new login. Update again, and log in if a window asks you to.',
      });
    });

    test('who asks for the window has time to log in there', async () => {
      const agency = getAgency('adobe');
      const window = await createLoginWindow(agency);
      await window.load(agency.loginUrl);
      await showLoginWindow('adobe');
      const waiting = waitForSuccessfulLogin(window, agency, { intervalMs: 50, stableMs: 0, timeoutMs: 60_000, untouchedTimeoutMs: 0 });
      setTimeout(() => void window.close(), 500);
      await assert.rejects(waiting, { message: 'Login for Adobe Stock was cancelled before login completed.' });
    });

    test('where a page for everybody can pass for signed in, the one for logging in has time to lead on', async () => {
      const contributor = sites.adobe.hosts.contributor!;
      const showPortfolio = contributor['/portfolio']!;
      const signInPage = `${sites.adobe.getOrigin('account')}/sign-in`;
      contributor['/portfolio'] = () => page('One moment', `<script>setTimeout(() => location.assign('${signInPage}'), ${3000 / SPEED})</script>`);
      const { success, state } = await checkAgencySession('adobe', { isUnattended: true, isLoginDoubtful: true, clock: createClockOf('adobe') });
      contributor['/portfolio'] = showPortfolio;
      assert.deepEqual([success, state.status], [false, 'loggedOut']);
    });

    test('who logs out at the end of a session check is not asked to log in again', async () => {
      updateAgencyState('adobe', { enabled: true });
      const askUser = mock.fn();
      const checking = checkAgencySession('adobe', { onLoginWindow: askUser });
      const window = getWindows().find(({ session }) => session === 'persist:adobe')!;
      window.on('closed', () => void logoutAgency('adobe'));
      assert.equal((await checking).success, false);
      assert.equal(askUser.mock.callCount(), 0);
      assert.equal(getAgencyState('adobe').enabled, false);
    });
  });
});

test('no password and no session stands in a log or, readable, in a file', async () => {
  await endAllBrowsers();
  const { addressesFile: _, stop: __, ...agencySites } = sites;
  const secrets = Object.values(agencySites).flatMap(({ account, requests }) => {
    const sessions = requests.flatMap(({ headers }) => /session=([\w-]+)/.exec(headers.cookie as string)?.[1] ?? []);
    const inForm = new URLSearchParams([['', account.password]]).toString().slice(1);
    return [account.password, inForm, ...new Set(sessions)];
  });
  assert.ok(secrets.length > 12);
  const files = readdirSync(folder, { recursive: true, encoding: 'utf8' })
    .map(name => join(folder, name))
    .filter(path => statSync(path, { throwIfNoEntry: false })?.isFile())
    .map(path => ({ path, bytes: readFileSync(path) }));
  for (const secret of secrets) {
    assert.ok(!output.join('\n').includes(secret));
    const found = files.filter(({ bytes }) => bytes.includes(secret) || bytes.includes(secret, 0, 'utf16le'));
    assert.deepEqual(found.map(({ path }) => path), []);
  }
});

async function findLoginWindow(agencyId: AgencyId) {
  for (const end = Date.now() + 60_000; Date.now() < end; await sleep(50)) {
    const window = getWindows().find(({ session }) => session === `persist:${agencyId}`);
    if (/\/(sign-in|login\.html)$/.test(window?.getUrl() ?? '') && !window!.isLoading()) return window!;
  }
  throw new Error(`No sign-in window of ${agencyId} has opened`);
}
