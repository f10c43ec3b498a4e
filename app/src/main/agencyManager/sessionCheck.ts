import { debug, error as logError, info, redactUrl } from '../../platform/logger.ts';
import type { AgencyId, SessionResult } from '../../shared/agencies.ts';
import { getAgency } from '../agencies/agencies.ts';
import { type Clock, systemClock } from '../common/clock.ts';
import { t } from '../common/translations.ts';
import type { ScrapeWindow } from '../scraper/pages/scrapeWindow.ts';
import { getSiteAdvice } from '../scraper/pages/siteAdvice.ts';
import { createScrapeWindow, LEADING_ON_MS, loadSessionPage, showsAuthenticatedPage } from './agencyWindows.ts';
import { autoLoginWithStored } from './autoLogin/index.ts';
import { loginAgency, redirectIfNeeded } from './login.ts';
import { beginSessionWork } from './sessionState.ts';

interface SessionCheckOptions {
  /** Nobody has asked for this check just now: no login window opens, and only the saved details can sign in. */
  isUnattended?: boolean;
  /** The check page was no proof: now the one for logging in tells, as it leads on whoever is signed in. */
  isLoginDoubtful?: boolean;
  onLoginWindow?: () => void;
  createWindow?: typeof createScrapeWindow;
  /** Takes the window over, to go on in it, when the session is still signed in. */
  keepWindow?: (window: ScrapeWindow) => void;
  clock?: Clock;
}

/** Looks whether the stored session is still signed in, and signs in again when it is not. */
export async function checkAgencySession(
  agencyId: AgencyId,
  {
    isUnattended = false, isLoginDoubtful = false, onLoginWindow, createWindow = createScrapeWindow, keepWindow, clock = systemClock,
  }: SessionCheckOptions = {},
): Promise<SessionResult> {
  const agency = getAgency(agencyId);
  const session = beginSessionWork(agencyId);
  let window: ScrapeWindow | undefined;
  try {
    session.update({ status: 'checking' });
    window = await createWindow(agency);
    debug(`[${agencyId}] Session check user agent:`, await window.getUserAgent());
    await loadSessionPage(window, agency, isLoginDoubtful ? agency.loginUrl : agency.checkUrl, clock);
    // Some time after it has loaded, a page for logging in can lead on whoever is still signed in, and one for members all others.
    if (isLoginDoubtful || !await showsAuthenticatedPage(agency, window)) await clock.sleep(LEADING_ON_MS);
    await redirectIfNeeded(window, agency, window.getUrl(), false);
    debug(`[${agencyId}] Session check ended on:`, redactUrl(window.getUrl()));
    const isStillSignedIn = await showsAuthenticatedPage(agency, window);
    // Closed before `isSignedOut` is asked, as a logout can come meanwhile: that user is not to be asked to log in again.
    if (!isStillSignedIn || !keepWindow) await window.close();
    if (session.isSignedOut()) throw new Error(`${agency.name} was signed out meanwhile.`);

    if (isStillSignedIn) {
      const state = session.update({ status: 'loggedIn' });
      if (keepWindow) {
        keepWindow(window);
        window = undefined;
      }
      return { success: true, sessionValid: true, message: t('session.valid', { agency: agency.name }), state };
    }
    session.update({ status: 'loggedOut' });
    info(`[${agencyId}] Stored session expired.`);
    let advice = t('scraper.sessionEnded', { agency: agency.name });
    if (!isUnattended) return await loginAgency(agencyId, { onWindow: onLoginWindow, advice });
    const saved = await autoLoginWithStored(agencyId, clock);
    if (saved.status === 'error') throw new Error(saved.message);
    if (saved.status === 'invalid') advice = t('scraper.wrongPassword', { agency: agency.name });
    const isSignedIn = saved.status === 'ok' && !session.isSignedOut();
    return {
      success: isSignedIn,
      sessionValid: isSignedIn,
      message: isSignedIn ? undefined : advice,
      state: session.update({ status: isSignedIn ? 'loggedIn' : 'loggedOut' }),
    };
  } catch (error) {
    logError(`[${agencyId}] The session could not be checked:`, error);
    return {
      success: false,
      sessionValid: false,
      message: getSiteAdvice(error, agency.name) ?? t('session.checkFailed', { agency: agency.name }),
      state: session.update({ status: 'error' }),
      error: (error as Error).message,
    };
  } finally {
    await window?.close();
  }
}
