/** Sites count a few items that they don't list: some that are gone, or still in review. */
export const MOST_UNLISTED = 3;

/** What the pages of a list have shown so far. */
interface ShownPages {
  /** How many rows each of them had. */
  lengths: readonly number[];
  /** How many rows a full page has, where that is known. */
  pageSize?: number;
  /** How many items the site counts. */
  total: number | null;
  /** Whether the last one says that no other follows. */
  isLast?: boolean;
}

export type Expectation = 'none' | 'surplus' | 'unlikely' | 'due';

/**
 * What is known of the page behind those of a list:
 * - `none`: the list has ended.
 * - `surplus`: all that is counted has been shown, but sites can list an item more than they count.
 * - `unlikely`: nothing says that it is there, or only a count that can be a little off.
 * - `due`: the list goes on.
 */
export function expectNextPage({ lengths, pageSize = 0, total, isLast }: ShownPages): Expectation {
  const length = lengths.at(-1);
  if (length === undefined) return 'due';
  const fullLength = Math.max(pageSize, ...lengths);
  const isShort = length < fullLength;
  if (length === 0 || isLast) return 'none';
  const shownCount = countRows(lengths);
  // A count that has been passed says nothing of the page that is to follow.
  if (isLast === false && (total ?? 0) < shownCount) return 'due';
  if (!total) return isShort ? 'none' : 'unlikely';
  const room = lengths.length * fullLength;
  const missingCount = total - shownCount;
  // Behind a full page with more than is counted, there can be another one.
  if (isLast === undefined && room > total) return isShort || missingCount >= 0 ? 'none' : 'surplus';
  if (room === total) return 'surplus';
  // Each page can lack a row.
  return isShort || missingCount <= Math.max(MOST_UNLISTED, lengths.length) ? 'unlikely' : 'due';
}

/**
 * What a page that brings nothing new means for the list. It is empty, the site has already shown it, doesn't have it (404), refuses it,
 * or shows something `else` there. `isLast`: as the page itself says.
 */
export function judgeMissedPage(
  expected: Expectation, came: 'empty' | 'repeated' | 'missing' | 'refused' | 'else', isSecondLook: boolean, isLast?: boolean,
): 'end' | 'askAgain' | 'failure' {
  const isEnd = {
    none: true,
    surplus: true,
    unlikely: came === 'empty' || came === 'repeated' || (came === 'missing' && isSecondLook),
    // Sites can count files that they never list.
    due: came === 'empty' && isSecondLook && isLast !== false,
  }[expected];
  if (isEnd) return 'end';
  // What a site refuses for a moment was already tried again.
  return isSecondLook || came === 'refused' ? 'failure' : 'askAgain';
}

export function countRows(lengths: readonly number[]): number {
  return lengths.reduce((sum, length) => sum + length, 0);
}
