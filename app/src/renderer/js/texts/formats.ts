import { type Language, LOCALES } from '../../../shared/application.ts';

/** What stands in the place of a value that there isn't. */
export const NO_VALUE = '—';

/** How dates are written, with the 5th of March 2026 in English. */
const DATE_FORMS = {
  /** 5 Mar 2026 */
  date: { dateStyle: 'medium' },
  /** 5 Mar 2026, 14:30 */
  dateTime: { dateStyle: 'medium', timeStyle: 'short' },
  /** 5 Mar 26 */
  shortDate: { day: 'numeric', month: 'short', year: '2-digit' },
  /** 5 Mar */
  day: { day: 'numeric', month: 'short' },
  /** Mar 2026 */
  month: { month: 'short', year: 'numeric' },
  /** March 2026 */
  longMonth: { month: 'long', year: 'numeric' },
  /** Mar 26 */
  shortMonth: { month: 'short', year: '2-digit' },
} satisfies Record<string, Intl.DateTimeFormatOptions>;

type DateForm = keyof typeof DATE_FORMS;

type ElapsedUnit = 'minute' | 'hour' | 'day';

const ELAPSED_UNITS: [seconds: number, unit: ElapsedUnit][] = [[86_400, 'day'], [3600, 'hour'], [60, 'minute']];

/** So many decimals, or from the least that is always shown to the most. */
type Decimals = number | readonly [least: number, most: number];

type Quantity = number | null | undefined;
type Time = string | number | null | undefined;

interface MoneyOptions {
  decimals?: Decimals;
  currency?: string;
  locale?: string;
  /** A bare "$" in every language, where there is little space. */
  isNarrow?: boolean;
}

/** Making a formatter takes fifty times as long as using it, and a table has thousands of cells. */
const numberFormats = new Map<string, Intl.NumberFormat>();
const dateFormats = new Map<string, Intl.DateTimeFormat>();

/** The regional form of a language in which the pages write numbers and dates: by default, of the interface's. */
export function getPageLocale(language = document.documentElement.lang): string {
  return LOCALES[language.toLowerCase().split('-')[0] as Language] ?? 'en-GB';
}

/** For the dashboard and the widget: in English, their dollars have a bare "$". */
export function getMoneyLocale(language?: string): string {
  return getPageLocale(language).replace('en-GB', 'en-US');
}

export function formatNumber(value: Quantity, decimals: Decimals = 0): string {
  return format(value, getPageLocale(), decimals);
}

/** US dollars with two decimals, unless the options say otherwise. */
export function formatMoney(value: Quantity, options: MoneyOptions = {}): string {
  const { decimals = 2, currency = 'USD', locale = getPageLocale(), isNarrow = false } = options;
  return format(value, locale, decimals, currency, isNarrow);
}

/** German and Spanish set the sign apart, as their texts do. */
export function formatPercent(value: Quantity, decimals: Decimals = 0): string {
  const gap = /^(de|es)/.test(getPageLocale()) ? '\u00a0' : '';
  return value == null ? NO_VALUE : `${formatNumber(value, decimals)}${gap}%`;
}

/** The figures name frame rates in English: "23.98 / 24 fps". Most other languages write a comma. */
export function writeFrameRate(label: string): string {
  return label.endsWith(' fps') ? label.replace(/\d+\.\d+/g, rate => formatNumber(Number(rate), [0, 2])) : label;
}

/** By how many percent something has changed, with its sign: "+12.3%". */
export function formatChange(value: Quantity): string {
  if (value == null || !Number.isFinite(value)) return NO_VALUE;
  return `${value > 0 ? '+' : ''}${formatPercent(value, 1)}`;
}

/**
 * A calendar day, month or year ("2026-03-05", "2026-03") is that one in every time zone; any other value is an instant
 * and shown in this computer's. What can't be read as a date is shown as it is.
 */
export function formatDate(value: Time, form: DateForm = 'date', locale = getPageLocale()): string {
  return formatTime(value, DATE_FORMS[form], locale);
}

/** What a column of a chart is called: a year, a month or a day. */
export function formatPeriod(key: string): string {
  return key.length === 4 ? key : formatDate(key, key.length === 7 ? 'month' : 'day');
}

/** The name of a month, counted from 0 for January. */
export function formatMonthName(month: number, length: 'short' | 'long' = 'short'): string {
  return formatTime(`2024-${String(month + 1).padStart(2, '0')}`, { month: length }, getPageLocale());
}

/** The name of a day of the week, counted from 0 for Monday. */
export function formatWeekday(day: number): string {
  return formatTime(`2024-01-0${day + 1}`, { weekday: 'long' }, getPageLocale());
}

/** In the largest unit that it fills; null for less than a minute. */
export function measureElapsed(milliseconds: number): { count: number; unit: ElapsedUnit } | null {
  const seconds = Math.round(milliseconds / 1000);
  const [length, unit] = ELAPSED_UNITS.find(([unitLength]) => seconds >= unitLength) ?? [];
  return length && unit ? { count: Math.floor(seconds / length), unit } : null;
}

function format(value: Quantity, locale: string, decimals: Decimals, currency?: string, isNarrow = false): string {
  if (value == null) return NO_VALUE;
  const [least, most] = typeof decimals === 'number' ? [decimals, decimals] : decimals;
  const key = `${locale} ${least} ${most} ${currency} ${isNarrow}`;
  const formatter = remember(numberFormats, key, () => new Intl.NumberFormat(locale, {
    ...(currency && { style: 'currency', currency, currencyDisplay: isNarrow ? 'narrowSymbol' : 'symbol' }),
    minimumFractionDigits: least,
    maximumFractionDigits: most,
    // A sum of floating-point amounts can end just below zero; nobody lost "-$0.00".
    signDisplay: 'negative',
  }));
  return formatter.format(Number.isFinite(value) ? value : 0);
}

function formatTime(value: Time, form: Intl.DateTimeFormatOptions, locale: string): string {
  if (value == null || value === '') return NO_VALUE;
  const time = new Date(value);
  if (Number.isNaN(time.getTime())) return String(value);
  const isCalendarDate = /^\d{4}(-\d\d){0,2}$/.test(String(value));
  // The clock on the wall, written as UTC: a kept formatter would go on in the zone that the computer has left.
  const written = isCalendarDate ? time.getTime() : time.getTime() - time.getTimezoneOffset() * 60_000;
  const key = `${locale} ${JSON.stringify(form)}`;
  return remember(dateFormats, key, () => new Intl.DateTimeFormat(locale, { ...form, timeZone: 'UTC' })).format(written);
}

function remember<Value>(known: Map<string, Value>, key: string, create: () => Value): Value {
  const value = known.get(key) ?? create();
  known.set(key, value);
  return value;
}
