import { createElement, findElement } from '../elements.ts';

/** A figure with its name above and what it means below. */
export interface Fact {
  label: string;
  /** What is counted, where another page has another figure of the same name. */
  help?: string;
  value: (Node | string)[];
  note?: (Node | string)[];
  /** The class that colours value and note. */
  look?: string;
}

export function showFacts(id: string, facts: readonly Fact[]): void {
  findElement(id).replaceChildren(...facts.map(createFact));
}

export function createFact({ label, help, value, note, look = '' }: Fact): HTMLElement {
  return createElement('div', {},
    createElement('dt', { title: label }, label, ...(help ? [' ', createHelp(help)] : [])),
    createElement('dd', { className: look }, ...value),
    ...(note ? [createElement('dd', { className: `facts-note ${look}`.trimEnd() }, ...note)] : []));
}

/** A figure whose value and note are nothing but texts. */
export function createTextFact(label: string, value: string, note = '', look = ''): HTMLElement {
  return createFact({ label, value: [value], note: note ? [note] : undefined, look });
}

function createHelp(text: string): HTMLElement {
  const mark = createElement('span', { className: 'help', tabIndex: 0, role: 'img', ariaLabel: text }, '?');
  mark.dataset.tip = text;
  return mark;
}
