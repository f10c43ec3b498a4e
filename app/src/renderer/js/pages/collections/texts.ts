import { type CollectionAsset, PROJECT_TYPES } from '../../../../shared/collections.ts';
import { createPicture } from '../../controls/picture.ts';
import { createElement } from '../../elements.ts';
import { t } from '../../shell/translations.ts';
import { formatMoney, formatNumber, formatPercent } from '../../texts/formats.ts';

type Unit =
  'agencyListings' | 'downloads' | 'recordedHours' | 'assetsSold' | 'images' | 'videos' | 'days' | 'matchingAssets';

const PATIENCE_MS = 150;

export function tr(key: string, values?: Record<string, string>): string {
  return t(`collectionProjects.${key}`, values);
}

/** With a decimal only where there is one. */
export function number(value: number | null): string {
  return formatNumber(value, [0, 1]);
}

export function percent(value: number | null): string {
  return formatPercent(value, [0, 1]);
}

/** "1 download", "30 downloads". */
export function count(unit: Unit, value: number): string {
  return tr(`${unit}${value === 1 ? 'One' : 'Count'}`, { count: number(value) });
}

export const money = (value: number | null): string => formatMoney(value);

export function typeLabel(type: string): string {
  return tr(PROJECT_TYPES.find(known => known === type) ?? 'custom');
}

export function signOf(value: number): string {
  return value < 0 ? 'is-down' : 'is-up';
}

/** Straight from its agency: a portfolio that is leafed through must not fill the store of pictures. */
export function createPreview(address: string | null, name: string): HTMLElement {
  const picture = createPicture(address, tr('previewUnavailable'), name);
  if (picture instanceof HTMLImageElement) picture.referrerPolicy = 'no-referrer';
  return picture;
}

/** A dot for each agency that has the file. */
export function createAgencyMarks({ agencies }: CollectionAsset): HTMLElement {
  return createElement('span', { className: 'dots' }, ...agencies.map(({ id, name }) => {
    const mark = createElement('span', { className: 'swatch', role: 'img', ariaLabel: name });
    mark.dataset.agency = id;
    mark.dataset.tip = name;
    return mark;
  }));
}

/** What stands in the place of what is being read. */
export function createLoadingText(key: string): HTMLElement {
  const spinner = createElement('span', { className: 'spinner', ariaHidden: 'true' });
  return createElement('p', { className: 'empty-state' }, spinner, tr(key));
}

/** Says that a read takes a while, but not of an answer that is there at once. */
export function createWaiting(show: () => void): (loading: boolean) => void {
  let timer: number | undefined;
  return loading => {
    clearTimeout(timer);
    if (loading) timer = window.setTimeout(show, PATIENCE_MS);
  };
}
