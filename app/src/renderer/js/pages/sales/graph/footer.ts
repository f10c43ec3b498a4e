/*
 * Writes the lines under the graph: what was asked for, how the points are grouped and when the
 * data was updated. The filters come from the answer and not from the controls, so during a read
 * the text still fits the old picture.
 */
import type { SalesDays } from '../../../../../shared/sales.ts';
import { findElement } from '../../../elements.ts';
import { t } from '../../../shell/translations.ts';
import { formatDate } from '../../../texts/formats.ts';
import { agencyLabel, mediaLabel, metricLabel, periodLabel } from '../labels.ts';
import { type GraphAnswer, readLook } from './answer.ts';

/** Under the graph stands what it shows. */
export function renderChartFooter(answer: GraphAnswer | null): void {
  // A null answer empties both elements, since null as textContent removes the text.
  findElement('sales-chart-filter-summary').textContent = answer && summarizeFilters(answer);
  findElement('sales-chart-granularity').textContent = answer && t(`sales.${answer.data.granularity}`);
}

export function renderLastUpdated(updatedAt: string | null): void {
  findElement('sales-last-updated').textContent = updatedAt === null
    ? t('sales.updatedUnknown')
    : t('sales.updatedAt', { date: formatDate(updatedAt, 'dateTime') });
}

export function summarizeFilters(answer: GraphAnswer): string {
  const { filters: { period, customPeriod, compare, media, agencies } } = answer;
  const { primaryMetric, secondaryMetric } = readLook(answer);
  const periods = compare
    ? [
      `${t('sales.periodA')} ${dateRangeLabel(compare.customA)}`,
      `${t('sales.periodB')} ${dateRangeLabel(compare.customB)}`,
    ]
    : [customPeriod ? dateRangeLabel(customPeriod) : periodLabel(period)];
  // A secondary metric of 'none' drops out here, so a single metric stands without a plus sign.
  const metrics = [primaryMetric, secondaryMetric].filter(metric => metric !== 'none').map(metricLabel).join(' + ');
  // With an empty agency list agencies[0] is undefined, which agencyLabel has to turn into the
  // text for all agencies.
  return [...periods, mediaLabel(media), agencyLabel(agencies[0]), metrics].join(' · ');
}

function dateRangeLabel({ from, to }: SalesDays): string {
  return `${formatDate(from)} – ${formatDate(to)}`;
}
