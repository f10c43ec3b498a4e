import { isWindowGone } from '../../../platform/errors.ts';
import { warn } from '../../../platform/logger.ts';

/** What another attempt at the same page would bring. */
type Outlook =
  /** Success, very likely: the connection or the site had a moment of weakness. */
  | 'passing'
  /** The same again. */
  | 'lasting'
  | 'unclear';

/** The passing ones among the browser's reasons why nothing was loaded. */
const TRANSIENT_LOAD_ERRORS = new Set([
  'ERR_NETWORK_CHANGED', 'ERR_INTERNET_DISCONNECTED', 'ERR_CONNECTION_RESET', 'ERR_CONNECTION_CLOSED',
  'ERR_CONNECTION_TIMED_OUT', 'ERR_NAME_NOT_RESOLVED', 'ERR_EMPTY_RESPONSE', 'ERR_NETWORK_IO_SUSPENDED',
]);

/** Our own reason: nobody has answered the site's bot check. */
export const UNSOLVED_CHALLENGE = 'UNSOLVED_CHALLENGE';

/** With these, every other page fails too: the site doesn't answer, the computer is offline, or a bot check is unsolved. */
const OUT_OF_REACH = new Set([
  'ERR_TIMED_OUT', 'ERR_INTERNET_DISCONNECTED', 'ERR_NAME_NOT_RESOLVED', 'ERR_ADDRESS_UNREACHABLE', UNSOLVED_CHALLENGE,
]);

interface Details {
  outlook?: Outlook;
  /** The browser's own name of the reason when nothing was loaded: "ERR_CONNECTION_RESET". */
  code?: string;
  /** The HTTP status of an error page. */
  status?: number;
  cause?: unknown;
}

/** An agency's site did not give what was asked of it. The message is for the log and for reports. */
export class SiteError extends Error {
  override name = 'SiteError';
  readonly outlook: Outlook;
  readonly code: string | null;
  readonly status: number | null;

  constructor(message: string, { outlook = 'unclear', code, status, cause }: Details = {}) {
    super(message, { cause });
    this.outlook = outlook;
    this.code = code ?? null;
    this.status = status ?? null;
  }
}

/** The site asks for a login, in the middle of a run. */
export class SessionError extends SiteError {
  override name = 'SessionError';

  constructor(agencyName: string, step: string) {
    super(`${agencyName} ${step}: the site has ended the session. Please log in again.`, { outlook: 'lasting' });
  }
}

/** The site asks whether its visitor is human. Only the user can answer. */
export class ChallengeError extends SiteError {
  override name = 'ChallengeError';
  readonly step: string;

  constructor(agencyName: string, step: string) {
    super(`${agencyName} ${step}: bot check shown`, { outlook: 'lasting' });
    this.step = step;
  }
}

/** The site was not reached, or did not answer in time. The latter is lasting: every other page would take as long. */
export function createConnectionError(agencyName: string, code: string, cause?: unknown): SiteError {
  const isTimeout = code === 'ERR_TIMED_OUT';
  const message = isTimeout ? `${agencyName} did not answer.` : `${agencyName} could not be reached: ${code}`;
  const outlook = isTimeout ? 'lasting' : TRANSIENT_LOAD_ERRORS.has(code) ? 'passing' : 'unclear';
  return new SiteError(message, { outlook, code, cause });
}

/** Whether the site did not answer in time. */
export function isTimeout(error: unknown): boolean {
  return error instanceof SiteError && error.code === 'ERR_TIMED_OUT';
}

/** Whether all else would fail as well: the session has ended, for example, or a logout has closed the window. */
export function isLasting(error: unknown): boolean {
  return isOutOfReach(error) || (error instanceof SiteError && error.outlook === 'lasting');
}

/** For a page that the site need not have: null when it answers that there is none. */
export async function nullIfMissing<Found>(reading: Promise<Found>): Promise<Found | null> {
  return reading.catch((error: unknown) => {
    if (error instanceof SiteError && error.status === 404) return null;
    throw error;
  });
}

/** For one page of many: `instead` when the site shows an error or another page, as it may always do for this one. */
export async function unlessBroken<Found>(reading: Promise<Found>, instead: Found): Promise<Found> {
  return reading.catch((error: unknown) => {
    if (!(error instanceof SiteError) || error.code !== null || isLasting(error)) throw error;
    warn(error.message);
    return instead;
  });
}

/**
 * Whether reading on makes no sense now, as when a logout has closed the window: the run ends, also where it goes on after
 * other failures.
 */
export function isOutOfReach(error: unknown): boolean {
  return isWindowGone(error) || (error instanceof SiteError && OUT_OF_REACH.has(error.code ?? ''));
}
