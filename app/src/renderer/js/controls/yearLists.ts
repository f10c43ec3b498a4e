import { createElement } from '../elements.ts';

/** Offers the years after the choices that stand in the list, and shows one as chosen. */
export function offerYears(list: HTMLSelectElement, years: readonly number[], chosen: string): void {
  const offered = [...list.options].filter(({ value }) => /^\d+$/.test(value));
  // An open list closes when its choices are replaced.
  if (offered.map(({ value }) => value).join() !== years.join()) {
    for (const option of offered) option.remove();
    list.append(...years.map(year => createElement('option', { value: String(year) }, String(year))));
  }
  list.value = chosen;
}
