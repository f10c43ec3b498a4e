import { isWindowGone } from '../../../platform/errors.ts';
import { redactUrl } from '../../../platform/logger.ts';
import type { AgencyId } from '../../../shared/agencies.ts';
import { addresses } from '../../addresses.ts';
import { isOwnTrouble } from '../../common/trouble.ts';

/** Stable keys: reports carry them, and the user's message depends on them. */
export const ERROR_KIND = {
  /** The saved user name or password was rejected. */
  LOGIN: 'login',
  /** There is no saved login, and nobody has signed in by hand. */
  SIGNED_OUT: 'signed-out',
  /** The site needs the user: a picture test or a second sign-in step. */
  CAPTCHA: 'captcha',
  /** The site has ended the session, or rejects it. */
  AUTH: 'auth',
  HTTP: 'http',
  NETWORK: 'network',
  /** The answer is not what the step expects: the interface has changed. */
  SHAPE: 'shape',
  UNKNOWN: 'unknown',
} as const;

export type ErrorKind = (typeof ERROR_KIND)[keyof typeof ERROR_KIND];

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
  // Where a site leads on by "http", the browser waits only seconds for the encrypted page, and loads no other.
  'ERR_BLOCKED_BY_CLIENT',
]);

/** Our own reason: nobody has answered the site's bot check. */
export const UNSOLVED_CHALLENGE = 'UNSOLVED_CHALLENGE';

/** With these, every other page fails too: the site doesn't answer, the computer is offline, or a bot check is unsolved. */
const OUT_OF_REACH = new Set([
  'ERR_TIMED_OUT', 'ERR_INTERNET_DISCONNECTED', 'ERR_NAME_NOT_RESOLVED', 'ERR_ADDRESS_UNREACHABLE', UNSOLVED_CHALLENGE,
]);

interface Details {
  kind?: ErrorKind;
  /** Where neither code nor status tells it. */
  outlook?: Outlook;
  /** The browser's own name of the reason when nothing was loaded: "ERR_CONNECTION_RESET". */
  code?: string | null;
  /** The HTTP status of an error page. */
  status?: number | null;
  /** How long to leave the site alone before another attempt. */
  pauseMs?: number | null;
  cause?: unknown;
}

/** An agency's site did not give what was asked of it. The message is for the log and for reports. */
export class SiteError extends Error {
  override name = 'SiteError';
  readonly kind: ErrorKind;
  readonly outlook: Outlook;
  readonly code: string | null;
  readonly status: number | null;
  readonly pauseMs: number | null;

  constructor(message: string, { code = null, status = null, kind, outlook, pauseMs = null, cause }: Details = {}) {
    super(message, { cause });
    this.code = code;
    this.status = status;
    this.kind = kind ?? (code ? ERROR_KIND.NETWORK : ERROR_KIND.UNKNOWN);
    this.outlook = outlook ?? foresee(code, status);
    this.pauseMs = pauseMs;
  }
}

/** The site asks for a login, in the middle of a run. */
export class SessionError extends SiteError {
  override name = 'SessionError';

  constructor(agencyName: string, step: string) {
    const message = `${agencyName} ${step}: the site has ended the session. Please log in again.`;
    super(message, { kind: ERROR_KIND.AUTH, outlook: 'lasting' });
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

/** The structure of a value without its content. */
type Shape = string | Shape[] | { [key: string]: Shape };

export interface StepDetails extends Details {
  /** The step that failed, a short key such as "list-batches". */
  step: string;
  message: string;
  url?: string | null;
  expected?: string | null;
  /** What was found; only its structure is kept. */
  found?: unknown;
  attempts?: number;
}

/** What a bug report gets to know of it. */
export interface ErrorReport extends Pick<
  GettyScrapeError, 'step' | 'kind' | 'message' | 'status' | 'url' | 'expected' | 'found' | 'attempts'
> {
  agency: AgencyId;
  at: string;
}

const MAX_TEXT = 300;
const MAX_KEYS = 40;

/** A failed step at a contributor interface, with what a bug report needs and nothing of the account. */
export class GettyScrapeError extends SiteError {
  override name = 'GettyScrapeError';
  readonly step: string;
  readonly url: string | null;
  readonly expected: string | null;
  readonly found: Shape | null;
  readonly attempts: number;

  constructor({ step, message, url, expected = null, found = null, attempts = 1, ...details }: StepDetails) {
    super(message, details);
    this.step = step;
    // The path alone, without the long numbers that name items and accounts.
    this.url = url ? new URL(redactUrl(new URL(url, addresses.agencies.getty.contributor))).pathname : null;
    this.expected = expected;
    this.found = found === null ? null : describeShape(found);
    this.attempts = attempts;
  }

  /** Another agency's error names its own site here. */
  protected getSite(): { agency: AgencyId; origin: string } {
    return { agency: 'getty', origin: addresses.agencies.getty.contributor };
  }

  toReport(): ErrorReport {
    const { agency, origin } = this.getSite();
    const { step, kind, message, status, url, expected, found, attempts } = this;
    return {
      agency, step, kind, status, found, attempts,
      message: message.slice(0, MAX_TEXT),
      url: url === null ? null : origin + url,
      expected: expected?.slice(0, MAX_TEXT) ?? null,
      at: new Date().toISOString(),
    };
  }
}

/** The site was not reached, or did not answer in time. */
export function createConnectionError(agencyName: string, code: string, cause?: unknown): SiteError {
  const message = code === 'ERR_TIMED_OUT' ? `${agencyName} did not answer.` : `${agencyName} could not be reached: ${code}`;
  return new SiteError(message, { code, cause });
}

/** Whether the site did not answer in time. */
export function isTimeout(error: unknown): boolean {
  return error instanceof SiteError && error.code === 'ERR_TIMED_OUT';
}

/** Whether all else would fail as well: the session has ended, for example, or a logout has closed the window. */
export function isLasting(error: unknown): boolean {
  return isOutOfReach(error) || (error instanceof SiteError && error.outlook === 'lasting');
}

/** Whether only this was refused: without a session or a connection, and when the computer fails, reading on makes no sense. */
export function isRefusal(error: unknown): boolean {
  return isTimeout(error) || !(isLasting(error) || isOwnTrouble(error));
}

/** Whether the site has shown some other page than the wanted one, such as that for logging in. */
export function isOtherPage(error: unknown): boolean {
  return error instanceof SiteError && error.code === null && error.status === null;
}

/** Whether the site asks for a login. */
export function isSessionEnd(error: unknown): boolean {
  return error instanceof SiteError && error.kind === ERROR_KIND.AUTH;
}

/** Whether nobody could be logged in: another attempt would only ask the user once more. */
export function isLoginFailure(error: unknown): boolean {
  return error instanceof SiteError && [ERROR_KIND.LOGIN, ERROR_KIND.SIGNED_OUT, ERROR_KIND.CAPTCHA].some(kind => kind === error.kind);
}

/** Whether the site has answered that there is no such page. */
export function isMissing(error: unknown): boolean {
  return error instanceof SiteError && error.status === 404;
}

/** For a page that the site need not have: null when it answers that there is none. */
export async function nullIfMissing<Found>(reading: Promise<Found>): Promise<Found | null> {
  return reading.catch((error: unknown) => {
    if (isMissing(error)) return null;
    throw error;
  });
}

/**
 * Whether reading on makes no sense now, as when a logout has closed the window: the run ends, also where it goes on after
 * other failures.
 */
export function isOutOfReach(error: unknown): boolean {
  return isWindowGone(error) || (error instanceof SiteError && OUT_OF_REACH.has(error.code ?? ''));
}

export function isRetryableStatus(status: number): boolean {
  return status === 429 || (status >= 500 && status <= 599);
}

function foresee(code: string | null, status: number | null): Outlook {
  // Every other page would take as long.
  if (code === 'ERR_TIMED_OUT') return 'lasting';
  return TRANSIENT_LOAD_ERRORS.has(code ?? '') || isRetryableStatus(status ?? 0) ? 'passing' : 'unclear';
}

export function describeShape(value: unknown, depth = 2): Shape {
  if (value === null || value === undefined) return 'null';
  if (Array.isArray(value)) return depth > 0 && value.length > 0 ? [describeShape(value[0], depth - 1)] : 'array';
  if (typeof value !== 'object') return typeof value;
  if (depth <= 0) return 'object';
  const entries = Object.entries(value).slice(0, MAX_KEYS);
  return Object.fromEntries(entries.map(([key, inner]) => [key, describeShape(inner, depth - 1)]));
}
