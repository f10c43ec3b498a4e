import { DAY_MS } from '../../app/src/shared/calendar.ts';
import { type SiteAnswer, json } from './site.ts';

/** What a euro was worth in US dollars on a day: an invented rate that moves slowly. */
export function getEuroRate(day: string): number {
  const time = Date.parse(day) / DAY_MS;
  return Math.round((1.1 + 0.05 * Math.sin(time / 190) + 0.01 * Math.sin(time / 17)) * 10_000) / 10_000;
}

/** The exchange-rate service lies beside the sites. */
export function answerRate({ pathname, searchParams }: URL): SiteAnswer | null {
  const date = searchParams.get('date') ?? '';
  return pathname === '/v2/rate/eur/usd' ? json({ date, base: 'EUR', quote: 'USD', rate: getEuroRate(date) }) : null;
}
