import { addDays, getDateBoundaries } from '../../../shared/calendar.ts';
import type { MediaFilter, SalesDays } from '../../../shared/sales.ts';
import { SOLD_FILES_SORTS, type SoldFilesQuery, type SoldFilesSort, type SoldFilesTab } from '../../../shared/soldFiles.ts';
import { pick, sanitizeAgencies, sanitizeMedia } from '../../common/sanitizing.ts';
import { overviewRange } from '../sales/periods.ts';

/** A question as it is answered: nothing is missing in it. */
export interface SoldFilesSelection {
  tab: SoldFilesTab;
  page: number;
  pageSize: number;
  /** Without a first day it begins with the first sale. */
  days: SalesDays;
  media: MediaFilter;
  /** Empty for all. */
  agencies: string[];
  sort: SoldFilesSort;
  /** In lower case. */
  search: string;
}

const PAGE_SIZES = [20, 40, 60, 80, 100];
const DEFAULT_PAGE_SIZE = 40;

/** What a page sends is taken as far as it makes sense. */
export function readQuery(query: SoldFilesQuery, now: Date): SoldFilesSelection {
  const page = Math.floor(Number(query.page));
  return {
    tab: query.tab === 'best' ? 'best' : 'latest',
    page: page >= 1 && Number.isFinite(page) ? page : 1,
    pageSize: pick(PAGE_SIZES, query.pageSize, DEFAULT_PAGE_SIZE),
    days: rangeFor(query, now),
    media: sanitizeMedia(query.media),
    agencies: sanitizeAgencies([query.agency]),
    sort: pick(SOLD_FILES_SORTS, query.sort, 'earnings-desc'),
    search: String(query.search ?? '').trim().toLowerCase(),
  };
}

/** The days of a period on this computer's calendar: those of the sales graph, and the week and month before this one. */
export function rangeFor({ period, customPeriod }: SoldFilesQuery, now: Date): SalesDays {
  const { weekStart, monthStart } = getDateBoundaries(() => now.getTime());
  if (period === 'last-week') return { from: addDays(weekStart, -7), to: addDays(weekStart, -1) };
  if (period !== 'last-month') return overviewRange({ period, customPeriod }, now);
  const to = addDays(monthStart, -1);
  return { from: `${to.slice(0, 7)}-01`, to };
}
