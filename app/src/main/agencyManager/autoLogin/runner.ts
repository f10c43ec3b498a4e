import { isLeftPage } from '../../../platform/errors.ts';
import { debug } from '../../../platform/logger.ts';
import type { AgencyConfig, AgencyId } from '../../../shared/agencies.ts';
import { getAgency } from '../../agencies/agencies.ts';
import { getAgencyDomains, isAgencyHost } from '../../agencies/agencyDomains.ts';
import { type Clock, systemClock } from '../../common/clock.ts';
import { getPageStatus } from '../../scraper/pages/openPage.ts';
import { isWaiting } from '../../scraper/pages/pageAnswers.ts';
import type { ScrapeWindow } from '../../scraper/pages/scrapeWindow.ts';
import { withoutLanguage } from '../../scraper/pages/site.ts';
import { getSiteAdvice } from '../../scraper/pages/siteAdvice.ts';
import { createSessionCheckWindow, LEADING_ON_MS, loadSessionPage, showsAuthenticatedPage } from '../agencyWindows.ts';
import type { Credentials } from '../credentialStore.ts';

/** What a form script found in the page, and what it did there. */
export type FormAnswer =
  /** Something that only the user can answer. */
  | 'challenge'
  /** It sent the user name, or the password. */
  | 'username' | 'password'
  /** The form was sent before, on this page or on another. */
  | 'waiting'
  /** It did something that makes the form appear or work. */
  | 'opening'
  | 'unknown';

/** What one poll of the sign-in page brings. */
interface Look {
  answer: FormAnswer;
  /** How many texts that reject the details were on the page before the form script acted; null without the form for them. */
  complaints: number | null;
}

/** How the runner signs in to one agency. */
export interface Driver {
  /**
   * The page script of every poll: it takes the next step that the page offers and returns a `FormAnswer`. Once the password
   * was sent, it sends nothing more: a site that refuses it would lock the account.
   */
  buildFormScript(credentials: Credentials, ownDomains: string[], isPasswordSent: boolean): string;
  /** The page script that counts the texts with which the page rejects the details. */
  invalidScript: string;
  /** How long the form may stand after the password was sent: some sites sign in slowly. Default 12,000. */
  settleMs?: number;
}

export type AutoLoginResult =
  | { status: 'ok' | 'invalid' | 'noCredentials' }
  /**
   * The site asks for more than the details can answer, or neither signs in nor refuses. When it still shows its form after
   * they were sent, or doesn't answer the password, it may have refused them: then they are doubtful.
   */
  | { status: 'needsUser'; isDoubtful?: boolean }
  | { status: 'error'; message: string; advice?: string };

const STEP_TIMEOUT_MS = 20_000;
const POLL_MS = 500;
/** The script of a page can start so much later than the page has loaded. Until then, the form does nothing. */
const LISTENING_MS = 1500;
/** A site can ask for the user name on two pages. If it asks on a third one, it has not accepted the name. */
const MOST_USERNAME_PAGES = 2;

/** Signs in with these details in a hidden window. Never rejects. */
export async function attemptAutoLogin(
  agencyId: AgencyId, credentials: Credentials, driver: Driver, clock = systemClock,
): Promise<AutoLoginResult> {
  let window: ScrapeWindow | undefined;
  try {
    const agency = getAgency(agencyId);
    window = await createSessionCheckWindow(agency, STEP_TIMEOUT_MS);
    // From now on, it follows what its pages ask for.
    await window.getAnswers();
    await loadSessionPage(window, agency, agency.loginUrl, clock);
    return await signIn(window, agency, credentials, driver, clock);
  } catch (error) {
    const { message } = error as Error;
    debug(`[${agencyId}] Auto login failed:`, message);
    const advice = getSiteAdvice(error, getAgency(agencyId).name);
    return { status: 'error', message, ...(advice && { advice }) };
  } finally {
    await window?.close();
  }
}

async function signIn(
  window: ScrapeWindow, agency: AgencyConfig, credentials: Credentials, driver: Driver, clock: Clock,
): Promise<AutoLoginResult> {
  const startedAt = clock.now();
  const traceAddress = createTrace(agency.id, clock);
  const traceStep = createTrace(agency.id, clock);
  let submits = 0;
  /** When a page was last loading, or a form was sent. */
  let lastStepAt = startedAt;
  let hasFollowedLanding = false;
  let signedInSince: number | null = null;
  let isPasswordSent = false;
  let latestAnswer: FormAnswer = 'unknown';
  let complaintsBefore = 0;
  /** Many sites take the text that rejects the details away again after some seconds. It counts as long as their form stays. */
  let isRejected = false;
  /** What the answer to the password seems to mean. If the page for logging in then leads on, it was news or the like. */
  let verdict: AutoLoginResult | null = null;

  for (; clock.now() - startedAt < 3 * STEP_TIMEOUT_MS; await clock.sleep(POLL_MS)) {
    if (window.isDestroyed()) return { status: 'error', message: 'Login window closed.' };
    const address = window.getUrl();
    traceAddress('at', address);
    // A site can also refuse the password by not answering.
    if (address === '' && isPasswordSent) return verdict ?? { status: 'needsUser', isDoubtful: true };
    if (address === '') throw new Error(`${agency.name}: the page after the sign-in form could not be loaded`);
    if (await showsAuthenticatedPage(agency, window)) {
      const result = await confirmSignIn();
      if (result) return result;
      continue;
    }
    signedInSince = null;
    if (hasStrayed(address)) {
      await window.load(agency.checkUrl).catch(() => {});
      continue;
    }
    if (window.isLoading()) lastStepAt = clock.now();
    const waitedMs = clock.now() - lastStepAt;
    if (verdict && waitedMs > LEADING_ON_MS) return verdict;
    if (verdict || waitedMs < LISTENING_MS) continue;

    const formScript = driver.buildFormScript(credentials, getAgencyDomains(agency.id), isPasswordSent);
    const lookScript = `{ complaints: ${driver.invalidScript}, answer: ${onlyOnOwnPage(agency.id, address, formScript)} }`;
    const look = await window.runScript<Look>(`(${lookScript})`).catch(ignoreLeftPage);
    if (!look) continue;
    const { answer, complaints } = look;
    latestAnswer = answer;
    traceStep(`step=${answer}`, address);
    // Some pages always have a text that reads like a refusal: what is there before the details are sent doesn't count. But
    // on the page that follows the user name, such a text can be the refusal of that name.
    if (submits === 0 || answer === 'password') complaintsBefore = complaints ?? 0;
    isRejected = answer !== 'password' && complaints !== null && (isRejected || complaints > complaintsBefore);
    // The page's script can still wait for the answer to the password, and the form for a bot check before it can be sent. Both have an end.
    const isLate = waitedMs > STEP_TIMEOUT_MS;
    const isAnswered = isPasswordSent && waitedMs > (driver.settleMs ?? 12_000) && (isLate || !await isWaiting(window));
    if (answer === 'username' || answer === 'password') {
      submits += 1;
      lastStepAt = clock.now();
      isPasswordSent = answer === 'password';
      if (!isPasswordSent && submits > MOST_USERNAME_PAGES) break;
    } else if (answer === 'challenge' || isAnswered || (isLate && answer === 'opening')) {
      if (!isPasswordSent) break;
      verdict = judge();
      await window.load(agency.loginUrl).catch(() => {});
      lastStepAt = clock.now();
    }
  }
  return verdict ?? judge();

  function judge(): AutoLoginResult {
    if (latestAnswer !== 'challenge' && isRejected) return { status: 'invalid' };
    const isDoubtful = submits > 0 && ['username', 'waiting', 'opening'].includes(latestAnswer);
    return { status: 'needsUser', ...(isDoubtful && { isDoubtful }) };
  }

  /** Null as long as the signed-in page may still lead on. */
  async function confirmSignIn(): Promise<AutoLoginResult | null> {
    signedInSince ??= clock.now();
    if (clock.now() - signedInSince < LEADING_ON_MS) return null;
    if (await getPageStatus(window) < 400) return { status: 'ok' };
    // An error page or a bot check stands at the address of the page that it keeps back.
    await loadSessionPage(window, agency, agency.checkUrl, clock);
    signedInSince = null;
    return await getPageStatus(window) < 400 ? null : { status: 'needsUser' };
  }

  /**
   * Whether the site has led to a page from which the signed-in one has to be opened. Before a form was sent, that is done
   * only once: visitors who are not signed in can land on the same page.
   */
  function hasStrayed(address: string): boolean {
    const { hostname, pathname } = new URL(address);
    if (agency.redirectErrorPaths?.includes(withoutLanguage(pathname)) && (!hasFollowedLanding || submits > 0)) {
      hasFollowedLanding = true;
      return true;
    }
    return agency.redirectHosts?.includes(hostname) ?? false;
  }
}

/**
 * The details go only into secure pages of the agency's own. A page can falsify all that a script asks there about it,
 * except `location`, which tells whether it is still the page at this address.
 */
function onlyOnOwnPage(agencyId: AgencyId, address: string, script: string): string {
  const { protocol, hostname, origin } = new URL(address);
  const isSecure = protocol === 'https:' || hostname.endsWith('.localhost');
  return isSecure && isAgencyHost(hostname, [agencyId]) ? `location.origin === ${JSON.stringify(origin)} ? ${script} : 'unknown'` : `'unknown'`;
}

/** The site may go on to its next page while the script runs. */
function ignoreLeftPage(error: Error): null {
  if (isLeftPage(error)) return null;
  throw error;
}

/** Prints where the attempt stands whenever that has changed. Only paths: the rest of an address can hold secrets. */
function createTrace(agencyId: AgencyId, clock: Clock): (event: string, address: string) => void {
  const startedAt = clock.now();
  let lastLine = '';
  return (event, address) => {
    const line = `${event} ${URL.canParse(address) ? new URL(address).pathname : '?'}`;
    if (line === lastLine) return;
    lastLine = line;
    debug(`[${agencyId}] Auto login:`, line, `(+${Math.floor((clock.now() - startedAt) / 1000)}s)`);
  };
}
