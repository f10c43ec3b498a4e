import { t } from '../../../shell/translations.ts';
import { formatMonthName } from '../../../texts/formats.ts';
import type { GraphSeries } from './answer.ts';
import type { TableOptions, TableRow } from './tableModel.ts';

/** A column of the sales table, on the page and in its files. */
export type SalesColumn = {
  heading: string;
  /** The classes of its cells. */
  look: string;
  /** The class that gives an agency's colour. */
  colour?: string;
} & ({
  kind: 'period';
  /** The months of the same year or quarter share one cell. */
  merged?: 'year' | 'quarter';
  read(row: TableRow): string;
} | {
  kind: 'amount';
  read(row: TableRow): number;
} | {
  kind: 'change';
  read(row: TableRow): number | null;
});

export function listColumns(series: GraphSeries[], { isMonthly, changeBasis }: TableOptions): SalesColumn[] {
  const names = [...series.map(({ name, colour }) => ({ heading: name, colour })), { heading: t('sales.total') }];
  return [
    ...listPeriodColumns(isMonthly),
    ...names.flatMap((name, index) => {
      // The total and its change stay in view.
      const isTotal = index === series.length;
      const amount: SalesColumn = {
        ...name,
        kind: 'amount',
        look: isTotal ? 'is-number is-sum is-fixed-end' : 'is-number',
        read: ({ values }) => values[index]!,
      };
      const change: SalesColumn = {
        heading: '%',
        kind: 'change',
        look: isTotal ? 'is-number is-change is-fixed-end' : 'is-number is-change',
        read: ({ changes }) => changes[index]!,
      };
      return changeBasis ? [amount, change] : [amount];
    }),
  ];
}

/** What stands before the amounts: year, quarter and month, or the year alone. */
function listPeriodColumns(isMonthly: boolean): SalesColumn[] {
  if (!isMonthly) {
    return [{ heading: t('sales.period'), kind: 'period', look: 'is-fixed is-period is-year', read: ({ year }) => year }];
  }
  return [
    {
      heading: t('sales.year'),
      kind: 'period',
      look: 'is-fixed is-year',
      merged: 'year',
      read: ({ year, isYearTotal }) => (isYearTotal ? '' : year),
    },
    {
      heading: t('sales.quarter'),
      kind: 'period',
      look: 'is-fixed is-quarter',
      merged: 'quarter',
      read: ({ quarter, isYearTotal }) => (isYearTotal ? '' : `Q${quarter}`),
    },
    {
      heading: t('sales.period'),
      kind: 'period',
      look: 'is-fixed is-period',
      read: ({ year, period, isYearTotal }) => (
        isYearTotal ? `${t('sales.total')} ${year}` : formatMonthName(Number(period.slice(5)) - 1)),
    },
  ];
}
