import { addDays } from '../../../shared/calendar.ts';
import { valueToTimestamp } from '../../database/assetDb/helpers.ts';
import type { DateRange, RawEarningsTransaction } from '../../database/records.ts';
import { createTestPage, type TestPage } from './testPage.ts';

/** The pages with sales and payments, without a browser. */
export interface TestSite {
  /** Newest first. */
  sales: RawEarningsTransaction[];
  payments: { dateText: string; paymentType: string; amountText: string }[];
  /** Its table of payments shows so many, the first ones. */
  mostPayments: number;
  pageSize: number;
  /** How many sales it counts beyond those that it lists. */
  extra: number;
  /** Whether it lists the sale that it counts. */
  lists: (sale: RawEarningsTransaction) => boolean;
  /** It begins with this day when it is asked for an earlier one. */
  firstDay: string;
  /** How many days it shows at once. */
  limitDays: number;
  /** Parts of the page's state that are otherwise. */
  state: object;
  /** Called before each page. */
  onLoad: (request: DateRange & { path: string; page: number }) => void;
}

/** How far the site's days are behind those of UTC. */
const SITE_ZONE_MS = 12 * 60 * 60 * 1000;

export function createTestSite(changes: Partial<TestSite>): TestPage {
  const site: TestSite = {
    sales: [], payments: [], mostPayments: Infinity, pageSize: 100, extra: 0, lists: () => true, firstDay: '', limitDays: Infinity,
    state: {}, onLoad: () => {}, ...changes,
  };
  const getDays = ({ searchParams }: URL) => ['start_date', 'end_date'].map(name => searchParams.get(name)!) as [string, string];
  const page = createTestPage(url => {
    const [startDate, endDate] = getDays(url);
    const number = Number(url.searchParams.get('page') ?? 1);
    site.onLoad({ path: url.pathname, startDate, endDate, page: number });
    const earliest = site.limitDays < Infinity ? addDays(endDate, 1 - site.limitDays) : '';
    const dateStart = [startDate, site.firstDay, earliest].sort().at(-1)!;
    const shown = site.sales.filter(({ saleDate }) => {
      const time = valueToTimestamp(saleDate);
      const day = time === null ? endDate : new Date(time - SITE_ZONE_MS).toISOString().slice(0, 10);
      return dateStart <= day && day <= endDate;
    });
    const total = shown.length > 0 ? shown.length + site.extra : 0;
    const history = shown.slice((number - 1) * site.pageSize, number * site.pageSize).filter(site.lists);
    return {
      reduxState: {
        insights: { statistics: { dateStart, dateEnd: endDate } },
        view: { pagination: { page: number, pages: Math.ceil(shown.length / site.pageSize), total } },
        sales: { history, earnings: { available: 0 } },
        ...site.state,
      },
    };
  }, {
    readTable: () => {
      const [startDate, endDate] = getDays(new URL(page.getUrl()));
      const rows = site.payments.filter(({ dateText }) => startDate <= dateText && dateText <= endDate);
      return { language: 'en', rows: rows.slice(0, site.mostPayments) };
    },
  });
  return page;
}

export function createSale(id: number, saleDate: string, commissionAmount = 0.33): RawEarningsTransaction {
  return {
    id, saleDate, transactionType: 'subscription', license: 'standard', originalName: `${id}.jpg`,
    commissionAmount, currencyCode: 'USD',
  };
}
