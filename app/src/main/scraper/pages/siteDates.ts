import { addDays, formatUtcDate, toCalendarDay } from '../../../shared/calendar.ts';

const TIME = /(\d{1,2}):(\d{2})(?::(\d{2}))?(?:\s*([ap])\.?\s?m\b)?/i;

/** Every name that a language gives a month, by the month's position. */
const namesOfLanguages = new Map<string, string[][]>();

/**
 * Reads a date, and its time where there is one, as a page in this language writes them: "05/03/2024", "5. März 2024,
 * 23:59". They are taken as UTC, so that the day stays the same wherever the computer stands.
 */
export function readSiteDate(text: string, language: string): string | null {
  const [time = '', hour = '0', minute = '0', second = '0', half] = TIME.exec(text) ?? [];
  const rest = text.replace(time, ' ');
  const numbers = (rest.match(/\d+/g) ?? []).map(Number);
  // More than two numbers can also be a day, a year and a time without a colon: "5. mar. 2024, 14.30".
  const day = (numbers.length > 2 ? readNumericDay(numbers, language) : null) ?? readNamedDay(rest, numbers, language);
  if (day === null) return null;
  const hours = half ? (Number(hour) % 12) + (half.toLowerCase() === 'p' ? 12 : 0) : Number(hour);
  const date = new Date(`${day}T00:00:00Z`);
  date.setUTCHours(hours, Number(minute), Number(second));
  return date.toISOString();
}

/**
 * The day of an English date, YYYY-MM-DD. Its month has to be named: "05/03/2024" can be in March or in May. What a site calls
 * "Today" is understood where the time is given.
 */
export function readSiteDay(text: string, now?: number): string | null {
  const [recent] = /^(to|yester)day$/i.exec(text.trim()) ?? [];
  if (recent && now !== undefined) return addDays(formatUtcDate(new Date(now)), /^t/i.test(recent) ? 0 : -1);
  const isNamed = text.match(/\d+/g)?.length === 2;
  return isNamed ? readSiteDate(text, 'en')?.slice(0, 10) ?? null : null;
}

/** The month (from 1) that a name, or the beginning of one, means in one of the languages; null when it is none. */
export function readMonthName(name: string, languages: readonly string[] = ['en']): number | null {
  const wanted = normalizeName(name);
  for (const language of languages) {
    const months = getMonthNames(language);
    const exact = months.findIndex(names => names.includes(wanted));
    if (exact !== -1) return exact + 1;
    const similar = months.flatMap((names, index) => (names.some(each => each.startsWith(wanted)) ? [index + 1] : []));
    if (wanted.length >= 3 && similar.length === 1) return similar[0]!;
  }
  return null;
}

function readNumericDay([a = 0, b = 0, c = 0]: number[], language: string): string | null {
  // Korean begins with the year, also when that has two digits only.
  if (a > 999 || /^ko\b/i.test(language)) return toCalendarDay(toFullYear(a), b, c);
  const isMonthFirst = a <= 12 && (b > 12 || /^en-us(-|$)/i.test(language));
  return isMonthFirst ? toCalendarDay(toFullYear(c), a, b) : toCalendarDay(toFullYear(c), b, a);
}

function readNamedDay(text: string, [a, b]: number[], language: string): string | null {
  const months = (text.match(/\p{L}+/gu) ?? []).flatMap(word => readMonthName(word, [language, 'en']) ?? []);
  // A weekday can look like a month ("mar., 5 mayo"), and stands first.
  const month = months.at(-1);
  if (!month) return null;
  const [day, year] = a! > 31 ? [b!, a!] : [a!, b!];
  return toCalendarDay(toFullYear(year), month, day);
}

function toFullYear(year: number): number {
  return year < 100 ? 2000 + year : year;
}

function getMonthNames(language: string): string[][] {
  const stored = namesOfLanguages.get(language);
  if (stored) return stored;
  // Some languages write a month in another form when it stands beside a day.
  const formats = (['long', 'short'] as const).flatMap(month => [{ month }, { month, day: 'numeric' as const }])
    .map(options => createDateFormat(language, options));
  const names = Array.from({ length: 12 }, (_, month) => formats.map(format => {
    const parts = format.formatToParts(Date.UTC(2024, month, 15));
    return normalizeName(parts.find(({ type }) => type === 'month')!.value);
  }));
  namesOfLanguages.set(language, names);
  return names;
}

function createDateFormat(language: string, options: Intl.DateTimeFormatOptions): Intl.DateTimeFormat {
  try {
    return new Intl.DateTimeFormat(language, { ...options, timeZone: 'UTC' });
  } catch {
    // The page names no language, or not as browsers do.
    return new Intl.DateTimeFormat('en', { ...options, timeZone: 'UTC' });
  }
}

function normalizeName(name: string): string {
  // Windows shortens "März" in its own way.
  return name.toLowerCase().replaceAll('.', '').replace(/^mrz$/, 'märz');
}
