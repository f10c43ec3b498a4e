import type { Clock } from '../../common/clock.ts';
import { createConnectionError } from '../pages/siteError.ts';
import { createTestPage as createPage, type TestPage } from '../pages/testPage.ts';
import type { PeriodView } from './earningsPage.ts';
import { assetProductTypes, MONTHLY_COLUMNS } from './earningsRecords.ts';
import type { TableRow, TableView } from './tables.ts';

/** What a day's dialog lists of a product. */
type Item = readonly [file: string | null, downloads: number, earnings: number];

export interface TestDay {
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
  /** What the dialogs of days show until the site has answered, as they were at the last visit. */
  kept?: Record<string, TestDay>;
  /** The days and amounts of the adjustments to file 7. */
  adjustments?: readonly (readonly [date: string, amount: string])[];
  /** Whether the site gives no answer to this: "2026-02", "2026-02-18", "2026-02-18 Subscriptions" or "adjustments". */
  refuses?: (what: string) => boolean;
  /** The day whose content a dialog shows when it is opened for the nth time; by default, the right one. */
  getShownDay?: (day: string, opening: number) => string;
  /** Stands in the place of a month that is refused. Absent: the month before stays. */
  error?: string;
  /** Why the page can't be loaded a second time. */
  loadsOnce?: string;
  /** How long the site takes to answer, by the clock. */
  getAnswerMs?: (what: string) => number;
  clock?: Pick<Clock, 'now'>;
  /** A day's dialog can't be closed. */
  staysOpen?: boolean;
  /** At every click, the page has another request: one that is answered at once, or one that fails. */
  otherAnswer?: 'good' | 'error';
  /** The page has everything already. */
  asksNothing?: boolean;
  /** Each month is another page. */
  loadsMonths?: boolean;
  /** It always waits for something else: since it was loaded, or since the last click. */
  polling?: 'long' | 'anew';
}

/**
 * The earnings page without a browser: it goes on showing what was there until the site answers. `asked` has what it was asked
 * for, and "page" for each time that it was loaded.
 */
export function createEarningsPage({
  days, kept = {}, adjustments = [], refuses = () => false, getAnswerMs = () => 0, clock = { now: () => 0 }, getShownDay = day => day,
  staysOpen = false, error, otherAnswer, loadsOnce, asksNothing = false, loadsMonths = false, polling,
}: EarningsSite): TestPage & { asked: string[] } {
  const asked: string[] = [];
  const filters = { year: '', month: '' };
  let shownMonth: string | null = null;
  let openDay = '';
  /** The tab that is chosen, and the table below it. */
  let openLabel = '';
  let shownRows: TableRow[] = [];
  /** What was asked for last: it is shown when the time has come. */
  let request = { isRefused: false, isShown: true, shownAt: 0, show: () => {} };
  /** Of all requests since the page was loaded. */
  let answers: { asked: string; shownAt: number; status: number }[] = [];
  const ask = (what: string, show = () => {}): void => {
    asked.push(what);
    request = { isRefused: refuses(what), isShown: false, shownAt: clock.now() + getAnswerMs(what), show };
    answers.push({ asked: what, shownAt: request.shownAt, status: request.isRefused ? 500 : 200 });
    if (otherAnswer) answers.push({ asked: 'news', shownAt: 0, status: otherAnswer === 'error' ? 500 : 200 });
  };
  /** True when what was asked for last has been answered. */
  const showAnswer = (): boolean => {
    const isAnswered = clock.now() >= request.shownAt;
    if (isAnswered && !request.isRefused && !request.isShown) request.show();
    request.isShown ||= isAnswered;
    return isAnswered;
  };
  const listProducts = (day: string, from = days) => Object.entries(from[day]?.items ?? {}).map(([label, items]) => {
    const unlisted = label === 'Subscriptions' ? from[day]!.unlisted ?? [0, 0] : [0, 0];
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

  function showProduct(label: string): TableView & { isWanted: boolean } {
    const { items, tab } = listProducts(openDay).find(each => each.label === label)!;
    showAnswer();
    const view = { isWanted: openLabel === label, tab, rows: shownRows, hasNextPage: false };
    if (!view.isWanted) {
      shownRows = kept[openDay]?.items?.[label]?.map(createItemRow) ?? shownRows;
      ask(`${openDay} ${label}`, () => { shownRows = items.map(createItemRow); });
    }
    openLabel = label;
    return view;
  }

  const page = createPage(() => {
    if (loadsOnce && asked.length > 0) throw createConnectionError('Shutterstock', loadsOnce);
    asked.push('page');
    [shownMonth, openDay, openLabel, shownRows, answers] = [null, '', '', [], []];
    Object.assign(filters, { year: '', month: '' });
    const document = { querySelector: () => ({ childNodes: [] }), querySelectorAll: () => [], getElementById: () => null };
    return { document, getComputedStyle: () => ({}) };
  }, {
    readYears: () => [2025, 2026],
    openMenu: () => null,
    closeMenus: () => null,
    hasValue: script => {
      const [, filter, value] = /DesktopFilter-(year|month)\\"\]", "(\d+)"/.exec(script)!;
      return filters[filter as keyof typeof filters] === value;
    },
    chooseEntry: script => {
      const [, filter, value] = /DesktopFilter-(year|month)\\"\]", (\d+)/.exec(script)!;
      filters[filter as keyof typeof filters] = value!;
      const month = `${filters.year}-${value!.padStart(2, '0')}`;
      if (loadsMonths) [shownMonth, answers] = [null, []];
      if (filter === 'month') ask(month, () => { shownMonth = month; });
      return true;
    },
    extractCurrentMonth: (): PeriodView => {
      const isRefused = showAnswer() && request.isRefused;
      if (error && isRefused) return { ...filters, rows: [[error]], hasDays: false, isLoading: false };
      const rows = Object.keys(days).filter(day => shownMonth && day.startsWith(shownMonth)).map(createRow);
      return { ...filters, rows, hasDays: rows.length > 0, isLoading: false };
    },
    clickElement: script => {
      const [, day] = /DateLinkCell-([\d-]+)/.exec(script) ?? [];
      if (staysOpen && openDay) return true;
      if (day) ask(day);
      openDay = day ? getShownDay(day, asked.filter(what => what === day).length) : '';
      openLabel = '';
      return true;
    },
    hasElement: script => script.includes('listbox')
      || (script.includes('EmptyState') ? request.isShown && !request.isRefused : openDay !== ''),
    readTabBar: () => {
      const shown = showAnswer() ? days : kept;
      return request.isRefused ? [] : listProducts(openDay, shown).map(({ tab }) => tab);
    },
    openAdjustmentsTab: () => {
      shownRows = [];
      ask('adjustments', () => {
        shownRows = adjustments.map(([date, amount]) => ({ item: { ...NO_ITEM, sourceAssetId: '7' }, texts: ['7', date, '-', '-1', amount] }));
      });
      return true;
    },
    showTable: script => {
      if (openDay) return showProduct(/"([^"]+)", 1, "\d+"\);\s*\}\)\(\)$/.exec(script)![1]!);
      showAnswer();
      return { isWanted: true, tab: null, rows: shownRows, hasNextPage: false };
    },
  });
  const getAnswers: TestPage['getAnswers'] = async () => [
    // In the words of a request for a month.
    ...(polling === 'long' ? [{ asked: '2020-01', shownAt: Infinity, status: 0 }] : []),
    ...(asksNothing ? [] : answers),
    ...(polling === 'anew' ? [{ asked: 'poll', shownAt: Infinity, status: 0 }] : []),
  ].map(({ shownAt, status, ...answer }) => ({ ...answer, canAsk: false, status: clock.now() < shownAt ? null : status, size: 0 }));
  return Object.assign(page, { asked, getAnswers });
}

const NO_ITEM: TableRow['item'] = { sourceAssetId: null, assetType: null, thumbnailUrl: null, publicUrl: null };

export function createItemRow([sourceAssetId, downloads, earnings]: Item): TableRow {
  return { item: { ...NO_ITEM, sourceAssetId }, texts: ['', String(downloads), toMoney(earnings)] };
}

function toMoney(amount: number): string {
  return `$${amount.toFixed(2)}`;
}
