import { t } from '../../../shell/translations.ts';
import { getAgencyName } from '../../../texts/agencyNames.ts';
import { formatDate, formatNumber, NO_VALUE } from '../../../texts/formats.ts';

const ICONS: Record<string, string> = { 'synthetic-ai': 'network', 'synthetic-unlimited': 'infinity' };

/** The day by the agency's own clock, whatever time or zone stands behind it. */
export function shortDate(value: string | null | undefined): string {
  return formatDate(/^\d{4}-\d{2}-\d{2}/.exec(value ?? '')?.[0] ?? value);
}

export function agencyText(ids: readonly string[]): string {
  if (ids.length > 2) return t('sales.multipleAgencies');
  return ids.map(getAgencyName).join(' · ') || NO_VALUE;
}

export function mediaIcon(mediaType: string): string {
  return ICONS[mediaType] ?? (mediaType.includes('video') ? 'video' : 'image');
}

/** "12 downloads". Within a line only German writes a noun as at its beginning. */
export function countSales(count: number, kind: 'download' | 'payout' = 'download'): string {
  const noun = t(`sales.${kind}${count === 1 ? '' : 's'}`);
  return `${formatNumber(count)} ${document.documentElement.lang.startsWith('de') ? noun : noun.toLowerCase()}`;
}
