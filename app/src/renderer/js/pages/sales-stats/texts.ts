import { createElement } from '../../elements.ts';

/** Labels that no agency has written, by the keys of their texts. */
const OWN_LABELS: Record<string, string> = { 'Unknown': 'unknown', 'Other': 'other', 'Below HD': 'belowHd' };

export function tr(key: string, values?: Record<string, string>): string {
  return window.t(`salesStatsPage.${key}`, values);
}

/** What a bar stands for. Some agencies name their products by keys such as on_demand. */
export function writeLabel(label: string): string {
  if (Object.hasOwn(OWN_LABELS, label)) return tr(OWN_LABELS[label]!);
  const isKey = /^[a-z\d]+(_[a-z\d]+)*$/.test(label);
  return isKey ? `${label[0]!.toUpperCase()}${label.slice(1).replaceAll('_', ' ')}` : label;
}

/** In the place of what a card can't show: that, and what would have to be known for it. */
export function createMissing(reason: string): HTMLElement[] {
  return [createElement('span', {}, tr('notAvailable')), createElement('small', {}, reason)];
}
