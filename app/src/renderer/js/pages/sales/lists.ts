import { createElement } from '../../elements.ts';
import { showText } from '../../shell/translations.ts';
import { MEDIA_LABEL_KEYS, METRIC_LABEL_KEYS } from './labels.ts';

/** Offers media and metrics in the lists marked data-media and data-metrics, after the choices that stand in them. */
export function fillLists(root: HTMLElement): void {
  for (const [mark, keys] of [['data-media', MEDIA_LABEL_KEYS], ['data-metrics', METRIC_LABEL_KEYS]] as const) {
    for (const list of root.querySelectorAll(`select[${mark}]`)) {
      list.append(...Object.entries(keys).map(([value, key]) => createOption(value, key)));
    }
  }
}

function createOption(value: string, key: string): HTMLOptionElement {
  const option = createElement('option', { value });
  showText(option, key);
  return option;
}
