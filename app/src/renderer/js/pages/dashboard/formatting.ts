import { agencyTimestamp } from '../../shell/agencyTimestamp.ts';
import { t } from '../../shell/translations.ts';
import { formatMoney, getMoneyLocale, getPageLocale, measureElapsed, NO_VALUE } from '../../texts/formats.ts';
import { dashboardState } from './state.ts';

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
    ? `${elapsed.count}${t(`dashboard.agencies.${elapsed.unit}Short`)}`
    : t('dashboard.agencies.nowShort');
}
