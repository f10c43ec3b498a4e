import { createElement } from '../../elements.ts';
import { t } from '../../shell/translations.ts';
import { formatMoney, writeFrameRate } from '../../texts/formats.ts';
import { writeSaleTerm } from '../../texts/saleTerms.ts';

/** Labels that no agency has written, by the keys of their texts. */
const OWN_LABELS: Record<string, string> = { 'Unknown': 'unknown', 'Other': 'other', 'Below HD': 'belowHd' };

export function tr(key: string, values?: Record<string, string>): string {
  return t(`salesStatsPage.${key}`, values);
}

/** What a bar stands for. Bands of amounts come as "$0.50–$1.99". */
export function writeLabel(label: string): string {
  if (Object.hasOwn(OWN_LABELS, label)) return tr(OWN_LABELS[label]!);
  return writeFrameRate(writeSaleTerm(label)).replace(/\$(\d+)(\.\d+)?(\+?)/g, (_, dollars, cents = '', plus) => (
    // Most languages write the sign behind the number, and the plus belongs to that: "50+ $".
    formatMoney(Number(dollars + cents), { decimals: cents ? 2 : 0, isNarrow: true }).replace(/\d(?!.*\d)/, `$&${plus}`)));
}

/** In the place of what a card can't show: that, and what would have to be known for it. */
export function createMissing(reason: string): HTMLElement[] {
  return [createElement('span', {}, tr('notAvailable')), createElement('small', {}, reason)];
}
