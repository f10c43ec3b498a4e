/** The button beside a strip's heading: it shows all cards at once, or one row of them again. */
export function bindStrip(toggle: HTMLElement, strip: HTMLElement, onToggle: (isExpanded: boolean) => void = () => {}): void {
  toggle.addEventListener('click', () => {
    const isExpanded = strip.classList.toggle('is-expanded');
    toggle.ariaExpanded = String(isExpanded);
    onToggle(isExpanded);
  });
}

/** Brings the chosen card into view without moving the page. */
export function showChosenCard(strip: HTMLElement): void {
  const card = strip.querySelector<HTMLElement>('.strip-card.active');
  if (card) strip.scrollLeft = card.offsetLeft - strip.offsetLeft - (strip.clientWidth - card.offsetWidth) / 2;
}
