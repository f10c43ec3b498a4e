import { isWindowGone } from '../../../platform/errors.ts';
import { redactUrl, warn } from '../../../platform/logger.ts';
import type { AgencyId } from '../../../shared/agencies.ts';
import { getBaseDomain } from '../../agencies/agencyDomains.ts';
import { type Clock, systemClock } from '../../common/clock.ts';
import { ChallengeError, isRetryableStatus, isTimeout, SessionError, SiteError } from './siteError.ts';

/** One agency's site, as its readers name and recognise it. */
export interface AgencySite {
  id: AgencyId;
  /** The agency's name in messages. */
  name: string;
  origin: string;
  /** Words with which a page asks whether the visitor is human. Titles can have them, too: they tell only where the wanted page is missing. */
  botCheck?: RegExp;
  /** The path of the page that a signed-out visitor gets instead, where `SIGN_IN_PATH` doesn't match it. */
  signedOutPath?: string;
  /** Needs no session. It can lead its visitors to another subdomain, and have status 404 where a search finds nothing. */
  isPublic?: boolean;
}

type NamedSite = Pick<AgencySite, 'id' | 'name'>;

/** What the site has answered with. */
export interface SiteView {
  /** After all redirects. */
  address: string;
  /** The HTTP status; 0 when it is not known. */
  status: number;
  /** Whether it has the words of the bot check. */
  isBotCheck: boolean;
}

/** What every request to a site has in common. */
export interface SiteRequest {
  /** What is read there, as messages name it: "portfolio counts". */
  step: string;
  /** How often it is tried in all. Default 3. */
  attempts?: number;
  /** The pause after the nth failed attempt is n times as long, unless its error tells another. Default 3 seconds. */
  retryDelayMs?: number;
  /** Tries again also when the answer is not as expected, not only when the site had a moment of weakness. */
  repeatsAlways?: boolean;
  /** Hears of failed attempts. By default, they are warnings. */
  log?: (text: string) => void;
  clock?: Clock;
}

/** How often a page is tried that doesn't answer in time, or in whose place the site shows another, such as its news. */
const FEW_ATTEMPTS = 2;

const SIGN_IN_PATH = /^\/(log|sign)-?in\b/i;

/** Fails when a sign-in page, a bot check or an error page would otherwise pass for a page without content. */
export function requireSitePage(site: AgencySite, step: string, wanted: URL, view: SiteView): void {
  const { name, botCheck, isPublic } = site;
  const { host, pathname } = new URL(view.address);
  const isElsewhere = isPublic ? getBaseDomain(view.address) !== getBaseDomain(wanted.href) : host !== wanted.host;
  const isSignIn = isSignInPage(site, pathname) && !isSignInPage(site, wanted.pathname);
  if (isElsewhere || isSignIn || (view.status === 401 && !view.isBotCheck)) throw new SessionError(name, step);
  if (view.status < 400 || (isPublic && view.status === 404)) return;
  throw view.isBotCheck || (botCheck && view.status === 403) ? new ChallengeError(name, step) : createStatusError(site, step, view.status);
}

/** Fails when the site is busy or out of order. For a step that itself judges all other answers, such as a refused login. */
export function requireNoTrouble(site: NamedSite, step: string, status: number): void {
  if (isRetryableStatus(status)) throw createStatusError(site, step, status);
}

export function createStatusError({ name }: NamedSite, step: string, status: number): SiteError {
  return new SiteError(`${name} ${step}: the site answered with status ${status}.`, { status });
}

/** An address that a page names, if it is the site's own. No other is opened in the signed-in session. */
export function requireOwnAddress(site: AgencySite, step: string, address: string): string {
  const own = findOwnAddress(site, address);
  if (own !== null) return own;
  throw new SiteError(`${site.name} ${step}: the page names an address outside of the site: ${redactUrl(address)}`);
}

/** The address at the site's origin; null for another site's. For people, sites write theirs also with "http", or without "www". */
export function findOwnAddress({ origin }: AgencySite, address: string): string | null {
  const getSite = ({ protocol, host }: URL): string => `${protocol.replace('https', 'http')}${host.replace(/^www\./, '')}`;
  const named = URL.canParse(address, origin) ? new URL(address, origin) : null;
  return named && getSite(named) === getSite(new URL(origin)) ? origin + named.pathname + named.search : null;
}

export function createStructureError({ name }: AgencySite, step: string): SiteError {
  return new SiteError(`${name} ${step}: expected page structure not found`);
}

/** Tries again where that can help, at a visitor's pace. `attempt` gets its number, from 1. */
export async function repeatAttempt<Result>(
  site: NamedSite, request: SiteRequest, attempt: (count: number) => Promise<Result>,
): Promise<Result> {
  const { step, retryDelayMs = 3000, repeatsAlways = false, log = warn, clock = systemClock } = request;
  for (let count = 1; ; count += 1) {
    try {
      return await attempt(count);
    } catch (error) {
      const attempts = countAttempts(error, request);
      const reason = (error as Error).message.replace(`${site.name} ${step}: `, '');
      if (attempts > 1) log(`[${site.id}] ${step}: attempt ${count} of ${attempts} failed: ${reason}`);
      if (count >= attempts) {
        // A site that was not reached has not changed.
        const isUnclear = !(error instanceof SiteError) || (error.outlook === 'unclear' && error.code === null);
        if (attempts === 1 || !repeatsAlways || !isUnclear) throw error;
        throw new SiteError(`Could not load ${site.name} ${step} after ${attempts} attempts. Last error: ${reason}`);
      }
      await clock.sleep((error as Partial<SiteError>).pauseMs ?? count * retryDelayMs);
    }
  }
}

/** How often in all a page is tried that has failed in this way. */
function countAttempts(error: unknown, { attempts = 3, repeatsAlways = false }: SiteRequest): number {
  const { outlook, status, code } = error instanceof SiteError ? error : { outlook: 'unclear', status: 0, code: null };
  // There is no such page, and there won't be one in a moment.
  if (status === 404) return 1;
  if (outlook === 'passing' || (outlook === 'unclear' && repeatsAlways && !isWindowGone(error))) return attempts;
  const isOtherAnswer = outlook === 'unclear' && code === null && (status === null || status === 200);
  return isOtherAnswer || isTimeout(error) ? Math.min(attempts, FEW_ATTEMPTS) : 1;
}

function isSignInPage({ signedOutPath }: AgencySite, path: string): boolean {
  const ownPath = withoutLanguage(path);
  return SIGN_IN_PATH.test(ownPath) || ownPath === signedOutPath;
}

/** For visitors from other countries, sites can put a language before their paths: "/es/login". */
export function withoutLanguage(path: string): string {
  return path.replace(/^\/[a-z]{2}(?=\/|$)/i, '') || '/';
}
