import assert from 'node:assert/strict';
import { mock, test } from 'node:test';

import type { AppWindow } from '../../platform/types.ts';
import { getAgency } from '../agencies/agencies.ts';
import { waitForSuccessfulLogin } from './login.ts';

const pond5 = getAgency('pond5');
const SIGNED_IN = 'https://www.pond5.com/es/my-recent-sales';
const SIGN_IN_PAGE = 'https://www.pond5.com/';
const STRAY = 'https://www.pond5.com/null';
/** The site's error page, which takes the place of the page that was asked for. */
const BROKEN = `${SIGNED_IN}#503`;
/** Stands for the end of the window among its addresses. */
const CLOSED = '';
const TIMING = { intervalMs: 1, stableMs: 0, timeoutMs: 60_000, untouchedTimeoutMs: 60_000 };

/** A window that stands on the next of the addresses at every look, and stays on the last. */
function visit(addresses: string[], isTouched = false) {
  const loads: string[] = [];
  let address = '';
  const window: Partial<AppWindow> = {
    isDestroyed: () => addresses[0] === CLOSED,
    getUrl: () => (address = addresses.length > 1 ? addresses.shift()! : addresses[0]!),
    runScript: async <T>(script: string) => (
      script.includes('userActivation') ? isTouched : { status: Number(new URL(address).hash.slice(1)) }) as T,
    load: async url => void loads.push(url),
  };
  return { window: window as AppWindow, loads, left: addresses };
}

test('only a signed-in page that stays counts, and a sign-in that strays is led back once', async () => {
  mock.method(console, 'log', () => {});
  const { window, loads, left } = visit([
    SIGNED_IN, SIGNED_IN, SIGN_IN_PAGE, STRAY, STRAY, SIGNED_IN, SIGN_IN_PAGE, SIGNED_IN, BROKEN, BROKEN, SIGNED_IN, SIGNED_IN, 'not looked at',
  ]);
  await waitForSuccessfulLogin(window, pond5, TIMING);
  assert.deepEqual(loads, [pond5.checkUrl]);
  assert.deepEqual(left, ['not looked at']);
});

test('who closes the window on the signed-in page after logging in need not wait there', async () => {
  const close = (...addresses: string[]) => waitForSuccessfulLogin(visit([...addresses, CLOSED]).window, pond5, { ...TIMING, stableMs: 60_000 });
  await close(SIGN_IN_PAGE, SIGNED_IN);
  const message = 'Login for Pond5 was cancelled before login completed.';
  for (const addresses of [[SIGN_IN_PAGE], [SIGNED_IN], [SIGN_IN_PAGE, SIGNED_IN, SIGN_IN_PAGE], [SIGN_IN_PAGE, BROKEN]]) {
    await assert.rejects(close(...addresses), { message });
  }
});

test('a sign-in that nobody completes ends, and sooner when nobody has begun', async () => {
  for (const [isTouched, minutes] of [[false, 0], [true, 0.001]] as const) {
    const { window } = visit([SIGN_IN_PAGE], isTouched);
    const message = `Login for Pond5 timed out after ${minutes} minutes.`;
    await assert.rejects(waitForSuccessfulLogin(window, pond5, { ...TIMING, timeoutMs: 60, untouchedTimeoutMs: 0 }), { message });
  }
});
