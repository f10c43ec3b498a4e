import type { Clock } from '../../common/clock.ts';
import { createConnectionError } from '../pages/siteError.ts';
import { createTestPage as createPage, type TestPage } from '../pages/testPage.ts';
import type { PeriodView } from './earningsPage.ts';
import { type AdjustmentRow, assetProductTypes, MONTHLY_COLUMNS, type ProductAssetRow } from './earningsRecords.ts';

/** What a day's dialog lists of a product. */
type Item = readonly [file: string | null, downloads: number, earnings: number];

interface TestDay {
  items?: Record<string, readonly Item[]>;
  /** What was paid to the account. */
  fund?: number;
  /** What the tab and the month's table have of the subscriptions beyond the items. */
  unlisted?: readonly [downloads: number, earnings: number];
  /** So many downloads of the day's products are not yet in the month's table. */
  late?: number;
}

interface EarningsSite {
  /** By day, as "2026-02-18". */
  days: Record<string, TestDay>;
  adjustments?: AdjustmentRow[];
  /** Whether the site gives no answer to this: "2026-02", "2026-02-18", "2026-02-18 Subscriptions" or "adjustments". */
  refuses?: (what: string) => boolean;
  /** The day whose content a dialog shows when it is opened for the nth time; by default, the right one. */
  getShownDay?: (day: string, opening: number) => string;
  /** Why the page can't be loaded a second time. */
  loadsOnce?: string;
  /** How long the site takes to answer, by the clock. */
  getAnswerMs?: (what: string) => number;
  clock?: Pick<Clock, 'now'>;
  /** The first click on a product's tab has no effect. */
  losesClicks?: boolean;
  /** A day's dialog can't be closed. */
  staysOpen?: boolean;
  /** At every click, the page has another request: one that is answered at once, or one that fails. */
  otherAnswer?: 'good' | 'error';
}

/**
 * The earnings page without a browser: it goes on showing what was there until the site answers. `asked` has what it was asked
 * for, and "page" for each time that it was loaded.
 */
export function createEarningsPage({
  days, adjustments = [], refuses = () => false, getAnswerMs = () => 0, clock = { now: () => 0 }, getShownDay = day => day,
  losesClicks = false, staysOpen = false, otherAnswer, loadsOnce,
}: EarningsSite): TestPage & { asked: string[] } {
  const asked: string[] = [];
  const filters = { year: '', month: '' };
  let shownMonth: string | null = null;
  let openDay = '';
  let openLabel = '';
  let shownItems: readonly Item[] = [];
  const clicked = new Set<string>();
  const pages = Array.from({ length: Math.ceil(adjustments.length / 2) }, (_, index) => adjustments.slice(index * 2, index * 2 + 2));
  let shownAdjustments: AdjustmentRow[] | undefined;
  let pageNumber = 1;
  /** What was asked for last: it is shown when the time has come. */
  let request = { isRefused: false, isShown: true, shownAt: 0, show: () => {} };
  const ask = (what: string, show = () => {}): void => {
    asked.push(what);
    request = { isRefused: refuses(what), isShown: false, shownAt: clock.now() + getAnswerMs(what), show };
  };
  const getAnswer = (): 'good' | 'error' | null => {
    if (clock.now() < request.shownAt) return otherAnswer ?? null;
    if (!request.isRefused && !request.isShown) request.show();
    request.isShown = true;
    return otherAnswer ?? (request.isRefused ? 'error' : 'good');
  };
  const listProducts = (day: string) => Object.entries(days[day]!.items ?? {}).map(([label, items]) => {
    const unlisted = label === 'Subscriptions' ? days[day]!.unlisted ?? [0, 0] : [0, 0];
    const [downloads, earnings] = [0, 1].map(index => items.reduce((sum, item) => sum + Number(item[index + 1]), unlisted[index]!));
    return { label, items, downloads: downloads!, earnings: earnings!, tab: `${label} (${downloads})` };
  });

  function createRow(day: string): string[] {
    const [year, month, date] = day.split('-').map(Number);
    const products = listProducts(day);
    const cells = new Map<string, string>(products.map(({ label, earnings }) => [
      assetProductTypes.find(type => type.label === label)?.column ?? '', toMoney(earnings),
    ]));
    cells.set('date', `${month}/${date}/${year}`).set('contributorFund', toMoney(days[day]!.fund ?? 0));
    cells.set('totalDownloads', String(products.reduce((sum, { downloads }) => sum + downloads, -(days[day]!.late ?? 0))));
    return MONTHLY_COLUMNS.map(column => cells.get(column) ?? '-');
  }

  const page = createPage(() => {
    if (loadsOnce && asked.length > 0) throw createConnectionError('Shutterstock', loadsOnce);
    asked.push('page');
    [shownMonth, openDay, shownItems] = [null, '', []];
    return { document: { querySelector: () => ({ textContent: '' }), getElementById: () => null } };
  }, {
    hasFilters: () => true,
    readYears: () => [2025, 2026],
    openMenu: () => null,
    closeMenus: () => null,
    // The filters show at once what is wanted.
    hasValue: script => {
      const [, filter, value] = /DesktopFilter-(year|month)\\"\]", "(\d+)"/.exec(script)!;
      filters[filter as keyof typeof filters] = value!;
      const month = `${filters.year}-${value!.padStart(2, '0')}`;
      if (filter === 'month') ask(month, () => { shownMonth = month; });
      return true;
    },
    extractCurrentMonth: (): PeriodView => {
      const answer = getAnswer();
      const rows = Object.keys(days).filter(day => shownMonth && day.startsWith(shownMonth)).map(createRow);
      const isEmptyShown = shownMonth !== null && rows.length === 0;
      return { ...filters, downloadName: null, rows, isEmptyShown, isLoading: false, answer };
    },
    clickElement: script => {
      if (script.includes('tabpanel-Adjustments')) {
        pageNumber += 1;
        const number = pageNumber;
        ask('adjustments', () => { shownAdjustments = pages[number - 1]!; });
        return true;
      }
      const [, day] = /DateLinkCell-([\d-]+)/.exec(script) ?? [];
      if (staysOpen && openDay) return true;
      if (day) ask(day);
      openDay = day ? getShownDay(day, asked.filter(what => what === day).length) : '';
      return true;
    },
    hasElement: () => openDay !== '',
    readTabBar: () => {
      const answer = getAnswer();
      const texts = answer && !request.isRefused ? listProducts(openDay).map(({ tab }) => tab) : [];
      return { texts, hasFailed: answer === 'error' };
    },
    clickTab: script => {
      const product = listProducts(openDay).find(({ label }) => script.endsWith(`"${label}");\n  })()`))!;
      const what = `${openDay} ${product.label}`;
      if (losesClicks && !clicked.has(what)) return clicked.add(what);
      openLabel = product.label;
      ask(what, () => { shownItems = product.items; });
      return true;
    },
    extractCurrentProductPage: () => {
      const answer = getAnswer();
      return {
        rows: shownItems.map(createItemRow), currentPage: 1, hasNextPage: false, isLoading: false, isEmptyShown: shownItems.length === 0,
        tab: listProducts(openDay).find(({ label }) => label === openLabel)?.tab ?? null, answer,
      };
    },
    clickAdjustmentsTab: () => {
      ask('adjustments', () => { [shownAdjustments] = pages; });
      return true;
    },
    extractAdjustmentPage: () => {
      const isShown = getAnswer() !== null && !request.isRefused;
      // The number of the next page comes before its rows.
      return { rows: shownAdjustments ?? [], currentPage: pageNumber, hasNextPage: pageNumber < pages.length, isShown };
    },
    getLastAnswer: getAnswer,
  });
  return Object.assign(page, { asked });
}

export function createItemRow([sourceAssetId, downloads, earnings]: Item): ProductAssetRow {
  return {
    sourceAssetId, assetType: 'Image', dailyProductDownloads: String(downloads), dailyProductEarnings: toMoney(earnings),
    thumbnailUrl: null, publicUrl: null,
  };
}

function toMoney(amount: number): string {
  return `$${amount.toFixed(2)}`;
}
