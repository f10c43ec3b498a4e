import { createElement } from '../elements.ts';
import { NAMED_AGENCIES } from '../texts/agencyNames.ts';

/** Offers the agencies in every list marked data-agencies, after the choices that stand in it ("All agencies"). */
export function fillAgencyLists(): void {
  for (const list of document.querySelectorAll<HTMLSelectElement>('select[data-agencies]')) offerAgencies(list, NAMED_AGENCIES);
}

/**
 * Offers the agencies of a page's data. The choice stays while it is among them; an open list is left alone while nothing
 * has changed. Which of them can be chosen, the shell decides right after.
 */
export function offerAgencies(list: HTMLSelectElement, agencies: readonly { id: string; name: string }[]): void {
  const offered = [...list.options].filter(option => option.dataset.agencyOption !== undefined);
  const isCurrent = offered.length === agencies.length
    && agencies.every(({ id, name }, index) => offered[index]!.value === id && offered[index]!.text === name);
  if (isCurrent) return;
  const { value } = list;
  for (const option of offered) option.remove();
  for (const { id, name } of agencies) {
    const option = createElement('option', { value: id }, name);
    option.dataset.agencyOption = '';
    list.append(option);
  }
  if ([...list.options].some(option => option.value === value)) list.value = value;
}
