import { createElement } from '../elements.ts';

export type MessageKind = 'info' | 'waiting' | 'error';

/**
 * The one line in which a page says what it does or what has failed, an element of class page-message or chart-status. No
 * text hides it.
 */
export function showPageMessage(line: HTMLElement, text: string, kind: MessageKind = 'info', ...actions: HTMLElement[]): void {
  line.hidden = text === '';
  line.classList.toggle('is-error', kind === 'error');
  const spinner = kind === 'waiting' ? [createElement('span', { className: 'spinner', ariaHidden: 'true' })] : [];
  line.replaceChildren(...spinner, text, ...actions);
}
