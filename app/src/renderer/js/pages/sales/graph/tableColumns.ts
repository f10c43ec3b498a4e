import type { FileColumn } from '../../../../../shared/fileTable.ts';
import { t } from '../../../shell/translations.ts';
import { formatChange, formatMonthName } from '../../../texts/formats.ts';
import { metricValue } from '../labels.ts';
import type { GraphSeries } from './answer.ts';
import { getTrend } from './pointTip.ts';
import type { TableOptions, TableRow } from './tableModel.ts';

/** A column of the sales table and of its files. The page shows what a PDF does. */
export interface SalesColumn extends FileColumn<TableRow, string | number> {
  kind: 'period' | 'amount' | 'change';
  /** The classes of its cells. */
  look: string;
  /** The class that gives an agency's colour. */
  colour?: string;
  /** The months of the same year or quarter share one cell. */
  merged?: 'year' | 'quarter';
  /** The class that colours a gain or a loss. */
  getTrend?(row: TableRow): string;
}

export function listColumns(series: GraphSeries[], { metric, isMonthly, changeBasis }: TableOptions): SalesColumn[] {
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
        getCell: ({ values }, format) => (format === 'pdf' ? metricValue(metric, values[index]!) : values[index]!),
      };
      const change: SalesColumn = {
        heading: '%',
        kind: 'change',
        look: isTotal ? 'is-number is-change is-fixed-end' : 'is-number is-change',
        getCell: ({ changes }) => (changes[index] === null ? '' : formatChange(changes[index])),
        getTrend: ({ changes }) => getTrend(changes[index]!),
      };
      return changeBasis ? [amount, change] : [amount];
    }),
  ];
}

/** What stands before the amounts: year, quarter and month, or the year alone. */
function listPeriodColumns(isMonthly: boolean): SalesColumn[] {
  if (!isMonthly) {
    return [{ heading: t('sales.period'), kind: 'period', look: 'is-fixed is-period is-year', getCell: ({ year }) => year }];
  }
  return [
    {
      heading: t('sales.year'),
      kind: 'period',
      look: 'is-fixed is-year',
      merged: 'year',
      getCell: ({ year, isYearTotal }) => (isYearTotal ? '' : year),
    },
    {
      heading: t('sales.quarter'),
      kind: 'period',
      look: 'is-fixed is-quarter',
      merged: 'quarter',
      getCell: ({ quarter, isYearTotal }) => (isYearTotal ? '' : `Q${quarter}`),
    },
    {
      heading: t('sales.period'),
      kind: 'period',
      look: 'is-fixed is-period',
      getCell: ({ year, period, isYearTotal }) => (
        isYearTotal ? `${t('sales.total')} ${year}` : formatMonthName(Number(period.slice(5)) - 1)),
    },
  ];
}
