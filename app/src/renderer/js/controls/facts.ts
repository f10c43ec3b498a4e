import { createElement, findElement } from '../elements.ts';

/** A figure with its name above and what it means below. */
export interface Fact {
  label: string;
  value: (Node | string)[];
  note?: (Node | string)[];
  /** The class that colours value and note. */
  look?: string;
}

export function showFacts(id: string, facts: readonly Fact[]): void {
  findElement(id).replaceChildren(...facts.map(createFact));
}

export function createFact({ label, value, note, look = '' }: Fact): HTMLElement {
  return createElement('div', {},
    createElement('dt', { title: label }, label),
    createElement('dd', { className: look }, ...value),
    ...(note ? [createElement('dd', { className: `facts-note ${look}`.trimEnd() }, ...note)] : []));
}
