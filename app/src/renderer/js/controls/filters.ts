import { readChosenDay } from '../../../shared/calendar.ts';
import type { SalesDays } from '../../../shared/sales.ts';
import { findElement } from '../elements.ts';
import { showMessage } from '../shell/toasts.ts';
import { t } from '../shell/translations.ts';

/**
 * Calls back with the list, day or number in the bar that the user has changed. The cell with the days of an own period
 * is shown while the list before it has the value `custom`. Search fields have a module of their own.
 */
export function bindFilters(bar: HTMLElement, onChange: (changed: HTMLElement) => void): void {
  bar.addEventListener('change', event => {
    const target = event.target as HTMLElement;
    showOwnPeriods(bar);
    if (isImpossibleDay(target) || target.matches('[type="search"]')) return;
    target.ariaInvalid = null;
    onChange(target);
  });
  // A day is judged only when its field is left: while the year is being typed, the day is impossible.
  bar.addEventListener('focusout', ({ target }) => {
    if (!isImpossibleDay(target)) return;
    target.ariaInvalid = 'true';
    if (target.value !== '') showMessage(t('common.impossibleDay'), 'error');
    onChange(target);
  });
  // A field has room for the longest day: without this, for one in the year 275760.
  for (const field of bar.querySelectorAll<HTMLInputElement>('[type="date"]')) field.max = '9999-12-31';
  showOwnPeriods(bar);
}

/** Brings the cells for days in step with lists that the page has set itself. */
export function showOwnPeriods(bar: HTMLElement): void {
  for (const days of bar.querySelectorAll('.filter-dates')) {
    const cell = days.closest<HTMLElement>('.filter')!;
    const list = cell.previousElementSibling?.querySelector('select');
    if (list?.querySelector('option[value="custom"]')) cell.hidden = list.value !== 'custom';
  }
}

/** The days of an own period: the earlier one is the first, whichever field it stands in. */
export function getCustomRange(prefix: string): SalesDays {
  const from = readDay(findElement(`${prefix}-from`));
  const to = readDay(findElement(`${prefix}-to`));
  return from && to && from > to ? { from: to, to: from } : { from, to };
}

export function readDay(field: HTMLInputElement): string | null {
  return readChosenDay(field.value);
}

/** Also a day of which the month or year is still missing; an empty field is the choice of no day. */
export function isImpossibleDay(target: EventTarget | null): target is HTMLInputElement {
  if (!(target instanceof HTMLInputElement) || target.type !== 'date') return false;
  return target.validity.badInput || (target.value !== '' && readDay(target) === null);
}
