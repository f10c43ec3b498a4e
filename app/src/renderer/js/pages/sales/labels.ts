/*
 * Turns the metrics, media filters, periods and agency ids of the sales page into texts for the
 * user, and a measured value into money or a plain number. The tables hold translation keys, which
 * go through t when a label is asked for. Two of them also serve fillLists, which makes the
 * choices of the lists from their entries.
 */
import type { MediaFilter, SalesAnalyticsPeriod, SalesMetric } from '../../../../shared/sales.ts';
import { t } from '../../shell/translations.ts';
import { getAgencyName } from '../../texts/agencyNames.ts';
import { formatMoney, formatNumber } from '../../texts/formats.ts';

/** What can be measured, in the order in which it is offered. */
export const METRIC_LABEL_KEYS: Record<SalesMetric, string> = {
  earnings: 'sales.earnings',
  downloads: 'sales.downloads',
  rpd: 'sales.rpd',
  rpi: 'sales.rpi',
  earningsPerAsset: 'sales.earningsPerAsset',
  cumulativeEarnings: 'sales.cumulativeEarnings',
};

/**
 * The order of the entries is the order of the options that fillLists appends.
 */
export const MEDIA_LABEL_KEYS: Record<MediaFilter, string> = {
  'all': 'sales.all',
  'all-photos': 'sales.allPhotos',
  'all-videos': 'sales.allVideos',
  'photos': 'sales.photos',
  'videos': 'sales.videos',
  'ai-photos': 'sales.aiPhotos',
  'ai-videos': 'sales.aiVideos',
  'vectors': 'sales.vectors',
  'illustrations': 'sales.illustrations',
};

const PERIOD_LABEL_KEYS: Record<SalesAnalyticsPeriod, string> = {
  week: 'sales.thisWeek',
  month: 'sales.thisMonth',
  year: 'sales.thisYear',
  all: 'sales.allTime',
  custom: 'sales.customInterval',
};

export function metricLabel(metric: SalesMetric): string {
  return t(METRIC_LABEL_KEYS[metric]);
}

/** Away from its list, "All" needs to say of what. */
export function mediaLabel(media: MediaFilter): string {
  return t(media === 'all' ? 'sales.allMedia' : MEDIA_LABEL_KEYS[media]);
}

export function periodLabel(period: SalesAnalyticsPeriod): string {
  return t(PERIOD_LABEL_KEYS[period]);
}

/** None stands for all of them. */
export function agencyLabel(id: string | undefined): string {
  return id === undefined ? t('sales.allAgencies') : getAgencyName(id);
}

export function metricValue(metric: SalesMetric, value: number): string {
  return isMoney(metric) ? formatMoney(value) : formatNumber(value);
}

/**
 * Ratios such as rpd are amounts too. A metric added to SalesMetric is written as money unless it
 * is excluded here.
 */
export function isMoney(metric: SalesMetric): boolean {
  return metric !== 'downloads';
}
