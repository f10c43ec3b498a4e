import { DAY_MS, getWeekday, toDayNumber, toDayText } from '../../app/src/shared/calendar.ts';
import { type SiteAnswer, json } from './site.ts';

/** What a euro was worth in US dollars on a day: an invented rate that moves slowly. */
export function getEuroRate(day: string): number {
  const time = Date.parse(day) / DAY_MS;
  return Math.round((1.1 + 0.05 * Math.sin(time / 190) + 0.01 * Math.sin(time / 17)) * 10_000) / 10_000;
}

/** The exchange-rate service lies beside the sites. At weekends, and today, its newest rate is that of an earlier day. */
export function answerRate({ pathname, searchParams }: URL): SiteAnswer | null {
  const [, base] = /^\/v2\/rate\/(eur|pln)\/usd$/.exec(pathname) ?? [];
  if (!base) return null;
  let day = Math.min(toDayNumber(searchParams.get('date'))!, Math.floor(Date.now() / DAY_MS) - 1);
  while (getWeekday(day) > 4) day -= 1;
  const date = toDayText(day);
  return json({ date, base: base.toUpperCase(), quote: 'USD', rate: String(getEuroRate(date) / (base === 'pln' ? 4 : 1)) });
}
