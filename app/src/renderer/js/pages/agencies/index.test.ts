import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type PageOptions, agencyState, openShell } from '../../../../../../tests/support/page.ts';
import { getAgencies } from '../../../../main/agencies/agencies.ts';
import { readLocaleFile } from '../../../../main/common/translations.ts';
import type { AgencyState } from '../../../../shared/agencies.ts';

const CONNECTED = agencyState({ lastUpdate: null });
const SIGNED_OUT = agencyState({ enabled: false, status: 'loggedOut', lastUpdate: null });
const NO_LOGIN = { hasCredentials: false, username: '', supported: true };

async function openAgenciesPage(answers: PageOptions['answers'] = {}, runtimeState: Record<string, AgencyState> = {}) {
  const opened = await openShell({
    answers: {
      getAppState: () => ({
        productName: '', language: 'en', translations: readLocaleFile('en'), agencies: getAgencies(), runtimeState,
      }),
      getAgencyCredentialStatus: () => NO_LOGIN,
      ...answers,
    },
  });
  await opened.page.click('.sidebar-item[data-page="agencies"]');
  const row = (agencyId: string) => opened.page.locator(`.agency-row[data-agency="${agencyId}"]`);
  const sent = (...members: string[]) => opened.calls.filter(({ member }) => members.includes(member)).map(({ member, args }) => [member, ...args]);
  return { ...opened, row, sent };
}

test('typing goes on while the page draws itself anew', async () => {
  let finish = (_result: unknown) => {};
  const { page, row } = await openAgenciesPage(
    { scrapeAgency: () => new Promise(resolve => { finish = resolve; }) }, { adobe: agencyState(), getty: SIGNED_OUT });
  await row('getty').getByPlaceholder('Username or email').click();
  await page.keyboard.type('mra');
  await page.keyboard.press('ArrowLeft');
  await page.keyboard.press('ArrowLeft');
  await page.evaluate(() => { void window.appActions.scrapeAgency('adobe'); });
  await page.keyboard.type('a');
  finish({ success: true, state: agencyState() });
  await page.waitForFunction(() => !window.appActions.isAgencyScraping('adobe'));
  await page.keyboard.type('i');

  // An Update-all run disables every field for a while.
  await page.evaluate(() => {
    window.appActions.beginAgencyBatchUpdate();
    window.appActions.endAgencyBatchUpdate();
  });
  await page.keyboard.type('l');
  assert.equal(await row('getty').locator('[name="username"]').inputValue(), 'mailra');
});

test('Login sends what was typed, else uses the saved login or the agency\'s own window', async () => {
  const { page, row, sent } = await openAgenciesPage({
    getAgencyCredentialStatus: agencyId => (agencyId === 'getty' ? { hasCredentials: true, username: 'saved', supported: true } : NO_LOGIN),
    loginAgency: () => ({ success: true, state: CONNECTED }),
    saveAgencyCredentials: () => ({ success: true, status: 'verified', state: CONNECTED }),
  });
  await row('getty').getByPlaceholder('••••••••').waitFor();
  for (const [agencyId, username, password, request] of [
    ['pond5', '  ', 'secret', null],
    ['pond5', 'mara', '', null],
    ['pond5', ' mara', ' secret ', ['saveAgencyCredentials', 'pond5', ' mara', ' secret ']],
    ['getty', 'mara', '', ['loginAgency', 'getty']],
    ['dreamstime', '', '', ['loginAgency', 'dreamstime']],
  ] as const) {
    const before = sent('loginAgency', 'saveAgencyCredentials').length;
    await row(agencyId).locator('[name="username"]').fill(username);
    await row(agencyId).locator('[name="password"]').fill(password);
    await row(agencyId).locator('[name="password"]').press('Enter');
    if (request) await row(agencyId).getByRole('button', { name: 'Logout' }).waitFor();
    else await page.getByText('Enter a username and password.').waitFor();
    assert.deepEqual(sent('loginAgency', 'saveAgencyCredentials').slice(before), request ? [request] : []);
  }
  assert.equal(await row('getty').locator('[name="username"]').inputValue(), 'saved');
  await row('adobe').getByRole('button', { name: 'Login' }).click();
  await row('adobe').getByRole('button', { name: 'Logout' }).waitFor();
  assert.deepEqual(sent('loginAgency').at(-1), ['loginAgency', 'adobe']);
});

test('a login that is open comes to the front and does not begin once more', async () => {
  const { row, page, sent } = await openAgenciesPage({ loginAgency: () => new Promise(() => {}), showLoginWindow: () => {} });
  await row('adobe').getByRole('button', { name: 'Login' }).focus();
  await page.keyboard.press('Enter');
  await row('adobe').getByRole('button', { name: 'Finish login...' }).waitFor();
  await page.keyboard.press('Enter');
  assert.deepEqual(sent('loginAgency', 'showLoginWindow'), [['loginAgency', 'adobe'], ['showLoginWindow', 'adobe']]);
});

test('rejected logins at several agencies say where', async () => {
  const { page, row } = await openAgenciesPage({ saveAgencyCredentials: () => ({ success: false, status: 'invalid' }) });
  for (const agencyId of ['getty', 'dreamstime', 'shutterstock']) {
    await row(agencyId).locator('[name="username"]').fill('mara');
    await row(agencyId).locator('[name="password"]').fill('wrong');
    await page.keyboard.press('Enter');
    await row(agencyId).getByRole('button', { name: 'Login' }).and(page.locator(':enabled')).waitFor();
  }
  const rejected = 'The agency rejected this username or password. Nothing was saved.';
  assert.deepEqual(
    await page.locator('.app-toast-text').allTextContents(),
    ['Getty / iStock', 'Dreamstime', 'Shutterstock'].map(name => `${name}: ${rejected}`),
  );
});

test('a rejected login keeps the user name and the place, a good one leads to the first update', async () => {
  const results = [{ success: false, status: 'invalid', message: 'for the log' }, { success: true, status: 'verified', state: CONNECTED }];
  const { page, row } = await openAgenciesPage({ saveAgencyCredentials: () => results.shift() });
  await row('pond5').locator('[name="username"]').fill('mara');
  await row('pond5').locator('[name="password"]').fill('wrong');
  await page.keyboard.press('Enter');
  await page.getByText('Pond5: The agency rejected this username or password. Nothing was saved.').waitFor();
  await page.waitForFunction(() => (document.activeElement as HTMLInputElement).name === 'password');
  await page.keyboard.type('right');
  await page.keyboard.press('Enter');
  await page.waitForFunction(() => document.activeElement?.textContent === 'Update');
  assert.deepEqual(
    await row('pond5').locator('input').evaluateAll(inputs => (inputs as HTMLInputElement[]).map(input => [input.value, input.readOnly, input.disabled])),
    [['mara', true, false], ['', false, true]],
  );
});

test('without a secure storage the way leads over the agency\'s own page', async () => {
  const { page, row, sent } = await openAgenciesPage({
    saveAgencyCredentials: () => ({ success: false, status: 'noEncryption' }),
    loginAgency: () => ({ success: true, state: CONNECTED }),
  });
  await row('pond5').locator('[name="username"]').fill('mara');
  await row('pond5').locator('[name="password"]').fill('secret');
  await page.keyboard.press('Enter');
  const advice = page.getByText('Leave both fields empty and press Login');
  await advice.waitFor();
  assert.deepEqual(await row('pond5').locator('input').evaluateAll(inputs => inputs.map(input => (input as HTMLInputElement).value)), ['', '']);

  await row('pond5').getByRole('button', { name: 'Login' }).click();
  await row('pond5').getByRole('button', { name: 'Logout' }).waitFor();
  assert.deepEqual(sent('loginAgency'), [['loginAgency', 'pond5']]);
  assert.equal(await advice.count(), 0, 'a new attempt takes the old message away');
});

test('who had to log in by hand hears that what they had typed was not saved', async () => {
  const result = { success: true, status: 'notSaved', state: CONNECTED };
  const { page, row } = await openAgenciesPage({ saveAgencyCredentials: () => result });
  await row('pond5').locator('[name="username"]').fill('mara');
  await row('pond5').locator('[name="password"]').fill('wrong');
  await page.keyboard.press('Enter');
  await row('pond5').getByRole('button', { name: 'Logout' }).waitFor();
  await page.getByText('Pond5: You are logged in, but the username and password').waitFor();
  const [username, password] = await row('pond5').locator('input').all();
  assert.equal(await username!.inputValue(), '');
  assert.equal(await password!.getAttribute('placeholder'), 'Password');
});

test('only what comes next stands out', async () => {
  const main = (opened: Awaited<ReturnType<typeof openAgenciesPage>>) =>
    opened.page.locator('#agency-list .button--primary').evaluateAll(buttons => buttons.map(button => (button as HTMLButtonElement).name));
  const fresh = await openAgenciesPage({}, { adobe: SIGNED_OUT, pond5: SIGNED_OUT });
  assert.deepEqual(new Set(await main(fresh)), new Set(['login']));
  assert.equal(await fresh.page.getByText('Build database').count(), 0);
  const connected = await openAgenciesPage({}, { adobe: CONNECTED, pond5: SIGNED_OUT });
  assert.deepEqual(await main(connected), ['update']);
  assert.equal(await connected.page.locator('#agency-list').getByText('Build database', { exact: true }).count(), 1);
});

test('agencies that are logged out because their file could not be read say so until the first login', async () => {
  const { page, row } = await openAgenciesPage({
    getAppState: () => ({
      productName: '', language: 'en', translations: readLocaleFile('en'), agencies: getAgencies(), runtimeState: {}, isStateLost: true,
    }),
    loginAgency: () => ({ success: true, state: CONNECTED }),
  });
  const reason = page.getByText('agency-state.json could not be read');
  await reason.waitFor();
  await row('adobe').getByRole('button', { name: 'Login' }).click();
  await reason.waitFor({ state: 'hidden' });
});

test('an agency whose update has failed says why until the next one begins', async () => {
  const { row } = await openAgenciesPage({ scrapeAgency: () => new Promise(() => {}) }, {
    adobe: agencyState({ status: 'error', updateProblem: 'Adobe Stock could not be reached.' }),
    pond5: { ...CONNECTED, updateProblem: 'The site of Pond5 has a problem.' },
  });
  const problem = row('adobe').getByText('Adobe Stock could not be reached.');
  await problem.waitFor();
  assert.match(await row('adobe').innerText(), /Last update/);
  assert.match(await row('pond5').innerText(), /Build database\s+The site of Pond5 has a problem\./);
  await row('adobe').getByRole('button', { name: 'Update' }).click();
  await problem.waitFor({ state: 'detached' });
  assert.equal(await row('adobe').locator('.status').innerText(), 'Checking...');
});

test('in a small window a failure is told whole, and an update of all agencies leaves the list in its place', async () => {
  const updateProblem = 'The site of Adobe Stock has a problem at the moment (error 503). Please try again later.';
  const { page, row } = await openAgenciesPage({ scrapeAgency: () => new Promise(() => {}) }, {
    adobe: agencyState({ status: 'error', updateProblem }), pond5: agencyState(),
  });
  await page.setViewportSize({ width: 1024, height: 768 });
  assert.ok(await row('adobe').getByText(updateProblem).evaluate(text => text.scrollHeight <= text.clientHeight));
  const findTop = () => page.locator('#agency-list').evaluate(list => (list as HTMLElement).offsetTop);
  const top = await findTop();
  await page.locator('#page-agencies [data-agency-refresh-now]').click();
  await page.locator('#page-agencies').getByText('Updating Adobe Stock (1/2)…').waitFor();
  assert.equal(await findTop(), top);
});

test('what an update waits for is told whole in a small window', async () => {
  for (const language of ['de', 'en', 'es', 'nl'] as const) {
    const { page, row, push } = await openAgenciesPage({
      scrapeAgency: () => new Promise(() => {}),
      getAppState: () => ({
        productName: '', language, translations: readLocaleFile(language), agencies: getAgencies(), runtimeState: { adobe: agencyState() },
      }),
    });
    await page.setViewportSize({ width: 1024, height: 768 });
    await row('adobe').locator('[name="update"]').click();
    for (const stage of ['login', 'botCheck']) {
      await push('onAgencyProgress', { agencyId: 'adobe', progress: { stage, percent: 0 } });
      const [isWhole, text] = await row('adobe').locator('.agency-progress-text').evaluate(element => (
        [element.scrollHeight <= element.clientHeight, element.textContent] as const));
      assert.ok(isWhole, text!);
    }
  }
});

test('signing out forgets the login, also when the request fails', async () => {
  let savedLogin = { hasCredentials: true, username: 'mara', supported: true };
  const { page, row } = await openAgenciesPage({
    getAgencyCredentialStatus: () => savedLogin,
    logoutAgency: () => {
      savedLogin = NO_LOGIN;
      throw new Error('no answer');
    },
  }, { pond5: CONNECTED });
  const username = row('pond5').locator('[name="username"]');
  await page.waitForFunction(() => document.querySelector<HTMLInputElement>('[data-agency="pond5"] [name="username"]')!.value === 'mara');
  await row('pond5').getByRole('button', { name: 'Logout' }).click();
  await page.getByText('The operation failed unexpectedly.').waitFor();
  assert.equal(await username.inputValue(), '');
  assert.ok(await row('pond5').getByRole('button', { name: 'Logout' }).isEnabled());
});

test('who has logged in with another account can start anew, after a question that names what is deleted', async () => {
  const otherAccount = { name: 'Ben (2)', files: 1240, sales: 31 };
  const { page, row, sent } = await openAgenciesPage(
    { startAgencyAnew: () => CONNECTED },
    {
      adobe: agencyState({ otherAccount, updateProblem: 'The stored sales are those of Ada (1).' }),
      pond5: agencyState({ otherAccount: { ...otherAccount, name: '' } }),
    });
  assert.ok(await row('adobe').getByText('The stored sales are those of Ada (1).').isVisible());
  await row('pond5').getByRole('button', { name: 'Start anew with this account' }).waitFor();
  const offer = row('adobe').getByRole('button', { name: 'Start anew with Ben (2)' });
  const question = page.getByRole('alertdialog');
  await offer.click();
  assert.match(await question.innerText(), /1,240 files and 31 sales/);
  await question.getByRole('button', { name: 'Cancel' }).click();
  await question.waitFor({ state: 'detached' });
  assert.deepEqual(sent('startAgencyAnew'), []);

  await offer.click();
  await question.getByRole('button', { name: 'Delete and start anew' }).click();
  await row('adobe').getByText('Build database').waitFor();
  assert.deepEqual(sent('startAgencyAnew'), [['startAgencyAnew', 'adobe']]);
  assert.equal(await row('adobe').getByRole('button', { name: /^Start anew/ }).count(), 0);
});

test('a first build shows how far it is and, when it fails, that it is still to do', async () => {
  let finish = (_result: unknown) => {};
  const states = { adobe: CONNECTED };
  const { page, row, push, sent } = await openAgenciesPage(
    { scrapeAgency: () => new Promise(resolve => { finish = resolve; }), showLoginWindow: () => {} }, states);
  await row('adobe').getByRole('button', { name: 'Update' }).click();
  const bar = row('adobe').getByRole('progressbar', { name: 'Building database' });
  await row('adobe').getByText('Working…').waitFor();
  assert.match((await bar.getAttribute('class'))!, /is-waiting/);
  const help = page.getByText('which can take hours');
  assert.ok(await help.isVisible());

  states.adobe = { ...CONNECTED, status: 'loggedOut' };
  await push('onAgencyProgress', { agencyId: 'adobe', progress: { stage: 'login', percent: 0 } });
  await row('adobe').getByText('Login needed').waitFor();
  await row('adobe').getByRole('button', { name: 'Finish login...' }).click();
  await push('onAgencyProgress', { agencyId: 'adobe', progress: { stage: 'botCheck', percent: 0 } });
  await row('adobe').getByRole('button', { name: 'Confirm...' }).click();
  assert.deepEqual(sent('showLoginWindow'), [['showLoginWindow', 'adobe'], ['showLoginWindow', 'adobe']]);
  states.adobe = CONNECTED;

  for (const [progress, text] of [
    [{ stage: 'session', current: null, total: null, percent: 0 }, 'Reading account'],
    [{ stage: 'assets', current: 12, total: null, percent: 9 }, 'Reading portfolio files: 12 new'],
    [{ stage: 'earnings', current: 7, total: null, percent: 80 }, 'Reading sales: page 7'],
    [{ stage: 'assets', current: 1240, total: 2795, percent: 37 }, 'Reading portfolio files: 1,240 of 2,795'],
    [{ stage: 'statuses', current: 3, total: 4, percent: 75 }, 'Checking pending items'],
    [{ stage: 'earnings', current: null, total: 9, percent: 80 }, 'Reading sales: page 0 of 9'],
    [{ stage: 'earnings', current: 2.4, total: 62, month: '2021-05', percent: 81 }, 'Reading sales: May 2021 (3 of 62)'],
    [{ stage: 'earnings', current: 2, total: 6, month: '2021', percent: 81 }, 'Reading sales: 2021 (3 of 6)'],
  ] as const) {
    await push('onAgencyProgress', { agencyId: 'adobe', progress });
    assert.equal(await row('adobe').locator('.agency-progress-text').innerText(), text);
    assert.equal(await bar.getAttribute('aria-valuenow'), String(progress.percent));
  }
  // The browser's own language is another one.
  await page.evaluate(() => { document.documentElement.lang = 'de'; });
  await push('onAgencyProgress', { agencyId: 'adobe', progress: { stage: 'assets', current: 1240, total: 2795, percent: 37 } });
  assert.match(await row('adobe').locator('.agency-progress-text').innerText(), /1\.240 of 2\.795$/);
  await push('onAgencyProgress', { agencyId: 'adobe', progress: null });
  finish({ success: false, message: 'Site changed.', state: CONNECTED });
  await row('adobe').getByText('Build database').waitFor();
  assert.ok(await help.isHidden());
  assert.deepEqual(sent('scrapeAgency'), [['scrapeAgency', 'adobe', {}]]);
});
