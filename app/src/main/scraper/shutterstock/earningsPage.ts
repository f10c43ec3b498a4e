import type { AgencyConfig } from '../../../shared/agencies.ts';
import type { Clock } from '../../common/clock.ts';
import { openPage } from '../pages/openPage.ts';
import { createSettledLook, pollPage } from '../pages/pageLoading.ts';
import { inPage, lookInPage, waitInPage } from '../pages/pageScript.ts';
import type { PageTools } from '../pages/pageTools.ts';
import type { ScrapePage } from '../pages/scrapeWindow.ts';
import type { LackingSales } from '../sales/answers.ts';
import {
  describeForm, MONTHLY_COLUMNS, type MonthlyEarningsRow, parseInteger, parseMoney, parseShutterstockDate,
} from './earningsRecords.ts';
import { findInState, type PageState, site } from './page.ts';
import { getLastAnswer, LOADING_SIGNS, type Patience } from './tables.ts';

/** The page as its user sees it: a year, a month, and a table of the days on which something was earned. */

type Filter = 'year' | 'month';

/** What the page shows while a month is being loaded, and after that. */
export interface PeriodView {
  year: string | null;
  month: string | null;
  /** The name of the file that the page offers with the month's earnings. */
  downloadName: string | null;
  /** The cells of the table's rows. */
  rows: string[][];
  isEmptyShown: boolean;
  isLoading: boolean;
  answer: ReturnType<typeof getLastAnswer>;
}

const ELEMENTS = {
  header: '[data-testid="EarningsSummaryPageHeader"]',
  year: '[data-testid="DesktopFilter-year"]',
  month: '[data-testid="DesktopFilter-month"]',
  balance: '[data-testid="unpaidEarnings"]',
  table: '[data-testid="MonthlyTable"]',
  download: 'a[download*="earnings_by_month.csv"]',
  emptyState: '[data-testid*="EmptyState"]',
};

const PAGE_TIMEOUT_MS = 60_000;
const MENU_TIMEOUT_MS = 10_000;
const MONTH_TIMEOUT_MS = 30_000;
/** How long a month has to stay as it is: an empty one can be one whose rows are still to come. */
const ROWS_SETTLED_MS = 400;
const EMPTY_SETTLED_MS = 1200;
/** For a month that shows neither days nor the sign that it is empty. */
const NOTHING_SETTLED_MS = 5000;
/** The page can have the month already, and not ask for it. */
const UNANSWERED_SETTLED_MS = 20_000;

export async function loadEarningsPage(scrapeWindow: ScrapePage, agency: AgencyConfig, clock: Clock): Promise<void> {
  await openPage(scrapeWindow, site, {
    step: 'earnings page',
    address: agency.earningsUrl ?? '/earnings',
    proof: ELEMENTS.header,
    find: () => lookInPage(scrapeWindow, hasFilters, ELEMENTS),
    timeoutMs: PAGE_TIMEOUT_MS,
    failure: 'Shutterstock earnings page did not finish loading.',
    attempts: 4,
    retryDelayMs: 1500,
    repeatsAlways: true,
    pauseMs: 750,
    clock,
  });
}

export async function getAvailableEarnings(scrapeWindow: ScrapePage): Promise<number | null> {
  return parseMoney(await inPage(scrapeWindow, (page, balance) => page.text(balance), ELEMENTS.balance) ?? '');
}

/** When the account was opened, as the page holds it. */
export function getAccountCreationDate(scrapeWindow: ScrapePage): Promise<unknown> {
  return findInState(scrapeWindow, ({ dehydratedState }: PageState) => {
    const times = dehydratedState?.queries?.map(({ state }) => state?.data?.details?.account?.createTime);
    return times?.find(Boolean) ?? null;
  });
}

export async function getOfferedYears(scrapeWindow: ScrapePage, clock: Clock): Promise<number[]> {
  await inPage(scrapeWindow, openMenu, findTrigger, ELEMENTS.year);
  const years = await waitInPage(scrapeWindow, {
    timeoutMs: MENU_TIMEOUT_MS, intervalMs: 50, clock, failure: 'The Shutterstock earnings page offers no years.',
  }, readYears, findTrigger, ELEMENTS.year);
  await inPage(scrapeWindow, closeMenus);
  return years;
}

/** Chooses a month (YYYY-MM) and gives the cells of its rows. */
export async function selectMonth(
  scrapeWindow: ScrapePage, month: string, clock: Clock, patience: Patience, isRepetition: boolean,
): Promise<string[][]> {
  const [year, number] = month.split('-').map(Number);
  await selectFilterValue(scrapeWindow, 'year', year!, clock);
  await selectFilterValue(scrapeWindow, 'month', number!, clock);
  const { rows, isEmptyShown, answer } = await waitForEarningsPeriod(scrapeWindow, month, clock, patience);
  // The sign of an empty month can be left from the month before, unless the site has answered since. But another request of
  // the page can fail at every click: so when the month is looked at once more, the sign is enough.
  if (rows.length > 0 || (isEmptyShown && (isRepetition || answer === 'good'))) return rows;
  throw new Error(`Shutterstock earnings of ${month}: neither days nor the sign that there are none.`);
}

async function selectFilterValue(scrapeWindow: ScrapePage, filter: Filter, value: number, clock: Clock): Promise<void> {
  const waiting = { timeoutMs: MENU_TIMEOUT_MS, intervalMs: 50, clock };
  const name = ELEMENTS[filter];
  if (await inPage(scrapeWindow, hasValue, name, String(value))) return;
  await inPage(scrapeWindow, closeMenus);
  await clock.sleep(50);
  await inPage(scrapeWindow, openMenu, findTrigger, name);
  await waitInPage(scrapeWindow, {
    ...waiting, failure: `Could not select ${value} from the ${filter} menu of the Shutterstock earnings page.`,
  }, chooseEntry, findTrigger, name, value, filter === 'month');
  await waitInPage(scrapeWindow, {
    ...waiting, failure: `The ${filter} of the Shutterstock earnings page did not change to ${value}.`,
  }, hasValue, name, String(value));
}

async function waitForEarningsPeriod(
  scrapeWindow: ScrapePage, month: string, clock: Clock, patience: Patience,
): Promise<PeriodView> {
  const startedAt = clock.now();
  const readMonth = () => lookInPage(scrapeWindow, extractCurrentMonth, getLastAnswer, ELEMENTS, LOADING_SIGNS);
  const look = createSettledLook(readMonth, view => getSettledMs(view, month, patience.getMs()), clock);
  const view = await pollPage(look, { timeoutMs: MONTH_TIMEOUT_MS + patience.getMs(), intervalMs: 150, clock });
  if (!view) throw new Error(`Shutterstock did not finish loading earnings for ${month}.`);
  if (view.rows.length > 0) patience.note(clock.now() - startedAt - ROWS_SETTLED_MS);
  return view;
}

/** How long the page must stay as it is to prove the month; null when it shows another one, or is still loading. */
export function getSettledMs(view: PeriodView, month: string, doubtfulMs: number): number | null {
  const { downloadName, rows, isEmptyShown, isLoading, answer } = view;
  if (toMonth(view.year, view.month) !== month) return null;
  if (rows.length === 0) {
    // Until the site has answered, the sign of an empty month can be left from the month before.
    const settledMs = !answer ? UNANSWERED_SETTLED_MS : isEmptyShown ? EMPTY_SETTLED_MS : NOTHING_SETTLED_MS;
    return isLoading ? null : Math.max(settledMs, doubtfulMs);
  }
  const days = rows.map(([date]) => parseShutterstockDate(date!));
  const ofMonth = days.filter(day => day?.startsWith(month)).length;
  if (ofMonth === rows.length) return ROWS_SETTLED_MS;
  // Then the site writes its days otherwise, and that can be told.
  if (days.every(day => day === null)) return isLoading ? null : NOTHING_SETTLED_MS;
  // A sum can stand below the days, or a neighbour's day among them. The file's name alone changes before the rows do.
  const [, fileYear, fileMonth] = /(\d{4})_(\d+)_earnings_by_month\.csv/.exec(downloadName ?? '') ?? [];
  return toMonth(fileYear, fileMonth) === month && ofMonth > 0 && ofMonth >= rows.length / 2 ? ROWS_SETTLED_MS : null;
}

/** Its days, and the rows that can't be read: they must not pass for days without earnings. Leaves out a sum below the days. */
export function readMonthlyRows(
  cells: readonly string[][], month: string,
): { rows: MonthlyEarningsRow[]; lacking: LackingSales[] } {
  const rows: MonthlyEarningsRow[] = [];
  const lacking: LackingSales[] = [];
  for (const texts of cells.filter(([date]) => /^\d|\d\D+\d/.test(date!))) {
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

function toMonth(year: string | null | undefined, month: string | null | undefined): string {
  return `${year}-${month?.padStart(2, '0')}`;
}

/** Runs in the page, as all below. The filters show that the page is there: a month without earnings has no table. */
function hasFilters(_page: PageTools, { year, month }: typeof ELEMENTS): boolean {
  return [year, month].every(filter => document.querySelector(filter) !== null);
}

function hasValue(_page: PageTools, filter: string, value: string): boolean {
  return document.querySelector<HTMLInputElement>(`${filter} input`)?.value === value;
}

function closeMenus(): void {
  document.body.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', code: 'Escape', bubbles: true }));
}

function findTrigger(filter: string): Element | null {
  const places = ['[data-testid="select-input"] [role="button"]', '[role="button"]', '[role="combobox"]'];
  return places.map(place => document.querySelector(`${filter} ${place}`)).find(Boolean) ?? null;
}

function openMenu(_page: PageTools, find: typeof findTrigger, filter: string): void {
  find(filter)?.dispatchEvent(new MouseEvent('mousedown', { button: 0, bubbles: true, cancelable: true }));
}

function readYears(page: PageTools, find: typeof findTrigger, filter: string): number[] | null {
  const named = document.getElementById(find(filter)?.getAttribute('aria-controls') ?? '');
  const entries = Array.from((named ?? document).querySelectorAll<HTMLElement>('[role="option"]'));
  const years = entries.map(entry => Number(entry.dataset.value ?? page.text(entry))).filter(value => value > 12);
  return years.length > 0 ? years : null;
}

/** The months are taken by their position: their names are in the contributor's language. */
function chooseEntry(
  page: PageTools, find: typeof findTrigger, filter: string, value: number, isMonth: boolean,
): boolean {
  const named = document.getElementById(find(filter)?.getAttribute('aria-controls') ?? '');
  const shown = Array.from(document.querySelectorAll('[role="listbox"]')).filter(menu => page.isShown(menu));
  for (const menu of named ? [named] : shown) {
    const entries = Array.from(menu.querySelectorAll<HTMLElement>('[role="option"]'));
    const names = entries.map(entry => entry.dataset.value ?? page.text(entry));
    // A list of the last twelve years can still be open.
    const isMenuOfMonths = entries.length === 12 && !names.some(name => /^\d{4}$/.test(name ?? ''));
    const entry = isMonth ? isMenuOfMonths && entries[value - 1] : entries[names.indexOf(String(value))];
    if (!entry) continue;
    performance.clearResourceTimings();
    entry.click();
    return true;
  }
  return false;
}

function extractCurrentMonth(
  page: PageTools, getAnswer: typeof getLastAnswer, elements: typeof ELEMENTS, loadingSigns: string,
): PeriodView {
  const getValue = (filter: string) => document.querySelector<HTMLInputElement>(`${filter} input`)?.value ?? null;
  const isAnyShown = (selector: string) => Array.from(document.querySelectorAll(selector)).some(each => page.isShown(each));
  const table = document.querySelector(elements.table);
  return {
    year: getValue(elements.year),
    month: getValue(elements.month),
    downloadName: document.querySelector(elements.download)?.getAttribute('download') ?? null,
    rows: page.isShown(table) ? Array.from(table!.querySelectorAll('tbody tr'), row => page.texts('td, th', row)) : [],
    isEmptyShown: isAnyShown(elements.emptyState),
    isLoading: isAnyShown(loadingSigns),
    answer: getAnswer(),
  };
}
