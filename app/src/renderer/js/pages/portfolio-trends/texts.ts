import type { Criterion } from '../../../../shared/portfolioTrends.ts';
import { t } from '../../shell/translations.ts';
import { formatNumber } from '../../texts/formats.ts';
import { writeCount } from '../../texts/plurals.ts';

/** A score of the history: the overall one or that of a criterion. */
export type Metric = 'overall' | Criterion;

export const CRITERIA: readonly Criterion[] = ['asset', 'agency', 'cohort', 'renewal'];

const METRIC_TEXTS: Record<Metric, string> = {
  overall: 'overallScore',
  asset: 'assetDiversification',
  agency: 'agencyDiversification',
  cohort: 'cohortDiversification',
  renewal: 'renewalTitle',
};

export function tr(key: string, variables?: Record<string, string>): string {
  return t(`portfolioHealth.${key}`, variables);
}

export function getMetricLabel(metric: Metric): string {
  return tr(METRIC_TEXTS[metric]);
}

/** The report names two kinds of periods in English: "2021 & older" and "Unattributed earnings". */
export function writeUploadPeriod(label: string): string {
  const [year, ...rest] = label.split(' & ');
  if (rest.length > 0) return tr('yearAndOlder', { year: year! });
  return /^\d/.test(label) ? label : tr('unattributedEarnings');
}

/** How long something takes, where there is enough history to tell. */
export function formatMonths(months: number | null): string {
  return months === null ? tr('notEnoughHistory') : `${formatNumber(months)} ${writeCount('portfolioHealth.months', months)}`;
}
