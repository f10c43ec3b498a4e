import { isLeftPage, LoadError } from '../../platform/errors.ts';
import type { AgencyConfig } from '../../shared/agencies.ts';
import { getAgency } from '../agencies/agencies.ts';
import type { Clock } from '../common/clock.ts';
import { contributorSite } from '../scraper/getty/sites.ts';
import { requestJson } from '../scraper/pages/requestKit.ts';
import type { ScrapeWindow } from '../scraper/pages/scrapeWindow.ts';
import { repeatAttempt, requireNoTrouble } from '../scraper/pages/site.ts';
import { createConnectionError, ERROR_KIND, type ErrorKind, GettyScrapeError } from '../scraper/pages/siteError.ts';
import { autoLoginWithStored } from './autoLogin/index.ts';
import { deleteCredentials } from './credentialStore.ts';
import { loginAgency } from './login.ts';
import { beginSessionWork } from './sessionState.ts';

/** The page from which the contributor interface is asked. */
export const ESP_BATCHES_URL = `${contributorSite.origin}/contribute/batches`;
/** Asked only for the status of its answer. */
export const SESSION_PROBE_PATH = '/api/account/v1/users/current';

const SESSION_CHECK = 'session check';

interface LoginOptions {
  scrapeWindow: ScrapeWindow;
  clock?: Clock;
  /** Nobody has asked for this update just now: no login window opens. */
  isUnattended?: boolean;
  /** Told of 'login' when a window waits for the user. */
  report?: (stage: string) => void;
  log?: (text: string) => void;
}

/** The ways to sign in, so that a test can stand in for them. */
const waysIn = { autoLoginWithStored, loginAgency };

/**
 * Leaves the window on the contributor's batches, signed in: with the session that is there, else with the saved details,
 * else by the user in a window.
 */
export async function ensureEspLogin(
  { scrapeWindow, clock, isUnattended = false, report = () => {}, log = () => {} }: LoginOptions, outside = waysIn,
): Promise<void> {
  const session = beginSessionWork('getty');
  const isSignedIn = async (): Promise<boolean> => {
    const isValid = await openEspAndCheck(scrapeWindow, getAgency('getty'), clock);
    session.update({ status: isValid ? 'loggedIn' : 'loggedOut' });
    return isValid;
  };
  if (await isSignedIn()) return;

  const result = await outside.autoLoginWithStored('getty');
  const { status: saved } = result;
  log(`[getty] Saved login result: ${saved}`);
  if (isUnattended && result.status === 'error') {
    // The next update may get on with the same details.
    session.update({ status: 'error' });
    throw new Error(result.message);
  }
  if (saved === 'ok' && await isSignedIn()) return;
  if (saved === 'invalid') {
    deleteCredentials('getty');
    throw createLoginError(ERROR_KIND.LOGIN, 'Getty rejected the saved username or password.');
  }
  // Asked before the reading window: a sign-out closes it, but that may not be done yet.
  if (session.isSignedOut()) throw createLoginError(ERROR_KIND.SIGNED_OUT, 'The user has signed out meanwhile.');
  requireOpenWindow(scrapeWindow);

  if (!isUnattended) log('[getty] Opening the visible login window.');
  const askUser = () => outside.loginAgency('getty', { skipStored: true, onWindow: () => report('login') });
  if (isUnattended || !(await askUser()).success) {
    throw saved === 'noCredentials'
      ? createLoginError(ERROR_KIND.SIGNED_OUT, 'There is no saved login, and nobody has signed in by hand.')
      : createLoginError(ERROR_KIND.CAPTCHA, 'Getty needs a manual step (CAPTCHA or 2FA) that nobody has completed.');
  }
  if (await isSignedIn()) return;
  throw createLoginError(ERROR_KIND.LOGIN, 'The contributor page still shows the sign-in page after logging in.');
}

export function isSignedInEspUrl(address: string, { authenticatedHost }: AgencyConfig): boolean {
  if (!URL.canParse(address)) return false;
  const { hostname, pathname } = new URL(address);
  return hostname === authenticatedHost && !pathname.startsWith('/sign-in');
}

/**
 * The contributor page alone doesn't tell whether somebody is signed in: it shows itself first, and makes way for the
 * sign-in page when its own requests fail.
 */
export async function probeEspSession(scrapeWindow: ScrapeWindow): Promise<boolean> {
  const answer = await requestJson(scrapeWindow, SESSION_PROBE_PATH).catch((error: unknown) => {
    if (isLeftPage(error)) return null;
    throw error;
  });
  if (!answer) return false;
  const { status, code } = answer;
  // A site in trouble tells nothing about the session, and a sign-in would fail there too.
  if (code) throw createConnectionError(contributorSite.name, code);
  requireNoTrouble(contributorSite, SESSION_CHECK, status);
  return status === 200;
}

function openEspAndCheck(scrapeWindow: ScrapeWindow, agency: AgencyConfig, clock?: Clock): Promise<boolean> {
  return repeatAttempt(contributorSite, { step: SESSION_CHECK, clock }, async () => {
    requireOpenWindow(scrapeWindow);
    await scrapeWindow.load(ESP_BATCHES_URL).catch((error: unknown) => {
      // The site can lead on to its sign-in page before the batches have loaded.
      if (!(error instanceof LoadError)) throw error;
    });
    return isSignedInEspUrl(scrapeWindow.getUrl(), agency) && probeEspSession(scrapeWindow);
  });
}

/** A user who signs out meanwhile closes the reading window, and is not to be asked to sign in again. */
function requireOpenWindow(scrapeWindow: ScrapeWindow): void {
  if (scrapeWindow.isDestroyed()) throw new Error('The reading window of Getty Images was closed.');
}

function createLoginError(kind: ErrorKind, message: string): GettyScrapeError {
  return new GettyScrapeError({ step: 'login', kind, message, expected: 'a signed-in contributor page' });
}
