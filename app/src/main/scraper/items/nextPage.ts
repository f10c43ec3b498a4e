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

/** A page that brings nothing new is empty, was already shown, is not there (404) or refused, or has something `else` on it. */
type MissedOutcome = 'empty' | 'repeated' | 'missing' | 'refused' | 'else';

/**
 * What has come of a request for a page:
 * - `items`: those that follow in the list.
 * - `fewer`: items have left the list, as its count shows.
 * - `emptyList`: the first page, without a row.
 */
export type PageOutcome = 'items' | 'fewer' | 'emptyList' | MissedOutcome;

interface AskedPage {
  /** False while a reading that goes on behind an interrupted one has not met any of its items. */
  isSure: boolean;
  expected: Expectation;
  came: PageOutcome;
  isSecondLook: boolean;
  /** As the page itself says. */
  isLast?: boolean;
}

/**
 * How a reading goes on after a request:
 * - `give`: with the items of this page.
 * - `lookBefore`: with the page before this one.
 * - `giveAgain`: with the pages to which others have moved up.
 * - `end`, `askAgain`, `failure`: as `judgeMissedPage` says.
 */
export function judgePage(
  { isSure, expected, came, isSecondLook, isLast }: AskedPage,
): 'give' | 'lookBefore' | 'giveAgain' | 'end' | 'askAgain' | 'failure' {
  // What the site refuses for a moment can still be the right page.
  if (!isSure && came !== 'refused' && came !== 'else') return 'lookBefore';
  if (came === 'items') return 'give';
  if (came === 'fewer') return 'giveAgain';
  // An empty list can still count items. But the site can also have shown nothing for a moment.
  if (came === 'emptyList') return isSecondLook ? 'give' : 'askAgain';
  return judgeMissedPage(expected, came, isSecondLook, isLast);
}

/** What a page that brings nothing new means for the list. `isLast`: as the page itself says. */
export function judgeMissedPage(
  expected: Expectation, came: MissedOutcome, isSecondLook: boolean, isLast?: boolean,
): 'end' | 'askAgain' | 'failure' {
  const isEnd = {
    none: true,
    surplus: true,
    unlikely: came === 'empty' || came === 'repeated' || (came === 'missing' && isSecondLook),
    // Sites can count files that they never list.
    due: came === 'empty' && (isLast ?? isSecondLook),
  }[expected];
  if (isEnd) return 'end';
  // What a site refuses for a moment was already tried again.
  return isSecondLook || came === 'refused' ? 'failure' : 'askAgain';
}

export function countRows(lengths: readonly number[]): number {
  return lengths.reduce((sum, length) => sum + length, 0);
}
