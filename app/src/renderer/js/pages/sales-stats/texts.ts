import { createElement } from '../../elements.ts';
import { t } from '../../shell/translations.ts';
import { writeSaleTerm } from '../../texts/saleTerms.ts';

/** Labels that no agency has written, by the keys of their texts. */
const OWN_LABELS: Record<string, string> = { 'Unknown': 'unknown', 'Other': 'other', 'Below HD': 'belowHd' };

export function tr(key: string, values?: Record<string, string>): string {
  return t(`salesStatsPage.${key}`, values);
}

/** What a bar stands for. */
export function writeLabel(label: string): string {
  return Object.hasOwn(OWN_LABELS, label) ? tr(OWN_LABELS[label]!) : writeSaleTerm(label);
}

/** In the place of what a card can't show: that, and what would have to be known for it. */
export function createMissing(reason: string): HTMLElement[] {
  return [createElement('span', {}, tr('notAvailable')), createElement('small', {}, reason)];
}
