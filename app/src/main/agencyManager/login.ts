import { setTimeout as sleep } from 'node:timers/promises';

import { isGone } from '../../platform/errors.ts';
import { clearSession, getWindows } from '../../platform/index.ts';
import { debug, error as logError, info, redactUrl } from '../../platform/logger.ts';
import type { AppWindow } from '../../platform/types.ts';
import type { AgencyConfig, AgencyId, SessionResult } from '../../shared/agencies.ts';
import { getAgency } from '../agencies/agencies.ts';
import { t } from '../common/translations.ts';
import { getDatabase } from '../database/assetDatabase.ts';
import { findStoredAccount } from '../database/assetDb/agencyRecords.ts';
import { forgetReadStretches } from '../database/assetDb/salesStretches.ts';
import { getPageStatus } from '../scraper/pages/openPage.ts';
import { limitScripts } from '../scraper/pages/scrapeWindow.ts';
import { withoutLanguage } from '../scraper/pages/site.ts';
import { getSiteAdvice } from '../scraper/pages/siteAdvice.ts';
import { createAgencyWindow, isAuthenticatedPage, LEADING_ON_MS } from './agencyWindows.ts';
import { autoLoginWithStored } from './autoLogin/index.ts';
import { deleteCredentials, setVainLogins } from './credentialStore.ts';
import { beginSessionWork, noteSignIn, noteSignOut, type SessionWork } from './sessionState.ts';

export const LOGIN_CHECK_INTERVAL_MS = 500;
/** Sites redirect slowly after a sign-in: a signed-in page counts when it has stayed this long. */
export const LOGIN_SUCCESS_STABLE_MS = 2000;
/** The user may have to look for the password first, and then wait for a code by mail. */
export const LOGIN_TIMEOUT_MS = 15 * 60_000;
/** An update, for which other agencies can be waiting, goes on so soon when nobody has clicked or typed in the window. */
const UNTOUCHED_TIMEOUT_MS = 2 * 60_000;
const SCRIPT_TIMEOUT_MS = 20_000;

/** The user has asked for them just now: who does that is about to log in, and has as much time as at first. */
const wantedWindows = new WeakSet<AppWindow>();

/** The window was there, but the user closed it or let the time run out. */
class LoginNotCompletedError extends Error {}

const TIMING = {
  intervalMs: LOGIN_CHECK_INTERVAL_MS, stableMs: LOGIN_SUCCESS_STABLE_MS, timeoutMs: LOGIN_TIMEOUT_MS, untouchedTimeoutMs: LOGIN_TIMEOUT_MS,
};

interface LoginOptions {
  skipStored?: boolean;
  /** For an update, which waits while the window is open. */
  onWindow?: () => void;
  /** What to tell the user whose login was not completed. */
  advice?: string;
}

/** Signs in with the saved details, else lets the user do it in a window. */
export async function loginAgency(
  agencyId: AgencyId, { skipStored = false, onWindow, advice }: LoginOptions = {},
): Promise<SessionResult> {
  const agency = getAgency(agencyId);
  const session = beginSessionWork(agencyId);
  try {
    const saved = skipStored ? null : await autoLoginWithStored(agencyId);
    if (saved?.status === 'invalid') advice = t('scraper.wrongPassword', { agency: agency.name });
    if (saved?.status !== 'ok' && !session.isSignedOut()) {
      onWindow?.();
      await loginByHand(agency, session, onWindow ? UNTOUCHED_TIMEOUT_MS : LOGIN_TIMEOUT_MS);
    }
    if (session.isSignedOut()) throw new LoginNotCompletedError(`${agency.name} was signed out meanwhile.`);
  } catch (error) {
    logError(`[${agencyId}] Login failed:`, (error as Error).message);
    const message = error instanceof LoginNotCompletedError || isGone(error)
      ? advice ?? `${agency.name}: ${t('credentials.result.cancelled')}`
      : getSiteAdvice(error, agency.name) ?? t('login.failedMessage', { agency: agency.name });
    return {
      success: false,
      sessionValid: false,
      message,
      state: session.update({ status: 'loggedOut' }),
      error: (error as Error).message,
    };
  }
  info(`[${agencyId}] Login successful.`);
  return { success: true, sessionValid: true, state: session.update({ enabled: true, status: 'loggedIn' }) };
}

/**
 * Forgets the saved details and everything that the agency's site has stored. A refresh that is using the session ends:
 * a page of the site that went on could sign itself in again.
 */
export async function logoutAgency(agencyId: AgencyId): Promise<SessionResult> {
  const { name, partition } = getAgency(agencyId);
  const state = noteSignOut(agencyId);
  try {
    deleteCredentials(agencyId);
  } finally {
    // Also when the details can't be deleted now, which the user then hears.
    await Promise.all(getWindows().filter(({ session }) => session === partition).map(window => window.close()));
    await clearSession(partition);
  }
  // Another account may sign in next, of whose sales nothing has been read. Where no account is stored, nothing would tell
  // the two apart: an unfinished first import begins anew.
  const db = getDatabase();
  if (!findStoredAccount(db, agencyId)) forgetReadStretches(db, agencyId);
  return { success: true, message: t('logout.completedMessage', { agency: name }), state };
}

export function createLoginWindow(agency: AgencyConfig): Promise<AppWindow> {
  return createAgencyWindow(agency, {
    bounds: { width: 1200, height: 850 },
    minimumSize: { width: 900, height: 650 },
    maximizable: false,
    title: t('login.oneTimeTitle', { agency: agency.name }),
    // Signing in through another service needs them.
    popups: 'allow',
  });
}

/**
 * Brings it to the front, or the one that asks whether the user is human: the main window, which fills the screen, or that of another login
 * can lie over it.
 */
export async function showLoginWindow(agencyId: AgencyId): Promise<void> {
  const { partition } = getAgency(agencyId);
  const window = getWindows().find(each => each.session === partition && each.isVisible());
  if (!window) return;
  wantedWindows.add(window);
  await window.focus();
}

async function loginByHand(agency: AgencyConfig, session: SessionWork, untouchedTimeoutMs: number): Promise<void> {
  const window = await createLoginWindow(agency);
  try {
    noteSignIn(agency.id);
    await window.load(agency.loginUrl);
    await waitForSuccessfulLogin(window, agency, { ...TIMING, untouchedTimeoutMs });
    // Without a main window, the application ends when this one closes, and stores nothing more.
    session.update({ enabled: true, status: 'loggedIn' });
    // The saved details are tried again: a site in trouble can seem to refuse the right ones, too.
    setVainLogins(agency.id, 0);
  } finally {
    await window.close();
  }
}

/**
 * Resolves when the window has stayed on a signed-in page, or when the user closes it there after logging in. Rejects when it is closed
 * before, or the time is up.
 */
export async function waitForSuccessfulLogin(window: AppWindow, agency: AgencyConfig, timing = TIMING): Promise<void> {
  const { intervalMs, stableMs, timeoutMs, untouchedTimeoutMs } = timing;
  // A page that asks the user something in a dialog answers no script until then.
  const page = limitScripts(window, agency.name, SCRIPT_TIMEOUT_MS);
  let startedAt = performance.now();
  let isTouched = false;
  let hasRecovered = false;
  let signedInSince: number | null = null;
  // The first page can pass for signed in, and lead to the login only some time after it has loaded.
  let neededMs = LEADING_ON_MS;
  for (;;) {
    await sleep(intervalMs);
    // The browser knows whether somebody has clicked or typed in the page.
    isTouched ||= await page.runScript<boolean>('navigator.userActivation.hasBeenActive').catch(() => false);
    if (wantedWindows.delete(window)) [isTouched, startedAt] = [true, performance.now()];
    if (window.isDestroyed()) {
      if (signedInSince !== null && neededMs === stableMs) return;
      throw new LoginNotCompletedError(`Login for ${agency.name} was cancelled before login completed.`);
    }
    const patienceMs = isTouched ? timeoutMs : untouchedTimeoutMs;
    if (performance.now() - startedAt > patienceMs) {
      throw new LoginNotCompletedError(`Login for ${agency.name} timed out after ${patienceMs / 60_000} minutes.`);
    }
    const address = window.getUrl();
    if (await redirectIfNeeded(window, agency, address, hasRecovered)) {
      hasRecovered = true;
      signedInSince = null;
    // An error page or a bot check stands at the address of the page that it keeps back.
    } else if (!isAuthenticatedPage(agency, address) || await getPageStatus(page).catch(() => 0) >= 400) {
      signedInSince = null;
      neededMs = stableMs;
    } else if (signedInSince === null) {
      signedInSince = performance.now();
      info(`[${agency.id}] Authenticated page detected. Waiting for stability:`, redactUrl(address));
    } else if (performance.now() - signedInSince >= neededMs) {
      info(`[${agency.id}] Login successful:`, redactUrl(address));
      return;
    }
  }
}

/** Some sites end a successful sign-in on a page of no use. Resolves to whether the check page was loaded instead. */
export async function redirectIfNeeded(
  window: Pick<AppWindow, 'load'>, agency: AgencyConfig, address: string, hasRecovered: boolean,
): Promise<boolean> {
  if (hasRecovered) return false;
  try {
    const { hostname, pathname } = new URL(address);
    const isStray = agency.redirectHosts?.includes(hostname)
      || (hostname === agency.authenticatedHost && agency.redirectErrorPaths?.includes(withoutLanguage(pathname)));
    if (!isStray) return false;
    debug(`[${agency.id}] Redirecting from:`, redactUrl(address));
    await window.load(agency.checkUrl);
    return true;
  } catch (error) {
    debug(`[${agency.id}] Redirect recovery failed:`, (error as Error).message);
    return false;
  }
}
