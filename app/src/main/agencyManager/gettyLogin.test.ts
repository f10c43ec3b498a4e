import assert from 'node:assert/strict';
import { beforeEach, mock, test } from 'node:test';

import { LoadError } from '../../platform/errors.ts';
import type { SessionResult } from '../../shared/agencies.ts';
import { createTestClock } from '../common/testClock.ts';
import { openTestDatabase } from '../database/assetDb/testDatabase.ts';
import type { PageFetchResult } from '../scraper/pages/requestKit.ts';
import type { ScrapeWindow } from '../scraper/pages/scrapeWindow.ts';
import { createConnectionError } from '../scraper/pages/siteError.ts';
import { toAnswers } from '../scraper/pages/testPage.ts';
import type { AutoLoginResult } from './autoLogin/runner.ts';
import type { ProgressReporter } from './progress.ts';

// The saved state is read from the data folder as soon as the module loads.
openTestDatabase();
const { getAgencyState, updateAgencyState } = await import('../agencies/agencyState.ts');
const { ESP_BATCHES_URL, ensureEspLogin } = await import('./gettyLogin.ts');
const { noteSignOut } = await import('./sessionState.ts');

/** What the window has when a slow site has answered what these pages ask for by themselves. */
const AFTER_ANSWER = { 'a renewal': { status: 200 }, 'a way out': 'another site', 'a page on the way': { status: 200 } } as const;
const ANSWER_MS = 12_000;

type Look = Partial<PageFetchResult> | 'sign-in page' | 'another site' | keyof typeof AFTER_ANSWER | Error;

const SIGNED_IN: Look = { status: 200 };
const SIGNED_OUT: Look = { status: 401 };
const ABORTED = new LoadError('ERR_ABORTED', '');
const NO_ANSWER = createConnectionError('Getty Images', 'ERR_TIMED_OUT');

beforeEach(() => {
  mock.method(console, 'log', () => {});
  updateAgencyState('getty', { enabled: true, status: 'loggedIn' });
});

function isWaiting(shown: Look): shown is keyof typeof AFTER_ANSWER {
  return typeof shown === 'string' && shown in AFTER_ANSWER;
}

/**
 * Signs in at a site that shows one of `looks` at each load. Resolves to the steps that were taken, and the error's kind.
 */
async function signIn(
  looks: Look[], saved: AutoLoginResult['status'] = 'noCredentials', byHand = true, isUnattended = false, onSaved = () => {},
) {
  const steps: string[] = [];
  const clock = createTestClock();
  let shown: Look;
  let loadedAt = 0;
  const look = (): Look => {
    if (isWaiting(shown) && clock.now() >= loadedAt + ANSWER_MS) shown = AFTER_ANSWER[shown];
    return shown;
  };
  const window: Partial<ScrapeWindow> = {
    load: async () => {
      steps.push('look');
      shown = looks.shift()!;
      loadedAt = clock.now();
      if (shown instanceof Error) throw shown;
    },
    getUrl: () => {
      if (look() === 'another site' || shown === 'a page on the way') return 'https://login.example.com/';
      return shown === 'sign-in page' ? new URL('/sign-in', ESP_BATCHES_URL).href : ESP_BATCHES_URL;
    },
    runScript: async () => {
      if (look() === 'another site') return SIGNED_IN as never;
      return (isWaiting(shown) || shown instanceof Error ? SIGNED_OUT : shown) as never;
    },
    isLoading: () => look() === 'a page on the way',
    getAnswers: async () => (isWaiting(look()) ? toAnswers([null]) : []),
  };
  const report = ((stage: string) => steps.push(stage)) as unknown as ProgressReporter;
  const error = await ensureEspLogin({ scrapeWindow: window as ScrapeWindow, clock, isUnattended, report }, {
    autoLoginWithStored: async () => {
      steps.push('saved');
      onSaved();
      return { status: saved } as AutoLoginResult;
    },
    loginAgency: async (_agencyId, options) => {
      options!.onWindow!();
      return { success: byHand } as SessionResult;
    },
  }).then(() => null, (reason: { kind?: string; name: string }) => reason.kind ?? reason.name);
  return [steps.join(' '), error];
}

for (const [title, looks, saved, byHand, steps, error] of [
  ['a session that is still there is enough', [SIGNED_IN], undefined, true, 'look', null],
  ['and one that the page renews by itself', ['a renewal'], undefined, true, 'look', null],
  ['the saved details renew it', [SIGNED_OUT, SIGNED_IN], 'ok', true, 'look saved look', null],
  ['else the user does', ['sign-in page', SIGNED_IN], 'needsUser', true, 'look saved login look', null],
  ['a page of another site is no session', ['another site', SIGNED_IN], 'ok', true, 'look saved look', null],
  ['also when it comes after the first refusal', ['a way out', SIGNED_IN], 'ok', true, 'look saved look', null],
  ['but it can lead on by itself', ['a page on the way'], undefined, true, 'look', null],
  ['an aborted load may have led to the sign-in page', [ABORTED, SIGNED_IN], 'ok', true, 'look saved look', null],
  ['a closed window ends it', [SIGNED_OUT], 'noCredentials', false, 'look saved login', 'signed-out'],
  ['as at a challenge', [SIGNED_OUT, SIGNED_OUT], 'ok', false, 'look saved look login', 'captcha'],
  ['a site that does not answer is asked once more and tells nothing', [NO_ANSWER, NO_ANSWER], undefined, true, 'look look', 'network'],
  ['one that is busy is asked again', [{ status: 503 }, { status: 500 }, SIGNED_IN], undefined, true, 'look look look', null],
  ['and tells nothing either', [{ status: 503 }, { status: 503 }, { status: 503 }], undefined, true, 'look look look', 'unknown'],
] as const) {
  test(`signing in: ${title}`, async () => {
    assert.deepEqual(await signIn([...looks], saved, byHand), [steps, error]);
    assert.equal(getAgencyState('getty').enabled, true);
  });
}

test('who logs out meanwhile is not asked to log in again', async () => {
  const logOut = () => void noteSignOut('getty');
  assert.deepEqual(await signIn([SIGNED_OUT], undefined, true, false, logOut), ['look saved', 'signed-out']);
});

test('refused details end it, and the agency waits for others', async () => {
  assert.deepEqual(await signIn([SIGNED_OUT], 'invalid'), ['look saved', 'login']);
  const { enabled, status } = getAgencyState('getty');
  assert.deepEqual([enabled, status], [true, 'loggedOut']);
  await signIn([SIGNED_IN]);
  assert.equal(getAgencyState('getty').status, 'loggedIn');
});

test('while nobody is there, only the saved details sign in', async () => {
  for (const [looks, saved, steps, error, status] of [
    [[SIGNED_OUT, SIGNED_IN], 'ok', 'look saved look', null, 'loggedIn'],
    [[SIGNED_OUT], 'noCredentials', 'look saved', 'signed-out', 'loggedOut'],
    [[SIGNED_OUT], 'needsUser', 'look saved', 'captcha', 'loggedOut'],
    [[SIGNED_OUT], 'error', 'look saved', 'Error', 'error'],
  ] as const) {
    assert.deepEqual(await signIn([...looks], saved, true, true), [steps, error]);
    assert.equal(getAgencyState('getty').status, status);
  }
});
