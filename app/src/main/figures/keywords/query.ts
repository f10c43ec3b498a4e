import { DAY_MS, findMonth, getFirstDay, getYear, toDayNumber, toMonth } from '../../../shared/calendar.ts';
import {
  KEYWORD_KINDS, KEYWORD_SALES_PERIODS, KEYWORD_SORTS, KEYWORD_STATUSES, KEYWORD_UPLOAD_PERIODS, KEYWORD_WEIGHTS,
  type KeywordQuery,
} from '../../../shared/keywords.ts';
import { pick, sanitizeAgency } from '../../common/sanitizing.ts';

/** A question as it is answered: nothing is missing in it. */
export type KeywordSelection = Required<KeywordQuery>;

/** In days since the beginning of 1970. */
export interface SalesRange {
  from: number | null;
  to: number;
}

const PAGE_SIZES = [25, 50, 100];
const MOST_ASSETS = 1000;

/** What a page sends is taken as far as it makes sense. */
export function readQuery(query: KeywordQuery): KeywordSelection {
  return {
    agency: sanitizeAgency(query.agency),
    media: pick(['all', ...KEYWORD_KINDS], query.media),
    salesPeriod: pick(KEYWORD_SALES_PERIODS, query.salesPeriod),
    from: query.from ?? null,
    to: query.to ?? null,
    uploadPeriod: pick(KEYWORD_UPLOAD_PERIODS, query.uploadPeriod),
    status: pick(KEYWORD_STATUSES, query.status),
    minimumAssets: Math.min(Math.max(Number(query.minimumAssets) || 5, 1), MOST_ASSETS),
    search: String(query.search ?? ''),
    page: Math.max(Math.floor(Number(query.page) || 1), 1),
    pageSize: pick(PAGE_SIZES, query.pageSize),
    sort: pick(KEYWORD_SORTS, query.sort),
    direction: query.direction === 'asc' ? 'asc' : 'desc',
    cloudWeight: pick(KEYWORD_WEIGHTS, query.cloudWeight),
    leaderYear: query.leaderYear ?? 'all',
  };
}

/** Periods end with the latest sale, not today: after a month without a refresh, "this month" still shows one. */
export function periodRange({ salesPeriod, from, to }: KeywordSelection, latestDay: number): SalesRange {
  const latestMonth = toMonth(latestDay);
  switch (salesPeriod) {
    case 'all':
      return { from: null, to: latestDay };
    case 'month':
      return { from: getFirstDay(latestMonth), to: latestDay };
    case 'custom': {
      const [first, last] = [toDayNumber(from), toDayNumber(to) ?? latestDay];
      return { from: first !== null && first <= last ? first : null, to: last };
    }
    case 'year':
      return { from: getFirstDay(latestMonth - (latestMonth % 12)), to: latestDay };
  }
}

/** The same day so many years ago; 29 February becomes 1 March. */
export function uploadStart({ uploadPeriod }: KeywordSelection, latestDay: number): number | null {
  if (uploadPeriod === 'all') return null;
  const latest = new Date(latestDay * DAY_MS);
  const year = getYear(findMonth(latest)) - Number.parseInt(uploadPeriod, 10);
  return Date.UTC(year, latest.getUTCMonth(), latest.getUTCDate()) / DAY_MS;
}
