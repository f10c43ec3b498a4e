import { getLatestUpdate } from '../../../shared/agencyDatabase.ts';
import type { WidgetTexts } from '../../../shared/application.ts';
import type { AgencyValues, DashboardAgency, DashboardData } from '../../../shared/dashboard.ts';
import { getMoneyLocale, getPageLocale, measureElapsed } from '../texts/formats.ts';

/** In the order in which the widget shows them. */
export const PERIODS = [
  { key: 'today', title: 'todayEarnings', header: 'today', downloads: 'todayDownloads' },
  { key: 'week', title: 'weekEarnings', header: 'week', downloads: 'weekDownloads' },
  { key: 'month', title: 'monthEarnings', header: 'month', downloads: 'monthDownloads' },
] as const;

export type Period = typeof PERIODS[number];

/** The figures of one period, as they stand on the card. */
export interface Figures {
  total: string;
  downloads: string;
  rows: AgencyRow[];
}

export interface AgencyRow {
  /** Chooses the colour; agencies without one of their own get the muted colour. */
  colorKey: string;
  name: string;
  earnings: string;
  downloads: string;
}

const LARGEST_EXACT_AMOUNT = 10_000;

/** The total counts every agency, the rows and the downloads only those that are switched on. */
export function describeFigures(data: DashboardData, { language, strings }: WidgetTexts, period: Period): Figures {
  const agencies = data.agencies.filter(({ enabled }) => enabled !== false);
  const downloads = agencies.reduce((sum, { values }) => sum + readNumber(values, period.downloads), 0);
  return {
    total: formatMoney(readNumber(data.totals, period.key), data.currency, language),
    downloads: (strings[downloads === 1 ? 'downloadsOne' : 'downloadsCount'] ?? '')
      .replace('{count}', formatCount(downloads, language)),
    rows: agencies.map(agency => ({
      colorKey: getColorKey(agency),
      name: agency.name || agency.id,
      earnings: formatMoney(readNumber(agency.values, period.key), data.currency, language),
      downloads: formatCount(readNumber(agency.values, period.downloads), language),
    })),
  };
}

/** How old the figures are: they come with the agencies' updates. Empty before the first one. */
export function describeAge({ agencies }: DashboardData, { language, strings }: WidgetTexts, now = Date.now()): string {
  const latest = getLatestUpdate(agencies.filter(({ enabled }) => enabled !== false));
  if (latest === null) return '';
  const elapsed = measureElapsed(now - latest);
  if (!elapsed) return strings.updatedJustNow ?? '';
  const time = new Intl.RelativeTimeFormat(getPageLocale(language), { style: 'short' }).format(-elapsed.count, elapsed.unit);
  return (strings.updatedAgo ?? '').replace('{time}', time);
}

/** Large amounts are shortened: the widget is small. */
export function formatMoney(amount: number, currency = 'USD', language = 'en'): string {
  const format = (options: Intl.NumberFormatOptions) =>
    // Sums of refunds can end just below zero: "-$0.00" would be a strange figure.
    new Intl.NumberFormat(getMoneyLocale(language), { style: 'currency', currency, signDisplay: 'negative', ...options });
  if (Math.abs(amount) <= LARGEST_EXACT_AMOUNT) {
    return format({ minimumFractionDigits: 2, maximumFractionDigits: 2 }).format(amount);
  }
  const short = format({ notation: 'compact', minimumFractionDigits: 0, maximumFractionDigits: 1 });
  const isShortened = short.formatToParts(amount).some(({ type }) => type === 'compact');
  // German has no short form of thousands: "12.345,7 $" would look cut off.
  return isShortened ? short.format(amount) : format({ maximumFractionDigits: 0 }).format(amount);
}

function formatCount(count: number, language: string): string {
  return new Intl.NumberFormat(getMoneyLocale(language)).format(count);
}

function readNumber<Key extends keyof AgencyValues>(values: Partial<Record<Key, number>> | undefined, key: Key): number {
  return Number(values?.[key]) || 0;
}

function getColorKey({ id, name }: DashboardAgency): string {
  return (id || name || 'unknown').toLowerCase().replace(/[^a-z0-9]/g, '');
}
