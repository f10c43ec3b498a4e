import type { AgencyConfig } from '../../../shared/agencies.ts';
import type { Clock } from '../../common/clock.ts';
import { openPage } from '../pages/openPage.ts';
import { isWaiting, noteAnswers } from '../pages/pageAnswers.ts';
import { createSettledLook, pollPage } from '../pages/pageLoading.ts';
import { hasElement, inPage, lookInPage } from '../pages/pageScript.ts';
import type { PageTools } from '../pages/pageTools.ts';
import type { ScrapePage } from '../pages/scrapeWindow.ts';
import { isTimeout, SiteError } from '../pages/siteError.ts';
import type { LackingSales } from '../sales/answers.ts';
import {
  describeForm, MONTHLY_COLUMNS, type MonthlyEarningsRow, parseInteger, parseMoney, parseShutterstockDate,
} from './earningsRecords.ts';
import { findInState, type PageState, site } from './page.ts';
import { createAwaitedLook, findRows, getAnswer } from './tables.ts';

/** The page as its user sees it: a year, a month, and a table of the days on which something was earned. */

export type PeriodView = ReturnType<typeof extractCurrentMonth>;

export const PAGE_HEADER = '[data-testid="EarningsSummaryPageHeader"]';

const ELEMENTS = {
  year: '[data-testid="DesktopFilter-year"]',
  month: '[data-testid="DesktopFilter-month"]',
  balance: '[data-testid="unpaidEarnings"]',
  table: '[data-testid="MonthlyTable"]',
  // A bar with a value can also show how much is earned of something.
  loading: ':is([aria-busy="true"], [role="progressbar"]:not([aria-hidden="true"], [aria-valuenow]), [data-testid*="loading" i], [data-testid*="loader" i])',
};

/** The filters show that the page is there: a month without earnings has no table. */
const PAGE_PROOF = `body:has(${PAGE_HEADER}):has(${ELEMENTS.year}):has(${ELEMENTS.month})`;

const PAGE_TIMEOUT_MS = 60_000;
const MENU_TIMEOUT_MS = 20_000;
const MENU_OPENS_MS = 5000;
/** How long the menu of years has to stay without the wanted one: it can still be filling. */
const YEARS_SETTLED_MS = 3000;
const MONTH_TIMEOUT_MS = 30_000;
/** How long a month has to stay as it is: an empty one can be one whose rows are still to come. */
const ROWS_SETTLED_MS = 1000;
const NO_ROWS_SETTLED_MS = 3000;
/** Pages ask again for what was refused, mostly after a second. */
const REFUSED_SETTLED_MS = 500;

export async function loadEarningsPage(scrapeWindow: ScrapePage, agency: AgencyConfig, clock: Clock): Promise<void> {
  await openPage(scrapeWindow, site, {
    step: 'earnings page',
    address: agency.earningsUrl ?? '/earnings',
    proof: PAGE_PROOF,
    timeoutMs: PAGE_TIMEOUT_MS,
    failure: 'Shutterstock earnings page did not finish loading.',
    attempts: 4,
    retryDelayMs: 1500,
    repeatsAlways: true,
    clock,
  }).catch((error: unknown) => {
    // All sales are read from this page: without a connection to it, each day would fail for itself.
    const isUnreached = error instanceof SiteError && error.code !== null && !isTimeout(error);
    throw isUnreached ? new SiteError(error.message, { code: error.code, outlook: 'lasting', cause: error }) : error;
  });
}

export async function getAvailableEarnings(scrapeWindow: ScrapePage): Promise<number | null> {
  return parseMoney(await lookInPage(scrapeWindow, (page, balance) => page.text(balance), ELEMENTS.balance) ?? '');
}

/** When the account was opened, as the page holds it. */
export function getAccountCreationDate(scrapeWindow: ScrapePage): Promise<unknown> {
  return findInState(scrapeWindow, ({ dehydratedState }: PageState) => {
    const times = dehydratedState?.queries?.map(({ state }) => state?.data?.details?.account?.createTime);
    return times?.find(Boolean) ?? null;
  });
}

/** Older accounts can't see all of their years, from `firstYear` on. */
export async function getOfferedYears(scrapeWindow: ScrapePage, firstYear: number, clock: Clock): Promise<number[]> {
  await showMenu(scrapeWindow, ELEMENTS.year, clock);
  const look = createSettledLook(() => lookInPage(scrapeWindow, readYears, findMenus, ELEMENTS.year), years => (
    years.includes(firstYear) ? 0 : YEARS_SETTLED_MS), clock);
  const years = await pollPage(look, { timeoutMs: MENU_TIMEOUT_MS, intervalMs: 50, clock });
  if (!years) throw new Error('The Shutterstock earnings page offers no years.');
  await inPage(scrapeWindow, closeMenus);
  return years;
}

/**
 * Chooses a month (YYYY-MM) and gives the cells of its rows. Without rows, it had no earnings, unless the page has days of it, or a
 * request has failed or stays open: then it has to be looked at once more. As that can be another request, which always does so, a good
 * answer to any is enough there, or none at all; but where one has failed or is still open, the month is doubtful.
 */
export async function selectMonth(
  scrapeWindow: ScrapePage, month: string, clock: Clock, isRepetition: boolean,
): Promise<{ cells: string[][]; isDoubtful: boolean }> {
  const [year, number] = month.split('-').map(Number);
  // What the page has asked for by itself can't be told from the request for its month.
  if (isRepetition && await inPage(scrapeWindow, hasValue, ELEMENTS.month, String(number))) {
    await selectFilterValue(scrapeWindow, 'month', number! % 12 + 1, clock);
  }
  const askedBeforeYear = await selectFilterValue(scrapeWindow, 'year', year!, clock);
  const askedBefore = await selectFilterValue(scrapeWindow, 'month', number!, clock) ?? askedBeforeYear ?? 0;
  const isStillAwaited = createAwaitedLook(scrapeWindow, clock);
  /** Until the site has answered, the page can go on showing the month before, or this one as it was at the last visit. */
  const readMonth = async () => {
    const view = await lookInPage(scrapeWindow, extractCurrentMonth, findRows, ELEMENTS, month);
    if (!view) return null;
    const isAwaited = await isWaiting(scrapeWindow, askedBefore);
    const answer = await getAnswer(scrapeWindow, askedBefore);
    // In the place of days, there can be the sentence of an error.
    const isShown = view.rows.some(isOfDay);
    const isComing = isShown || isRepetition ? await isStillAwaited() : isAwaited;
    return { ...view, isAwaited, isShown, answer, isLoading: isComing || (view.isLoading && !isShown) };
  };
  const look = createSettledLook(readMonth, view => (
    view.answer === 'error' && !view.isAwaited ? REFUSED_SETTLED_MS : getSettledMs(view, month)), clock);
  const view = await pollPage(look, { timeoutMs: MONTH_TIMEOUT_MS, intervalMs: 150, clock });
  if (!view) throw new Error(`Shutterstock did not finish loading earnings for ${month}.`);
  const { rows, hasDays, isAwaited, isShown, answer } = view;
  if (answer === 'error' || (answer === 'mixed' && !isShown && !isRepetition)) throw await createRefusal(scrapeWindow, month);
  if (isShown) {
    await noteAnswers(scrapeWindow);
    return { cells: rows, isDoubtful: false };
  }
  if (hasDays) {
    // The table looks otherwise now. Then months that seem to have no earnings prove nothing either, and the read has to end.
    throw new SiteError(`Shutterstock earnings of ${month}: days without their table.`, { outlook: isRepetition ? 'lasting' : 'unclear' });
  }
  return { cells: [], isDoubtful: answer === 'mixed' || isAwaited };
}

async function createRefusal(scrapeWindow: ScrapePage, month: string): Promise<SiteError> {
  const { status } = (await scrapeWindow.getAnswers()).findLast(each => each.status && each.status >= 400) ?? {};
  return new SiteError(`Shutterstock earnings of ${month}: a request has failed.`, { status, outlook: 'passing' });
}

/**
 * Gives how many answers the page had awaited before it asked for what is chosen now: none when the site has loaded the page anew for it, as after
 * a refused answer. Null when it was chosen already.
 */
async function selectFilterValue(scrapeWindow: ScrapePage, filter: 'year' | 'month', value: number, clock: Clock): Promise<number | null> {
  const name = ELEMENTS[filter];
  if (await inPage(scrapeWindow, hasValue, name, String(value))) return null;
  await inPage(scrapeWindow, closeMenus);
  await clock.sleep(50);
  await showMenu(scrapeWindow, name, clock);
  const before = await scrapeWindow.getAnswers();
  const choose = () => lookInPage(scrapeWindow, chooseEntry, findMenus, name, value);
  if (await pollPage(choose, { timeoutMs: MENU_TIMEOUT_MS, intervalMs: 50, clock })) {
    const answers = await scrapeWindow.getAnswers();
    return before.every(({ asked }, index) => answers[index]?.asked === asked) ? before.length : 0;
  }
  throw new Error(`Could not select ${value} from the ${filter} menu of the Shutterstock earnings page.`);
}

/** The filter can be on the page before it listens: when no menu has come after some seconds, it is pressed once more. */
async function showMenu(scrapeWindow: ScrapePage, filter: string, clock: Clock): Promise<void> {
  await inPage(scrapeWindow, openMenu, filter);
  const hasMenu = () => lookInPage(scrapeWindow, hasElement, '[role="listbox"]');
  if (!await pollPage(hasMenu, { timeoutMs: MENU_OPENS_MS, intervalMs: 50, clock })) await inPage(scrapeWindow, openMenu, filter);
}

/** How long the page must stay as it is to prove the month; null when it shows another one, or is still loading. */
export function getSettledMs(view: PeriodView, month: string): number | null {
  const { rows, isLoading } = view;
  if (isLoading || `${view.year}-${view.month?.padStart(2, '0')}` !== month) return null;
  const days = rows.flatMap(([date]) => parseShutterstockDate(date!) ?? []);
  // There are none, or the site writes them otherwise, and that can be told.
  if (days.length === 0) return NO_ROWS_SETTLED_MS;
  // A neighbour's day can stand among them.
  return days.filter(day => day.startsWith(month)).length > days.length / 2 ? ROWS_SETTLED_MS : null;
}

/** Whether the row begins with a day, however the site writes it. */
function isOfDay([date]: string[]): boolean {
  return /^\d|\d\D+\d|\D\d\d?$/.test(date!);
}

/** Its days, and the rows that can't be read: they must not pass for days without earnings. Leaves out a sum below the days. */
export function readMonthlyRows(
  cells: readonly string[][], month: string,
): { rows: MonthlyEarningsRow[]; lacking: LackingSales[] } {
  const rows: MonthlyEarningsRow[] = [];
  const lacking: LackingSales[] = [];
  for (const texts of cells.filter(isOfDay)) {
    const unreadable = MONTHLY_COLUMNS.find((column, index) => {
      const text = texts[index];
      if (text === undefined) return true;
      if (column === 'date') return parseShutterstockDate(text) === null;
      const parse = column === 'totalDownloads' ? parseInteger : parseMoney;
      // Without a digit, it says that there is nothing. But a word is of another column.
      return /\d|^\p{L}{2}/u.test(text) && parse(text) === null;
    });
    if (unreadable) {
      const form = describeForm(texts[MONTHLY_COLUMNS.indexOf(unreadable)] ?? 'missing');
      lacking.push({ what: parseShutterstockDate(texts[0]!) ?? month, reason: `the column “${unreadable}” can’t be read: ${form}` });
    } else {
      rows.push(Object.fromEntries(MONTHLY_COLUMNS.map((column, index) => [column, texts[index]])) as MonthlyEarningsRow);
    }
  }
  return { rows, lacking };
}

/** Runs in the page, as all below. */
function hasValue(_page: PageTools, filter: string, value: string): boolean {
  return document.querySelector<HTMLInputElement>(`${filter} input`)?.value === value;
}

function closeMenus(): void {
  document.body.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', code: 'Escape', bubbles: true }));
}

function openMenu(_page: PageTools, filter: string): void {
  const triggers = ['[data-testid="select-input"] [role="button"]', '[role="button"]', '[role="combobox"]', 'button'];
  const trigger = triggers.map(each => document.querySelector(`${filter} ${each}`)).find(Boolean);
  trigger?.dispatchEvent(new MouseEvent('mousedown', { button: 0, bubbles: true, cancelable: true }));
}

/** The entries of the menu that the filter names, or of each that is shown. A hint beside it can name something else. */
function findMenus(page: PageTools, filter: string): HTMLElement[][] {
  const names = Array.from(document.querySelectorAll(`${filter} [aria-controls]`), each => each.getAttribute('aria-controls'));
  const named = Array.from(document.querySelectorAll('[role="listbox"]')).filter(({ id }) => id && names.includes(id));
  return (named.length > 0 ? named : page.findAllShown('[role="listbox"]'))
    .map(menu => Array.from(menu.querySelectorAll<HTMLElement>('[role="option"]')));
}

function readYears(page: PageTools, find: typeof findMenus, filter: string): number[] | null {
  const years = find(page, filter).flat().map(entry => Number(entry.dataset.value ?? page.text(entry))).filter(value => value > 12);
  return years.length > 0 ? years : null;
}

/** The months are taken by their position: their names are in the contributor's language. True when the filter has the value. */
function chooseEntry(page: PageTools, find: typeof findMenus, filter: string, value: number): boolean {
  if (document.querySelector<HTMLInputElement>(`${filter} input`)?.value === String(value)) return true;
  const entry = find(page, filter).map(entries => {
    const names = entries.map(each => each.dataset.value ?? page.text(each));
    // A list of the last twelve years can still be open.
    const isMenuOfMonths = entries.length === 12 && !names.some(name => /^\d{4}$/.test(name ?? ''));
    return value > 12 ? entries[names.indexOf(String(value))] : isMenuOfMonths && entries[value - 1];
  }).find(Boolean);
  // A click need not count at once, and each one makes the page ask for the month.
  if (entry && !(Date.now() - Number(entry.dataset.clickedAt) < 2000)) {
    entry.dataset.clickedAt = String(Date.now());
    entry.click();
  }
  return false;
}

/** What the page shows while a month is being loaded, and after that. */
function extractCurrentMonth(page: PageTools, find: typeof findRows, elements: typeof ELEMENTS, month: string) {
  const getValue = (filter: string) => document.querySelector<HTMLInputElement>(`${filter} input`)?.value ?? null;
  return {
    year: getValue(elements.year),
    month: getValue(elements.month),
    rows: find(page.findAllShown(elements.table)[0]).map(row => page.texts('td, th', row)),
    // Each day with downloads can be clicked.
    hasDays: document.querySelector(`[data-testid^="DateLinkCell-${month}-"]`) !== null,
    // Pages keep their signs of loading, and hide them.
    isLoading: Array.from(document.querySelectorAll(elements.loading)).some(each => each.checkVisibility({ visibilityProperty: true, opacityProperty: true })),
  };
}
