import { createElement } from '../elements.ts';

/** What stands in a panel's place while it has nothing to show: a sentence, what helps, and the button for it. */
export function createEmptyState(text: string, help = '', ...actions: HTMLElement[]): HTMLElement {
  const lines = help ? [createElement('div', {}, createElement('strong', {}, text), createElement('p', {}, help))] : [text];
  return createElement('div', { className: 'empty-state' }, ...lines, ...actions);
}
