import {
  SOLD_ASSETS_PERIODS, SOLD_ASSETS_SORTS, type SoldAssetsPeriod, type SoldAssetsQuery, type SoldAssetsSort,
  type SoldAssetsTab,
} from '../../shared/soldAssets.ts';
import type { MediaFilter, SalesDays } from '../../shared/sales.ts';
import { formatLocalDate, readChosenDay } from '../calendar.ts';
import { sanitizeAgencies, sanitizeMedia } from '../sales/sanitizing.ts';

/** A question as it is answered: nothing is missing in it. */
export interface SoldAssetsSelection {
  tab: SoldAssetsTab;
  page: number;
  pageSize: number;
  /** Without a first day it begins with the first sale. */
  days: SalesDays;
  media: MediaFilter;
  /** Empty for all. */
  agencies: string[];
  sort: SoldAssetsSort;
  /** In lower case. */
  search: string;
}

const PAGE_SIZES = [20, 40, 60, 80, 100];
const DEFAULT_PAGE_SIZE = 40;

/** What a page sends is taken as far as it makes sense. */
export function readQuery(query: SoldAssetsQuery, now: Date): SoldAssetsSelection {
  const page = Math.floor(Number(query.page));
  return {
    tab: query.tab === 'best' ? 'best' : 'latest',
    page: page >= 1 && Number.isFinite(page) ? page : 1,
    pageSize: PAGE_SIZES.find(size => size === query.pageSize) ?? DEFAULT_PAGE_SIZE,
    days: rangeFor(query, now),
    media: sanitizeMedia(query.media),
    agencies: sanitizeAgencies([query.agency]),
    sort: SOLD_ASSETS_SORTS.find(sort => sort === query.sort) ?? 'earnings-desc',
    search: String(query.search ?? '').trim().toLowerCase(),
  };
}

/** The days of a period on this computer's calendar. */
export function rangeFor({ period, customPeriod }: SoldAssetsQuery, now: Date): SalesDays {
  const [year, month, day] = [now.getFullYear(), now.getMonth(), now.getDate()];
  const monday = day - ((now.getDay() + 6) % 7);
  const toDay = (...date: [year: number, month: number, day: number]) => formatLocalDate(new Date(...date));
  const today = formatLocalDate(now);
  const ranges: Record<SoldAssetsPeriod, SalesDays> = {
    all: { from: null, to: today },
    custom: { from: readChosenDay(customPeriod?.from, now), to: readChosenDay(customPeriod?.to, now) ?? today },
    year: { from: toDay(year, 0, 1), to: today },
    'last-week': { from: toDay(year, month, monday - 7), to: toDay(year, month, monday - 1) },
    'last-month': { from: toDay(year, month - 1, 1), to: toDay(year, month, 0) },
    week: { from: toDay(year, month, monday), to: today },
    month: { from: toDay(year, month, 1), to: today },
  };
  return ranges[SOLD_ASSETS_PERIODS.find(name => name === period) ?? 'month'];
}
