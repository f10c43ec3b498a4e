/** The day on this computer's calendar, as YYYY-MM-DD. */
export function formatLocalDate(date: Date): string {
  const [month, day] = [date.getMonth() + 1, date.getDate()].map(part => String(part).padStart(2, '0'));
  return `${date.getFullYear()}-${month}-${day}`;
}
