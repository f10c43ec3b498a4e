import type { ScriptAnswer } from '../../../platform/types.ts';
import type { AgencyConfig } from '../../../shared/agencies.ts';
import type { Clock } from '../../common/clock.ts';
import { openPage } from '../pages/openPage.ts';
import { noteAnswers } from '../pages/pageAnswers.ts';
import { createDrawnLook, DRAWN_TIMEOUT_MS, pollPage } from '../pages/pageLoading.ts';
import { hasElement, inPage, lookInPage } from '../pages/pageScript.ts';
import type { PageTools } from '../pages/pageTools.ts';
import type { ScrapePage } from '../pages/scrapeWindow.ts';
import { createConnectionError, isTimeout, SiteError } from '../pages/siteError.ts';
import type { LackingSales } from '../sales/answers.ts';
import {
  describeForm, MONTHLY_COLUMNS, type MonthlyEarningsRow, parseInteger, parseMoney, parseShutterstockDate,
} from './earningsRecords.ts';
import { findInState, isGood, judgeAnswers, listNewAnswers, type PageState, site } from './page.ts';
import { findRows } from './tables.ts';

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

const MENU_TIMEOUT_MS = 20_000;
const MENU_OPENS_MS = 5000;
/** How long a month has to stay without rows, and the menu of years without the wanted one: they can still be to come. */
const MISSING_SETTLED_MS = 3000;

export async function loadEarningsPage(scrapeWindow: ScrapePage, agency: AgencyConfig, clock: Clock): Promise<void> {
  await openPage(scrapeWindow, site, {
    step: 'earnings page',
    address: agency.earningsUrl ?? '/earnings',
    proof: PAGE_PROOF,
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
  const look = createDrawnLook(scrapeWindow, () => lookInPage(scrapeWindow, readYears, findMenus, ELEMENTS.year), clock, {
    isWhole: years => years.includes(firstYear), getSettledMs: () => MISSING_SETTLED_MS,
  });
  const years = await pollPage(look, { timeoutMs: DRAWN_TIMEOUT_MS, intervalMs: 50, clock });
  if (!years) throw new Error('The Shutterstock earnings page offers no years.');
  await inPage(scrapeWindow, closeMenus);
  return years;
}

export function createMonthReader(scrapeWindow: ScrapePage, clock: Clock) {
  /** What the page asks for in vain, as to tell of its visitors, and shows months without. */
  const needless = new Set<string>();

  /**
   * Chooses a month (YYYY-MM) and gives the cells of its rows. Without rows, it had no earnings, unless the page has days of it, or not
   * everything was answered well: then it has to be looked at once more. As that can be another request, which always fails, one good
   * answer is enough there, but the month is doubtful.
   */
  return async function selectMonth(month: string, isRepetition: boolean): Promise<{ cells: string[][]; isDoubtful: boolean }> {
    const before = await setFilters(scrapeWindow, month, clock, isRepetition);
    const getAnswers = async () => (await listNewAnswers(scrapeWindow, before)).filter(({ asked }) => !needless.has(asked));
    const look = createDrawnLook(scrapeWindow, async () => {
      const view = await lookInPage(scrapeWindow, extractCurrentMonth, findRows, ELEMENTS, month);
      const answer = judgeAnswers(await getAnswers());
      return view && { ...view, answer, isLoading: view.isLoading || answer === 'open' };
    }, clock, { getSettledMs: view => (view.answer === 'refused' ? 0 : getSettledMs(view, month)) });
    const view = await pollPage(look, { timeoutMs: DRAWN_TIMEOUT_MS, clock });
    const answers = await getAnswers();
    const answer = judgeAnswers(answers);
    const isShown = view?.rows.some(isOfDay) ?? false;
    const isProven = isShown || answer === 'good' || (answer === 'mixed' && isRepetition);
    if (answer === 'refused' || !isProven) throw await createRefusal(scrapeWindow, month);
    if (!view) throw new Error(`Shutterstock did not finish loading earnings for ${month}.`);
    // What stays open can be the month itself, in whose place the page shows what it has kept.
    if (answer !== 'open') await noteAnswers(scrapeWindow);
    if (isShown && answer === 'mixed') for (const each of answers) if (!isGood(each)) needless.add(each.asked);
    if (isShown) return { cells: view.rows, isDoubtful: false };
    if (view.hasDays) {
      // The table looks otherwise now. Then months that seem to have no earnings prove nothing either, and the read has to end.
      throw new SiteError(`Shutterstock earnings of ${month}: days without their table.`, { outlook: isRepetition ? 'lasting' : 'unclear' });
    }
    return { cells: [], isDoubtful: answer === 'mixed' };
  };
}

async function createRefusal(scrapeWindow: ScrapePage, month: string): Promise<SiteError> {
  const { status } = (await scrapeWindow.getAnswers()).findLast(each => each.status && each.status >= 400) ?? {};
  if (!status) return createConnectionError(site.name, 'ERR_TIMED_OUT');
  return new SiteError(`Shutterstock earnings of ${month}: a request has failed.`, { status, outlook: 'passing' });
}

/** Gives how the site had answered until the page asked for the month. */
async function setFilters(scrapeWindow: ScrapePage, month: string, clock: Clock, isRepetition: boolean): Promise<ScriptAnswer[]> {
  const [year, number] = month.split('-').map(Number) as [number, number];
  // What the page has asked for by itself can't be told from the request for its month.
  if (isRepetition && await inPage(scrapeWindow, hasValue, ELEMENTS.month, String(number))) {
    await selectFilterValue(scrapeWindow, 'month', number % 12 + 1, clock);
  }
  const beforeYear = await selectFilterValue(scrapeWindow, 'year', year, clock);
  return await selectFilterValue(scrapeWindow, 'month', number, clock) ?? beforeYear ?? [];
}

/** As above, for one of the filters; null when it had the value already. */
async function selectFilterValue(
  scrapeWindow: ScrapePage, filter: 'year' | 'month', value: number, clock: Clock,
): Promise<ScriptAnswer[] | null> {
  const name = ELEMENTS[filter];
  if (await inPage(scrapeWindow, hasValue, name, String(value))) return null;
  await inPage(scrapeWindow, closeMenus);
  await clock.sleep(50);
  await showMenu(scrapeWindow, name, clock);
  const before = await scrapeWindow.getAnswers();
  const choose = () => lookInPage(scrapeWindow, chooseEntry, findMenus, name, value);
  if (await pollPage(choose, { timeoutMs: MENU_TIMEOUT_MS, intervalMs: 50, clock })) return before;
  throw new Error(`Could not select ${value} from the ${filter} menu of the Shutterstock earnings page.`);
}

/** The filter can be on the page before it listens: when no menu has come after some seconds, it is pressed once more. */
async function showMenu(scrapeWindow: ScrapePage, filter: string, clock: Clock): Promise<void> {
  await inPage(scrapeWindow, openMenu, filter);
  const hasMenu = () => lookInPage(scrapeWindow, hasElement, '[role="listbox"]');
  if (!await pollPage(hasMenu, { timeoutMs: MENU_OPENS_MS, intervalMs: 50, clock })) await inPage(scrapeWindow, openMenu, filter);
}

/** How long the page must stay as it is at least to prove the month; null when it shows another one, or is still loading. */
export function getSettledMs({ year, month: number, rows, isLoading }: PeriodView, month: string): number | null {
  if (`${year}-${number?.padStart(2, '0')}` !== month) return null;
  const days = rows.flatMap(([date]) => parseShutterstockDate(date!) ?? []);
  // A neighbour's day can stand among them.
  if (days.length > 0) return days.filter(day => day.startsWith(month)).length > days.length / 2 ? 0 : null;
  // There are none, or the site writes them otherwise, and that can be told.
  return isLoading && !rows.some(isOfDay) ? null : MISSING_SETTLED_MS;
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
