import { moveFocus } from './rovingKeys.ts';

const LINES = '[data-lines] > [tabindex]';

/**
 * Fills a list whose lines have a tooltip. For the keyboard it is one stop, and the arrow keys go from line to line; the line
 * that the keyboard is on keeps it.
 */
export function showLines(list: HTMLElement, lines: readonly HTMLElement[]): void {
  const hasFocus = list.contains(document.activeElement);
  const place = hasFocus ? [...list.children].indexOf(document.activeElement!) : 0;
  const reached = lines[Math.min(place, lines.length - 1)];
  for (const line of lines) line.tabIndex = line === reached ? 0 : -1;
  list.dataset.lines = '';
  list.replaceChildren(...lines);
  if (hasFocus) reached?.focus({ preventScroll: true });
}

/** The arrow keys of all such lists in the window. */
export function installLines(): void {
  document.addEventListener('keydown', event => {
    const line = (event.target as Element).closest<HTMLElement>(LINES);
    const next = line && moveFocus(event, line.parentElement!.querySelectorAll<HTMLElement>(LINES));
    if (!next) return;
    line.tabIndex = -1;
    next.tabIndex = 0;
  });
}
