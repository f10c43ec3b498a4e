import { findMonth, getYear, toMonthKey } from '../../../shared/calendar.ts';
import {
  COHORT_GROUPINGS, type EarningsVintage, TRENDS_SALES_PERIODS, type PortfolioTrendsQuery, type VintageMonth,
} from '../../../shared/portfolioTrends.ts';
import { pick, sanitizeAgency } from '../../common/sanitizing.ts';
import type { TrendsData } from './data.ts';

/** What files of one upload quarter earned in a month at an agency. */
export interface QuarterEarnings {
  month: number;
  agency: string;
  /** The quarter's first month. */
  uploadMonth: number | null;
  earnings: number;
}

const UNATTRIBUTED = 'Unattributed earnings';
const MONTHS = { '6m': 6, '12m': 12, all: null };

/** All that `vintage` needs, in a tenth of the records. */
export function addUpQuarters({ halves }: TrendsData): QuarterEarnings[] {
  const quarters = new Map<string, QuarterEarnings>();
  for (const { groups } of halves.values()) {
    for (const { month, agency, uploadMonth: uploaded, earnings } of groups) {
      const uploadMonth = uploaded === null ? null : uploaded - (uploaded % 3);
      const key = `${month} ${uploadMonth} ${agency}`;
      const known = quarters.get(key);
      if (known) known.earnings += earnings;
      else quarters.set(key, { month, agency, uploadMonth, earnings });
    }
  }
  return [...quarters.values()];
}

/** What each month up to the current one earned, by when the files were uploaded. */
export function vintage(earnings: QuarterEarnings[], query: PortfolioTrendsQuery, now: number): EarningsVintage {
  const period = pick(TRENDS_SALES_PERIODS, query.salesPeriod, '12m');
  const agency = sanitizeAgency(query.agency);
  const grouping = pick(COHORT_GROUPINGS, query.cohortGrouping, 'year');

  const lastMonth = findMonth(new Date(now));
  const earliest = MONTHS[period] === null ? 0 : lastMonth - MONTHS[period] + 1;
  const groups = earnings.filter(({ month, agency: seller }) =>
    month >= earliest && month <= lastMonth && (agency === 'all' || seller === agency));
  const firstMonth = earliest || groups.reduce((first, { month }) => Math.min(first, month), lastMonth);
  const months = Array.from({ length: lastMonth - firstMonth + 1 }, (_, index): VintageMonth =>
    ({ key: toMonthKey(firstMonth + index), total: 0, segments: {} }));
  for (const group of groups) {
    const { segments } = months[group.month - firstMonth]!;
    const label = getUploadLabel(group, grouping, getYear(lastMonth));
    months[group.month - firstMonth]!.total += group.earnings;
    segments[label] = (segments[label] ?? 0) + group.earnings;
  }
  return { period, agency, grouping, labels: listLabels(months), months };
}

/** Older uploads share a label: five years back by years, four by quarters. */
function getUploadLabel(
  { uploadMonth }: QuarterEarnings, grouping: EarningsVintage['grouping'], currentYear: number,
): string {
  if (uploadMonth === null) return UNATTRIBUTED;
  const year = getYear(uploadMonth);
  const oldest = currentYear - (grouping === 'year' ? 5 : 4);
  if (year <= oldest) return `${oldest} & older`;
  return grouping === 'year' ? String(year) : `${year} Q${Math.floor((uploadMonth % 12) / 3) + 1}`;
}

/** The newest uploads first, since their labels begin with the year. */
function listLabels(months: VintageMonth[]): string[] {
  const labels = new Set(months.flatMap(({ segments }) => Object.keys(segments)));
  const hasUnattributed = labels.delete(UNATTRIBUTED);
  return [...[...labels].sort().reverse(), ...(hasUnattributed ? [UNATTRIBUTED] : [])];
}
