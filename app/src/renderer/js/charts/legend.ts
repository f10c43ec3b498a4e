import { createElement, createSwatch, redrawButtons } from '../elements.ts';

export interface LegendEntry {
  id: string;
  name: string;
  /** The class that gives its colour. */
  colour: string;
  isHidden?: boolean;
  /** What assistive technology calls its button, when that is more than the name. */
  label?: string;
}

/** The names of a chart's series. With `toggle` they are buttons that hide and show them. */
export function drawLegend(list: HTMLElement, entries: LegendEntry[], toggle?: (id: string) => void): void {
  redrawButtons(list, ...entries.map(entry => (toggle ? createToggle(entry, toggle) : createEntry('span', entry))));
}

function createToggle(entry: LegendEntry, toggle: (id: string) => void): HTMLElement {
  const button = createEntry('button', entry);
  Object.assign(button, { type: 'button', value: entry.id, ariaPressed: String(!entry.isHidden) });
  if (entry.label) button.ariaLabel = entry.label;
  button.addEventListener('click', () => toggle(entry.id));
  return button;
}

function createEntry(tag: 'span' | 'button', { name, colour, isHidden }: LegendEntry): HTMLElement {
  return createElement(tag, { className: `legend-item${isHidden ? ' is-hidden' : ''}` },
    createSwatch(colour), createElement('span', {}, name));
}
