import { setDisabled } from '../elements.ts';

interface PagerState {
  page: number;
  pages: number;
  /** "Page 2 of 47", in the page's own words. */
  label: string;
}

/**
 * The way through the pages of a list: a nav of class pagination with the buttons `previous` and `next`, an output for the
 * label and, where wanted, a number field that goes to any page. Calls back with a page that exists and is not shown.
 */
export function bindPager(nav: HTMLElement, onPage: (page: number) => void): void {
  const { previous, next, field } = findParts(nav);
  const goTo = (wanted: number) => {
    const { page, pages } = readState(nav);
    const reachable = Math.min(Math.max(Math.round(wanted) || 1, 1), pages);
    if (field) field.value = String(reachable);
    if (reachable === page) return;
    // The next press counts from here, whether the answer has come or not.
    nav.dataset.page = String(reachable);
    onPage(reachable);
  };
  previous.addEventListener('click', () => goTo(readState(nav).page - 1));
  next.addEventListener('click', () => goTo(readState(nav).page + 1));
  field?.addEventListener('change', () => goTo(field.valueAsNumber));
}

export function showPager(nav: HTMLElement, { page, pages, label }: PagerState): void {
  const { previous, next, field } = findParts(nav);
  nav.dataset.page = String(page);
  nav.dataset.pages = String(pages);
  nav.querySelector('output')!.textContent = label;
  setDisabled(previous, page <= 1);
  setDisabled(next, page >= pages);
  if (!field) return;
  field.max = String(pages);
  field.value = String(page);
}

function findParts(nav: HTMLElement) {
  return {
    previous: nav.querySelector<HTMLButtonElement>('button[name="previous"]')!,
    next: nav.querySelector<HTMLButtonElement>('button[name="next"]')!,
    field: nav.querySelector<HTMLInputElement>('input[type="number"]'),
  };
}

function readState({ dataset }: HTMLElement): { page: number; pages: number } {
  return { page: Number(dataset.page ?? 1), pages: Number(dataset.pages ?? 1) };
}
