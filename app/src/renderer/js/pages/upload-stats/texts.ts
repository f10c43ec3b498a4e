/*
 * Gives the upload statistics their words and number formats. The label functions map a value to a
 * translation key and pass it to tr, which puts the page's own prefix before it.
 */
import type { AssetKind } from '../../../../shared/portfolio.ts';
import type { UploadMainChart, UploadMetric } from '../../../../shared/uploadStats.ts';
import { t } from '../../shell/translations.ts';
import { formatDate, formatMoney, formatNumber, formatPercent } from '../../texts/formats.ts';

/**
 * The values are keys below uploadStats, not texts to show. The Record type makes the compiler ask
 * for an entry when a metric is added.
 */
const METRIC_TEXTS: Record<UploadMetric, string> = {
  soldPercent: 'soldAtLeastOncePercent', downloads: 'lifetimeDownloads', earnings: 'lifetimeEarnings',
};

const MEDIA_TEXTS: Record<AssetKind, string> = {
  'Photo': 'photo', 'Video': 'video', 'Illustration': 'illustration', 'Vector': 'vector',
  'AI photo': 'aiPhoto', 'AI video': 'aiVideo',
};

export function tr(key: string, variables?: Record<string, string>): string {
  return t(`uploadStats.${key}`, variables);
}

export function mediaLabel(type: AssetKind): string {
  return tr(MEDIA_TEXTS[type]);
}

export function metricLabel(metric: UploadMetric): string {
  return tr(METRIC_TEXTS[metric]);
}

/** An axis has whole dollars, and little room for them. */
export function metricValue(value: number, metric: UploadMetric, compact = false): string {
  if (metric === 'soldPercent') return formatPercent(value, 1);
  if (metric === 'earnings') return formatMoney(value, { decimals: compact ? 0 : 2, isNarrow: compact });
  // Below 10 one decimal is kept, so 2.4 stays distinct from 2; from 10 on the value is rounded to
  // a whole number.
  return formatNumber(value, value < 10 ? 1 : 0);
}

/** A month, or the first day of a week or a day. */
export function formatBucket(key: string, bucket: UploadMainChart['bucket']): string {
  return formatDate(key, bucket === 'month' ? 'shortMonth' : 'day');
}

/**
 * Only exactly 1 takes the singular, so 0 has the plural too. The cumulative wording has its own
 * pair of keys.
 */
export function countUploads(count: number, isCumulative = false): string {
  const unit = count === 1 ? 'uploadLower' : 'uploadsLower';
  const cumulativeUnit = count === 1 ? 'cumulativeUploadLower' : 'cumulativeUploadsLower';
  return `${formatNumber(count)} ${tr(isCumulative ? cumulativeUnit : unit)}`;
}
