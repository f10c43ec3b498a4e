import { type SalesAnalyticsPoint, pointChangePercent } from '../../../../../shared/sales.ts';

/** What a percentage compares with: the month or year before, or the same one a year earlier. */
export type ChangeBasis = 'previous' | 'last-year';

export interface TableOptions {
  metric: 'earnings' | 'downloads';
  isMonthly: boolean;
  /** Null for a table without percentages. */
  changeBasis: ChangeBasis | null;
  newestFirst: boolean;
  hasYearTotals: boolean;
}

export interface TableRow {
  year: string;
  /** 1 to 4; null in a yearly table and in the sum of a year. */
  quarter: number | null;
  /** YYYY-MM, or YYYY. */
  period: string;
  isYearTotal: boolean;
  /** For each agency, then for all of them. */
  values: number[];
  /** In percent beside each value; null where there is nothing to compare with. */
  changes: (number | null)[];
}

type Amounts = Pick<TableRow, 'period' | 'values'>;

/** The rows of the table, from the series of its agencies. */
export function analyticsTableRows(series: { points: SalesAnalyticsPoint[] }[], options: TableOptions): TableRow[] {
  const { metric, isMonthly, changeBasis, newestFirst, hasYearTotals } = options;
  const periods = (series[0]?.points ?? []).map(({ key }, index): Amounts => (
    { period: key, values: addTotal(series.map(({ points }) => points[index]![metric])) }));
  const rows = periods.map((amounts, index) => (
    createRow(amounts, changeBasis === 'last-year' ? findYearBefore(periods, amounts) : periods[index - 1])));
  if (!isMonthly || !hasYearTotals) return newestFirst ? rows.toReversed() : rows;

  const years = sumUpYears(periods);
  return (newestFirst ? years.toReversed() : years).flatMap(year => {
    const months = rows.filter(row => row.year === year.period);
    const total = { ...createRow(year, findYearBefore(years, year)), isYearTotal: true };
    return [...(newestFirst ? months.toReversed() : months), total];
  });
}

function createRow({ period, values }: Amounts, previous: Amounts | undefined): TableRow {
  const [year, month] = period.split('-');
  return {
    year: year!,
    quarter: month ? Math.ceil(Number(month) / 3) : null,
    period,
    isYearTotal: false,
    values,
    changes: values.map((value, column) => measureChange(value, previous?.values[column])),
  };
}

function measureChange(value: number, previous: number | undefined): number | null {
  return value === 0 && previous === 0 ? 0 : pointChangePercent(value, previous);
}

function findYearBefore(all: Amounts[], { period }: Amounts): Amounts | undefined {
  const before = `${Number(period.slice(0, 4)) - 1}${period.slice(4)}`;
  return all.find(amounts => amounts.period === before);
}

/** The months of each year that are in the table. */
function sumUpYears(months: Amounts[]): Amounts[] {
  const years = [...new Set(months.map(({ period }) => period.slice(0, 4)))];
  return years.map(year => ({
    period: year,
    values: months.filter(({ period }) => period.startsWith(year))
      .map(({ values }) => values)
      .reduce((sums, values) => sums.map((sum, column) => sum + values[column]!)),
  }));
}

function addTotal(values: number[]): number[] {
  return [...values, values.reduce((sum, value) => sum + value, 0)];
}
