import type { PageTools } from '../pageTools.ts';

/** What the tables of the earnings page have in common. */

export interface TablePage {
  currentPage: number;
  hasNextPage: boolean;
}

export const LOADING_SIGNS = [
  '[aria-busy="true"]', '[role="progressbar"]', '[data-testid*="loading" i]', '[data-testid*="loader" i]',
].join(', ');

/** The button in a pager. */
export const NEXT_PAGE = 'button[aria-label="next page"]';

/** Runs in the page, as the one below. False when there is nothing to click. */
export function clickElement(_page: PageTools, selector: string): boolean {
  const element = document.querySelector<HTMLElement>(selector);
  if (!element || (element as HTMLButtonElement).disabled) return false;
  element.click();
  return true;
}

/** A table without a pager has one page. */
export function readPager(page: PageTools, scope: string, nextPage: string): TablePage {
  const pager = document.querySelector(`${scope} [data-testid="table-pagination"]`);
  if (!pager) return { currentPage: 1, hasNextPage: false };
  const number = Array.from(pager.children, child => page.text(child)!).find(text => /^\d+$/.test(text));
  const currentPage = Number(number ?? 1);
  const pages = page.count('[data-testid="pagination-countTotal"]', pager) ?? 1;
  const button = pager.querySelector<HTMLButtonElement>(nextPage);
  return { currentPage, hasNextPage: currentPage < pages && button !== null && !button.disabled };
}
