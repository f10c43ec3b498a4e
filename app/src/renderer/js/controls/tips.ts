import type { Point } from '../charts/smoothing.ts';
import { type Tip, placeBelow, readTip, showTip } from '../charts/tooltip.ts';
import { createElement } from '../elements.ts';

interface Explanation {
  tip: () => Tip;
  side: 'below' | 'beside';
}

const explanations = new WeakMap<Element, Explanation>();

/**
 * What the tooltip says of an element, as things are when it is pointed at or focused. Fixed texts stand in data-tip. For
 * the keyboard it stands below the element, or beside its upper corner where something below belongs to it. Null takes an
 * explanation away.
 */
export function explain(element: Element, tip: (() => Tip) | null, side: Explanation['side'] = 'below'): void {
  if (tip) explanations.set(element, { tip, side });
  else explanations.delete(element);
}

/** One tooltip for everything in the window that has an explanation, by pointer and by keyboard. Charts have their own. */
export function installTips(): void {
  const tooltip = createElement('div', { className: 'tooltip', role: 'tooltip', hidden: true });
  /** What the keyboard is on: its explanation stays while the pointer rests elsewhere. */
  let focused: Element | null = null;
  let pointer: Point = { x: 0, y: 0 };

  function show(element: Element, point: Point): void {
    // Above an open dialog, too.
    const host = element.closest('dialog') ?? document.body;
    if (tooltip.parentElement !== host) host.append(tooltip);
    showTip(tooltip, getTip(element), point, placeBelow);
  }

  function showFocused(element: Element): void {
    const { left, right, top, bottom } = element.getBoundingClientRect();
    const isBeside = explanations.get(element)?.side === 'beside';
    show(element, isBeside ? { x: right, y: top } : { x: left, y: bottom });
  }

  function showPointed(target: EventTarget | null): void {
    const element = findExplained(target);
    if (element) {
      focused = null;
      show(element, pointer);
    } else if (!focused) {
      hide();
    }
  }

  function hide(): void {
    focused = null;
    tooltip.hidden = true;
  }

  document.addEventListener('pointermove', ({ target, clientX, clientY }) => {
    pointer = { x: clientX, y: clientY };
    showPointed(target);
  });
  document.addEventListener('focusin', ({ target }) => {
    const element = findExplained(target);
    if (!element?.matches(':focus-visible')) return;
    const text = readTip(getTip(element));
    if (text !== element.ariaLabel) element.ariaDescription = text;
    focused = element;
    showFocused(element);
  });
  document.addEventListener('focusout', hide);
  // The keyboard scrolls to what it reaches; and the pointer may be there before the page tells of its last scroll.
  document.addEventListener('scroll', () => {
    if (focused) showFocused(focused);
    else if (!tooltip.hidden) showPointed(document.elementFromPoint(pointer.x, pointer.y));
  }, { capture: true, passive: true });
  document.addEventListener('keydown', ({ key }) => { if (key === 'Escape') hide(); });
}

function getTip(element: Element): Tip {
  return explanations.get(element)?.tip() ?? { lines: [element.getAttribute('data-tip')!] };
}

function findExplained(target: EventTarget | null): Element | null {
  for (let element = target instanceof Element ? target : null; element; element = element.parentElement) {
    if (explanations.has(element) || element.hasAttribute('data-tip')) return element;
  }
  return null;
}
