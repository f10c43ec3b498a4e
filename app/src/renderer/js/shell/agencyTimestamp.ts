const WRITTEN_TIME = new RegExp(
  String.raw`^(\d{4})-(\d{2})-(\d{2})`
  + String.raw`(?:[T ](\d{2}):(\d{2})(?::(\d{2})(?:\.(\d+))?)?)?`
  + String.raw`(?:Z|[+-]\d{2}:?\d{2})?$`,
  'i',
);

/** Dates and times as an agency writes them: its wall clock, whatever zone this computer is in. */
export const agencyTimestamp = Object.freeze({ parse, format });

/** The written parts as an instant in UTC; a zone behind them is ignored. */
function parse(value: unknown): Date | null {
  const match = WRITTEN_TIME.exec(String(value ?? '').trim());
  if (!match) return null;
  const [year, month, day, hour, minute, second] = match.slice(1, 7).map(part => Number(part ?? 0)) as
    [number, number, number, number, number, number];
  const milliseconds = Number((match[7] ?? '').slice(0, 3).padEnd(3, '0'));
  const instant = new Date(Date.UTC(year, month - 1, day, hour, minute, second, milliseconds));
  const namesThatDay = instant.getUTCFullYear() === year && instant.getUTCMonth() === month - 1 && instant.getUTCDate() === day;
  return namesThatDay ? instant : null;
}

function format(value: unknown, locale = '', options: Intl.DateTimeFormatOptions = {}): string {
  const written = parse(value);
  if (written) return written.toLocaleString(locale || 'en-GB', { ...options, timeZone: 'UTC' });
  const instant = new Date(typeof value === 'number' ? value : String(value ?? ''));
  if (Number.isNaN(instant.getTime())) return String(value ?? '');
  return instant.toLocaleString(locale || 'en-GB', options);
}
