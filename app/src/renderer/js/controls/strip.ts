import { setChoice } from './choice.ts';
import { moveFocus } from './rovingKeys.ts';

/**
 * A row of cards of which one is chosen. Calls back with the value of the card that is pressed, also when it is the chosen
 * one. The button beside the heading shows all cards at once, or one row of them again.
 */
export function bindStrip(
  strip: HTMLElement, toggle: HTMLElement, onChoose: (value: string) => void, onToggle = (): void => {},
): void {
  strip.addEventListener('click', ({ target }) => {
    const card = (target as Element).closest<HTMLButtonElement>('.strip-card');
    if (!card) return;
    // Cards that are in view stay where they are: the second press of a double click must not choose another.
    card.scrollIntoView({ block: 'nearest', inline: 'nearest' });
    onChoose(card.value);
  });
  strip.addEventListener('keydown', event => moveFocus(event, strip.querySelectorAll('button'))?.click());
  toggle.addEventListener('click', () => {
    toggle.ariaExpanded = String(strip.classList.toggle('is-expanded'));
    onToggle();
  });
}

/** Draws the cards anew, and brings the chosen one into view without moving the page. The keyboard stays on it. */
export function drawStrip(strip: HTMLElement, chosen: string, draw: () => void): void {
  const hadFocus = strip.contains(document.activeElement);
  draw();
  setChoice(strip, chosen);
  const card = strip.querySelector<HTMLElement>('.strip-card.active');
  if (!card) return;
  strip.scrollLeft = card.offsetLeft - strip.offsetLeft - (strip.clientWidth - card.offsetWidth) / 2;
  if (hadFocus) card.focus({ preventScroll: true });
}
