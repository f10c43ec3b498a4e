import type { Database } from 'better-sqlite3';
import { formatUtcDate } from '../../../../shared/calendar.ts';
import { systemClock } from '../../../common/clock.ts';
import { round } from '../../../common/numbers.ts';
import type { NormalizedEarnings } from './earningsNormalizer.ts';
import {
  fetchFrankfurterRateToUsd,
  FxRateRefusedError,
  FxServiceBusyError,
  type FxProvider,
  type FxRateAnswer,
} from './frankfurterFxProvider.ts';
import { getExactFxRate, getNearestPreviousFxRate, upsertFxRate } from './fxRateRepository.ts';

export interface ConversionOptions {
  provider?: FxProvider | null;
  /** How old an earlier rate may be that stands in when the provider fails. */
  maxCachedAgeDays?: number;
  now?: () => number;
}

const MAX_UNANSWERED_REQUESTS = 3;
/** Ten years of days take minutes. A slow service must not hold up a refresh for hours: the next one asks on. */
const MAX_ASKING_MS = 30 * 60 * 1000;

/** Nobody knows the rate of that day now: a later refresh may get it. */
export class FxRateMissingError extends Error {}

/** Fills the two dollar fields. A record without an amount has none; without a rate it fails, to be converted later. */
export async function addUsdConversion(
  db: Database,
  record: NormalizedEarnings,
  options: ConversionOptions = {},
): Promise<void> {
  const { earnings_amount_original: amount, currency_original: currencyCode, sale_date: date } = record;
  if (amount === null || currencyCode === null) return;
  const rate = await resolveFxRateToUsd(db, { currencyCode, date }, options);
  record.fx_rate_to_usd = rate;
  // In whole cents, the months of a table make the sum that stands below them.
  record.earnings_usd = currencyCode === 'USD' ? amount : round(amount * rate);
}

/** The rate of the day from the cache, else from the provider, else the nearest earlier one that is not too old. */
export async function resolveFxRateToUsd(
  db: Database,
  { currencyCode, date }: { currencyCode: string; date: string | null },
  { provider, maxCachedAgeDays = 7, now = Date.now }: ConversionOptions = {},
): Promise<number> {
  if (currencyCode === 'USD') return 1;
  if (!date) throw new Error(`No ${currencyCode}/USD rate without a sale date.`);
  const cached = getExactFxRate(db, date, currencyCode);
  if (cached) return cached.rate_to_usd;

  let answer: FxRateAnswer;
  try {
    answer = await (provider ?? fetchFrankfurterRateToUsd)({ currencyCode, date });
  } catch (error) {
    const earlier = getNearestPreviousFxRate(db, date, currencyCode, maxCachedAgeDays);
    if (earlier) return earlier.rate_to_usd;
    throw new FxRateMissingError(`No ${currencyCode}/USD rate for ${date}: ${(error as Error).message}`, { cause: error });
  }
  // Until today's rate comes out, the service gives an earlier one. Kept as today's, it would count for today's sales for good.
  const isDayOver = date < formatUtcDate(new Date(now()));
  upsertFxRate(db, { currencyCode, ...answer, ...(isDayOver && { rateDate: date }) });
  return answer.rateToUsd;
}

/** A provider for one run: it asks for each day and currency once, at the service's pace, and gives up a silent one. */
export function limitFxRequests(provider: FxProvider = fetchFrankfurterRateToUsd, clock = systemClock): FxProvider {
  const answers = new Map<string, Promise<FxRateAnswer>>();
  const deadline = clock.now() + MAX_ASKING_MS;
  let unansweredInARow = 0;

  return function askOnce(request) {
    const key = `${request.currencyCode} ${request.date}`;
    const answer = answers.get(key) ?? ask(request);
    answers.set(key, answer);
    return answer;
  };

  async function ask(request: Parameters<FxProvider>[0]): Promise<FxRateAnswer> {
    if (unansweredInARow >= MAX_UNANSWERED_REQUESTS || clock.now() >= deadline) {
      throw new Error('the rate service does not answer in time');
    }
    try {
      const answer = await provider(request);
      unansweredInARow = 0;
      return answer;
    } catch (error) {
      unansweredInARow = error instanceof FxRateRefusedError ? 0 : unansweredInARow + 1;
      if (!(error instanceof FxServiceBusyError) || unansweredInARow >= MAX_UNANSWERED_REQUESTS) throw error;
      await clock.sleep(error.pauseMs);
      return ask(request);
    }
  }
}
