import type { PageTools } from '../pages/pageTools.ts';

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

/** By so much the sum of a day's items can differ from the month's table, as the site rounds them. */
export const MOST_ROUNDED_CENTS = 5;

const LEAST_PATIENCE_MS = 300;
/** No answer takes longer: the computer has slept meanwhile. */
const LONGEST_ANSWER_MS = 60_000;

export type Patience = ReturnType<typeof createPatience>;

/**
 * The page goes on showing old content without a word until an answer has come. What may be old has to stay for three
 * times as long as the slowest answer took.
 */
export function createPatience() {
  let slowestMs = 0;
  return {
    note: (answerMs: number): void => { if (answerMs <= LONGEST_ANSWER_MS) slowestMs = Math.max(slowestMs, answerMs); },
    getMs: (): number => Math.max(LEAST_PATIENCE_MS, 3 * slowestMs),
  };
}

export function isSameAmount(a: number, b: number, cents = 1): boolean {
  return Math.abs(a - b) < cents / 100 + 0.001;
}

/**
 * Runs in the page, as all below. How the site has answered since the last click; null while it has not. After an error the
 * old content can stay for good.
 */
export function getLastAnswer(): 'good' | 'error' | null {
  const answers = (performance.getEntriesByType('resource') as PerformanceResourceTiming[]).filter(answer => {
    return /^(fetch|xmlhttprequest)$/.test(answer.initiatorType) && answer.name.startsWith(location.origin);
  });
  const last = answers.sort((a, b) => a.responseEnd - b.responseEnd).at(-1);
  if (!last) return null;
  return last.responseStatus === 0 || last.responseStatus >= 400 ? 'error' : 'good';
}

/** False when there is nothing to click. */
export function clickElement(_page: PageTools, selector: string): boolean {
  const element = document.querySelector<HTMLElement>(selector);
  if (!element || (element as HTMLButtonElement).disabled) return false;
  performance.clearResourceTimings();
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
