import { agencyTimestamp } from '../../shell/agencyTimestamp.ts';
import { t } from '../../shell/translations.ts';
import { formatMoney, getMoneyLocale, getPageLocale, NO_VALUE } from '../../texts/formats.ts';
import { dashboardState } from './state.ts';

type ElapsedUnit = 'minuteShort' | 'hourShort' | 'dayShort';

const ELAPSED_UNITS: [seconds: number, unit: ElapsedUnit][] = [[86_400, 'dayShort'], [3600, 'hourShort'], [60, 'minuteShort']];

/** Money as the page shows it: in the user's language and the data's currency. */
export function currency(value: number): string {
  return formatMoney(value, { locale: getMoneyLocale(), currency: dashboardState.data?.currency });
}

/** Some agencies tell the day of a sale or payment only: its midnight is made up and not shown. */
export function dateTime(value: string | null): string {
  if (!value) return NO_VALUE;
  const timeStyle = /^\d{4}-\d\d-\d\d(T00:00:00(\.000)?Z)?$/.test(value) ? undefined : 'short';
  return agencyTimestamp.format(value, getPageLocale(), { dateStyle: 'short', timeStyle });
}

export function relativeCompact(value: string | null): string {
  if (!value) return t('dashboard.agencies.neverShort');
  const time = Date.parse(value);
  if (Number.isNaN(time)) return NO_VALUE;
  const elapsed = measureElapsed(Date.now() - time);
  return elapsed
    ? `${elapsed.count}${t(`dashboard.agencies.${elapsed.unit}`)}`
    : t('dashboard.agencies.nowShort');
}

/** In the largest unit that it fills; null for less than a minute. */
export function measureElapsed(milliseconds: number): { count: number; unit: ElapsedUnit } | null {
  const seconds = Math.round(milliseconds / 1000);
  const [length, unit] = ELAPSED_UNITS.find(([unitLength]) => seconds >= unitLength) ?? [];
  return length && unit ? { count: Math.floor(seconds / length), unit } : null;
}
