import { isLeftPage, LoadError } from '../../platform/errors.ts';
import { debug } from '../../platform/logger.ts';
import type { Clock } from '../common/clock.ts';
import { isPageOf, waitForSite } from '../scraper/getty/accountManagement.ts';
import { contributorSite } from '../scraper/getty/sites.ts';
import { createDrawnLook, DRAWN_TIMEOUT_MS, pollPage } from '../scraper/pages/pageLoading.ts';
import { lookInPage } from '../scraper/pages/pageScript.ts';
import { type PageFetchResult, requestJson } from '../scraper/pages/requestKit.ts';
import type { ScrapeWindow } from '../scraper/pages/scrapeWindow.ts';
import { repeatAttempt, requireNoTrouble } from '../scraper/pages/site.ts';
import { createConnectionError, ERROR_KIND, type ErrorKind, GettyScrapeError } from '../scraper/pages/siteError.ts';
import { autoLoginWithStored } from './autoLogin/index.ts';
import { deleteCredentials } from './credentialStore.ts';
import { loginAgency } from './login.ts';
import type { RefreshRun } from './runSteps.ts';
import { beginSessionWork } from './sessionState.ts';

/** The page from which the contributor interface is asked. */
export const ESP_BATCHES_URL = `${contributorSite.origin}/contribute/batches`;
/** Asked only for the status of its answer. */
const SESSION_PROBE_PATH = '/api/account/v1/users/current';

const SESSION_CHECK = 'session check';
/** The script that asks the site can come late. */
const RENEWAL_SETTLED_MS = 2000;

/** The ways to sign in, so that a test can stand in for them. */
const waysIn = { autoLoginWithStored, loginAgency };

/**
 * Leaves the window on the contributor's batches, signed in: with the session that is there, else with the saved details,
 * else by the user in a window.
 */
export async function ensureEspLogin(
  { scrapeWindow, clock, isUnattended, report }: Pick<RefreshRun, 'scrapeWindow' | 'clock' | 'isUnattended' | 'report'>,
  outside = waysIn,
): Promise<void> {
  const session = beginSessionWork('getty');
  const isSignedIn = async (): Promise<boolean> => {
    const isValid = await openEspAndCheck(scrapeWindow, clock);
    session.update({ status: isValid ? 'loggedIn' : 'loggedOut' });
    return isValid;
  };
  if (await isSignedIn()) return;

  const result = await outside.autoLoginWithStored('getty');
  const { status: saved } = result;
  debug(`[getty] Saved login result: ${saved}`);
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
  if (session.isSignedOut()) throw createLoginError(ERROR_KIND.SIGNED_OUT, 'The user has signed out meanwhile.');

  const askUser = () => outside.loginAgency('getty', { skipStored: true, onWindow: () => report('login') });
  if (isUnattended || !(await askUser()).success) {
    throw saved === 'noCredentials'
      ? createLoginError(ERROR_KIND.SIGNED_OUT, 'There is no saved login, and nobody has signed in by hand.')
      : createLoginError(ERROR_KIND.CAPTCHA, 'Getty needs a manual step (CAPTCHA or 2FA) that nobody has completed.');
  }
  if (await isSignedIn()) return;
  throw createLoginError(ERROR_KIND.LOGIN, 'The contributor page still shows the sign-in page after logging in.');
}

/**
 * The contributor page alone doesn't tell whether somebody is signed in: it shows itself first, and makes way for the
 * sign-in page when its own requests fail.
 */
function openEspAndCheck(scrapeWindow: ScrapeWindow, clock: Clock): Promise<boolean> {
  return repeatAttempt(contributorSite, { step: SESSION_CHECK, clock }, async () => {
    try {
      await scrapeWindow.load(ESP_BATCHES_URL);
    } catch (error) {
      // The site can lead on to its sign-in page before the batches have loaded.
      if (!(error instanceof LoadError)) throw error;
    }
    // Another site can stand on the way and lead on by itself. If it stays, it asks for the login, whatever it answers to a request.
    const isThere = (): boolean => isPageOf(contributorSite, scrapeWindow);
    if (!isThere() && !await waitForSite(scrapeWindow, contributorSite, clock)) return false;
    const probe = async (): Promise<Pick<PageFetchResult, 'status' | 'code'>> => {
      const answer = await requestJson(scrapeWindow, SESSION_PROBE_PATH).catch((error: unknown) => {
        if (!isLeftPage(error)) throw error;
      });
      // Meanwhile, the page can have made way for that of another site.
      return answer && isThere() ? answer : { status: 401 };
    };
    let answer = await probe();
    if (answer.status === 401) {
      // The page can renew a session that has run out, as soon as the site has refused its own first request.
      const look = createDrawnLook(scrapeWindow, async () => !scrapeWindow.isLoading(), clock, { getSettledMs: () => RENEWAL_SETTLED_MS });
      await pollPage(look, { timeoutMs: DRAWN_TIMEOUT_MS, clock });
      answer = await probe();
    }
    const { status, code } = answer;
    // Without a session, the site can lead to another host, from which a page gets no answer.
    if (code && await lookInPage(scrapeWindow, (page, path) => page.isLedAway(path), SESSION_PROBE_PATH)) return false;
    // A site in trouble tells nothing about the session, and a sign-in would fail there too.
    if (code) throw createConnectionError(contributorSite.name, code);
    requireNoTrouble(contributorSite, SESSION_CHECK, status);
    return status === 200;
  });
}

function createLoginError(kind: ErrorKind, message: string): GettyScrapeError {
  return new GettyScrapeError({ step: 'login', kind, message, expected: 'a signed-in contributor page' });
}
