import { uploadTotal } from '../../../../shared/goalProjection.ts';
import { type GoalMetric, uploadCategories, type UploadMix } from '../../../../shared/goals.ts';
import { t } from '../../shell/translations.ts';
import { formatMoney, formatNumber, formatPercent, NO_VALUE } from '../../texts/formats.ts';
import { joinParts, keepTogether } from '../../texts/lineBreaks.ts';

export function tr(key: string, variables?: Record<string, string>): string {
  return t(`goals.${key}`, variables);
}

/** In US dollars, with cents where there are some. */
export function money(value: number): string {
  return formatMoney(value, { decimals: Number.isInteger(Math.round(value * 100) / 100) ? 0 : 2 });
}

/** For amounts per file, which can be less than a cent. */
export function rpiMoney(value: number): string {
  return formatMoney(value, { decimals: [2, 4] });
}

/** A result in what the goal measures. Cents say nothing beside hundreds of dollars. */
export function formatted(metric: GoalMetric, value: number): string {
  if (metric === 'downloads') return formatNumber(value);
  return Math.abs(value) < 100 ? money(value) : formatMoney(value, { decimals: 0 });
}

/** The user's own figure, as it was typed. */
export function formatTarget(metric: GoalMetric, target: number): string {
  return metric === 'downloads' ? formatNumber(target) : money(target);
}

export function metricLabel(metric: GoalMetric): string {
  return tr(metric);
}

/** Such as "Photos 20 · AI photos 5 / month". */
export function formatMix(mix: UploadMix): string {
  const parts = uploadCategories.filter(category => mix[category] > 0)
    .map(category => keepTogether(`${tr(category)} ${formatNumber(mix[category])}`));
  return perMonth(uploadTotal(mix) > 0 ? joinParts(parts) : formatNumber(0));
}

/** The last figure and its unit stay in one line. */
export function perMonth(text: string): string {
  return `${text}\u00a0/\u00a0${tr('monthShort')}`;
}

export function countFiles(files: number): string {
  return `${formatNumber(files)} ${tr(files === 1 ? 'file' : 'files')}`;
}

export function countFilesPerMonth(files: number): string {
  return tr(Math.round(files) === 1 ? 'filesPerMonthOne' : 'filesPerMonth', { count: formatNumber(files) });
}

/** The length of a plan in a text: "For 1 month", "Projected after 6 months". */
export function countMonths(key: 'forMonths' | 'projectedAtEnd', months: number): string {
  return tr(months === 1 ? `${key}One` : key, { months: formatNumber(months) });
}

/** "+13%", or a dash where there is nothing to compare with. */
export function formatDifference(value: number | null): string {
  if (value === null || !Number.isFinite(value)) return NO_VALUE;
  const rounded = Math.round(value);
  return `${rounded < 0 ? '' : '+'}${formatPercent(rounded)}`;
}
