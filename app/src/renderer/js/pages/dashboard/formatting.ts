import { agencyTimestamp } from '../../shell/agencyTimestamp.ts';
import { dashboardState } from './state.ts';

type ElapsedUnit = 'minuteShort' | 'hourShort' | 'dayShort';

const ELAPSED_UNITS: [seconds: number, unit: ElapsedUnit][] = [[86_400, 'dayShort'], [3600, 'hourShort'], [60, 'minuteShort']];

export function getLocale(): string {
  return document.documentElement.lang || 'en';
}

/** Money as the page shows it: in the user's language and the data's currency. */
export function currency(value: number): string {
  return formatMoney(value, getLocale(), dashboardState.data?.currency);
}

/** The narrow agency cards use the shortest form in every language. */
export function agencyCurrency(value: number): string {
  return formatMoney(value, 'en-US', dashboardState.data?.currency);
}

export function formatMoney(value: number, locale: string, code = 'USD'): string {
  // A sum of floating-point amounts can end just below zero; nobody lost "-$0.00".
  const amount = Math.abs(value) < 0.005 ? 0 : value;
  return amount.toLocaleString(locale, { style: 'currency', currency: code, minimumFractionDigits: 2, maximumFractionDigits: 2 });
}

export function dateTime(value: string | null): string {
  return value ? agencyTimestamp.format(value, getLocale(), { dateStyle: 'short', timeStyle: 'short' }) : '—';
}

export function relativeCompact(value: string | null): string {
  if (!value) return window.t('dashboard.agencies.neverShort');
  const time = Date.parse(value);
  if (Number.isNaN(time)) return '—';
  const elapsed = measureElapsed(Date.now() - time);
  return elapsed
    ? `${elapsed.count}${window.t(`dashboard.agencies.${elapsed.unit}`)}`
    : window.t('dashboard.agencies.nowShort');
}

/** In the largest unit that it fills; null for less than a minute. */
export function measureElapsed(milliseconds: number): { count: number; unit: ElapsedUnit } | null {
  const seconds = Math.round(milliseconds / 1000);
  const [length, unit] = ELAPSED_UNITS.find(([unitLength]) => seconds >= unitLength) ?? [];
  return length && unit ? { count: Math.floor(seconds / length), unit } : null;
}
