import { createElement } from '../elements.ts';

const DISTANCE = 12;
const EDGE = 8;

/**
 * Explains everything in the window that has a text in data-tip, to the pointer and to the keyboard. After the first line
 * come others; of "Earnings: US$12" the label stands left and the value right.
 */
export function installTips(): void {
  const tip = createElement('div', { className: 'tooltip tip', role: 'tooltip', hidden: true });
  let isShownByKeyboard = false;
  const hide = () => { tip.hidden = true; };

  function show(source: HTMLElement, x: number, y: number): void {
    tip.hidden = false;
    // Above an open dialog, too.
    const host = source.closest('dialog') ?? document.body;
    if (tip.parentElement !== host) host.append(tip);
    tip.replaceChildren(...createLines(source.dataset.tip!));
    tip.style.left = `${Math.max(EDGE, Math.min(x, innerWidth - tip.offsetWidth - DISTANCE))}px`;
    tip.style.top = `${Math.max(EDGE, Math.min(y, innerHeight - tip.offsetHeight - DISTANCE))}px`;
  }

  document.addEventListener('pointermove', ({ target, clientX, clientY }) => {
    const source = findSource(target);
    if (source) show(source, clientX + DISTANCE, clientY + DISTANCE);
    else if (!isShownByKeyboard) hide();
    if (source) isShownByKeyboard = false;
  });
  document.addEventListener('focusin', ({ target }) => {
    const source = findSource(target);
    isShownByKeyboard = source?.matches(':focus-visible') ?? false;
    if (!source || !isShownByKeyboard) return;
    const { left, bottom } = source.getBoundingClientRect();
    show(source, left, bottom + EDGE);
  });
  document.addEventListener('focusout', () => {
    isShownByKeyboard = false;
    hide();
  });
  document.addEventListener('keydown', ({ key }) => { if (key === 'Escape') hide(); });
  document.addEventListener('scroll', hide, { capture: true, passive: true });
}

function createLines(text: string): Node[] {
  const [first, ...others] = text.split('\n') as [string, ...string[]];
  if (others.length === 0) return [createElement('p', {}, first)];
  return [createElement('strong', {}, first), ...others.map(line => {
    const [, label, value] = /^(.*?): (.*)$/.exec(line) ?? [];
    if (label === undefined) return createElement('p', {}, line);
    return createElement('p', { className: 'tip-row' }, createElement('span', {}, label), createElement('b', {}, value!));
  })];
}

function findSource(target: EventTarget | null): HTMLElement | null {
  return target instanceof Element ? target.closest<HTMLElement>('[data-tip]') : null;
}
