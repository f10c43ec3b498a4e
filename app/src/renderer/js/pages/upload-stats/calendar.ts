import type { UploadCalendar } from '../../../../shared/uploadStats.ts';
import { explain } from '../../controls/tips.ts';
import { offerYears } from '../../controls/yearLists.ts';
import { createElement, findElement } from '../../elements.ts';
import { formatMonthName, formatNumber, formatWeekday } from '../../texts/formats.ts';
import { tr } from './texts.ts';

/** The strongest tint on which letters are still easy to read, in percent. */
const DEEPEST_TINT = 34;

/** The more uploads, the deeper the colour. */
export function renderCalendar({ mode, year, years, cells }: UploadCalendar): void {
  const maximum = Math.max(...cells.map(({ value }) => value), 1);
  const calendar = findElement('upload-calendar');
  calendar.classList.toggle('is-week', mode === 'weekday');
  calendar.replaceChildren(...cells.map(({ key, value }) => {
    const label = calendarLabel(mode, Number(key));
    const unit = tr(value === 1 ? 'uploadedItem' : 'uploadedItems');
    const cell = createElement('div', {}, label,
      createElement('strong', {}, formatNumber(value)), createElement('small', {}, unit));
    // In a narrow window the cell has no room for all of it.
    explain(cell, () => ({ title: label, lines: [`${formatNumber(value)} ${unit}`] }));
    cell.style.setProperty('--part', `${Math.round((value / maximum) * DEEPEST_TINT)}%`);
    return cell;
  }));

  findElement('upload-calendar-year-field').hidden = mode !== 'year';
  offerYears(findElement('upload-calendar-year'), years.length > 0 ? years : [year], String(year));
}

function calendarLabel(mode: UploadCalendar['mode'], key: number): string {
  return mode === 'weekday' ? formatWeekday(key) : formatMonthName(key - 1);
}
