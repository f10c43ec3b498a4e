import { redactUrl } from '../../../platform/logger.ts';
import type { AgencyId } from '../../../shared/agencies.ts';
import { addresses } from '../../addresses.ts';

/** Stable keys: reports carry them, and the user's message depends on them. */
export const ERROR_KIND = {
  /** The saved user name or password was rejected. */
  LOGIN: 'login',
  /** There is no saved login, and nobody has signed in by hand. */
  SIGNED_OUT: 'signed-out',
  /** The site needs the user: a picture test or a second sign-in step. */
  CAPTCHA: 'captcha',
  /** The interface rejected the session. */
  AUTH: 'auth',
  HTTP: 'http',
  NETWORK: 'network',
  /** The answer is not what the step expects: the interface has changed. */
  SHAPE: 'shape',
  UNKNOWN: 'unknown',
} as const;

export type ErrorKind = (typeof ERROR_KIND)[keyof typeof ERROR_KIND];

/** The structure of a value without its content. */
type Shape = string | Shape[] | { [key: string]: Shape };

export interface ScrapeErrorDetails {
  /** The step that failed, a short key such as "list-batches". */
  step: string;
  message: string;
  kind?: ErrorKind;
  status?: number | null;
  url?: string | null;
  expected?: string | null;
  /** What was found; only its structure is kept. */
  found?: unknown;
  attempts?: number;
}

export interface ErrorReport {
  agency: AgencyId;
  step: string;
  kind: ErrorKind;
  message: string;
  status: number | null;
  url: string | null;
  expected: string | null;
  found: Shape | null;
  attempts: number;
  at: string;
}

const MAX_TEXT = 300;
const MAX_KEYS = 40;

/** A failed step at a contributor interface, with what a bug report needs and nothing of the account. */
export class GettyScrapeError extends Error {
  override name = 'GettyScrapeError';
  readonly step: string;
  readonly kind: ErrorKind;
  readonly status: number | null;
  readonly url: string | null;
  readonly expected: string | null;
  readonly found: Shape | null;
  readonly attempts: number;

  constructor({ step, message, kind, status, url, expected, found, attempts }: ScrapeErrorDetails) {
    super(message);
    this.step = step;
    this.kind = kind ?? ERROR_KIND.UNKNOWN;
    this.status = status ?? null;
    this.url = url ? redactPath(url) : null;
    this.expected = expected ?? null;
    this.found = found === undefined || found === null ? null : describeShape(found);
    this.attempts = attempts ?? 1;
  }

  /** Another agency's error names its own site here. */
  protected getSite(): { agency: AgencyId; origin: string } {
    return { agency: 'getty', origin: addresses.agencies.getty.contributor };
  }

  toReport(): ErrorReport {
    const { agency, origin } = this.getSite();
    return {
      agency,
      step: this.step,
      kind: this.kind,
      message: this.message.slice(0, MAX_TEXT),
      status: this.status,
      url: this.url === null ? null : origin + this.url,
      expected: this.expected?.slice(0, MAX_TEXT) ?? null,
      found: this.found,
      attempts: this.attempts,
      at: new Date().toISOString(),
    };
  }
}

export function describeShape(value: unknown, depth = 2): Shape {
  if (value === null || value === undefined) return 'null';
  if (Array.isArray(value)) return depth > 0 && value.length > 0 ? [describeShape(value[0], depth - 1)] : 'array';
  if (typeof value !== 'object') return typeof value;
  if (depth <= 0) return 'object';
  const entries = Object.entries(value).slice(0, MAX_KEYS);
  return Object.fromEntries(entries.map(([key, inner]) => [key, describeShape(inner, depth - 1)]));
}

/** The path alone, with long numbers taken out: they name items and accounts. */
function redactPath(address: string): string {
  // The origin only makes a bare path readable and is dropped again.
  const origin = addresses.agencies.getty.contributor;
  if (URL.canParse(address, origin)) return new URL(redactUrl(new URL(address, origin))).pathname;
  return redactUrl(address).replace(/(^|\/)\d{6,}(?=\/|$)/g, '$1:id');
}
