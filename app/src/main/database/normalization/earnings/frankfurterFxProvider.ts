import { addresses } from '../../../addresses.ts';

interface FxRateRequest {
  currencyCode: string;
  /** YYYY-MM-DD */
  date: string;
}

export interface FxRateAnswer {
  /** The day that the rate belongs to: on days without an official rate an earlier one. */
  rateDate: string;
  rateToUsd: number;
  source: string;
}

export type FxProvider = (request: FxRateRequest) => Promise<FxRateAnswer>;

/** The service is there and answered, but has no rate for this request. */
export class FxRateRefusedError extends Error {}

/** The service wants fewer requests: after a pause it answers again. */
export class FxServiceBusyError extends Error {
  pauseMs: number;

  constructor(message: string, pauseMs: number) {
    super(message);
    this.pauseMs = pauseMs;
  }
}

const REQUEST_TIMEOUT_MS = 15_000;
const USUAL_PAUSE_MS = 30_000;
const LONGEST_PAUSE_MS = 60_000;

/** Asks the exchange-rate service what one unit of the currency was worth in US dollars on that day. */
export async function fetchFrankfurterRateToUsd(
  { currencyCode, date }: FxRateRequest,
  { serviceAddress = addresses.exchangeRates, timeoutMs = REQUEST_TIMEOUT_MS } = {},
): Promise<FxRateAnswer> {
  if (!currencyCode) throw new FxRateRefusedError('FX provider requires currencyCode.');
  if (!date) throw new FxRateRefusedError('FX provider requires sale date.');

  const base = String(currencyCode).trim().toLowerCase();
  if (base === 'usd') return { rateDate: date, rateToUsd: 1, source: 'identity-usd' };

  const url = new URL(`/v2/rate/${encodeURIComponent(base)}/usd`, serviceAddress);
  url.searchParams.set('date', date);
  const response = await fetch(url, {
    headers: { accept: 'application/json' },
    signal: AbortSignal.timeout(timeoutMs),
  });
  if (!response.ok) throw await describeRefusal(response);

  const body = (await response.json()) as { rate?: unknown; date?: unknown } | null;
  const rateToUsd = toRate(body?.rate);
  if (!(rateToUsd > 0 && rateToUsd < Infinity)) {
    throw new FxRateRefusedError(`FX provider returned invalid ${currencyCode}/USD rate.`);
  }
  return { rateDate: isDay(body?.date) ? body.date : date, rateToUsd, source: 'frankfurter' };
}

async function describeRefusal(response: Response): Promise<Error> {
  const body = (await response.json().catch(() => null)) as { message?: unknown } | null;
  const text = `FX request failed (${response.status})${body?.message ? `: ${body.message}` : ''}`;
  if (response.status === 429) {
    const pauseMs = Number(response.headers.get('retry-after')) * 1000 || USUAL_PAUSE_MS;
    if (pauseMs <= LONGEST_PAUSE_MS) return new FxServiceBusyError(text, pauseMs);
  }
  // An overloaded, broken or moved service has not answered the question; asking on would only hold up the refresh.
  const isServiceTrouble = response.status === 429 || response.status >= 500 || !body?.message;
  return isServiceTrouble ? new Error(text) : new FxRateRefusedError(text);
}

function toRate(value: unknown): number {
  return typeof value === 'number' || typeof value === 'string' ? Number(value) : Number.NaN;
}

function isDay(value: unknown): value is string {
  return typeof value === 'string' && /^\d{4}-\d{2}-\d{2}$/.test(value);
}
