import { explain } from '../controls/tips.ts';
import { createElement, createSvgElement } from '../elements.ts';
import type { Tip } from './tooltip.ts';

interface MeterOptions {
  isThin?: boolean;
  /** A larger share that lies behind it in a pale colour. */
  paleShare?: number;
}

interface BarItem {
  label: string;
  /** What a short label stands for. */
  name?: string;
  /** A word behind the label that sets the line apart. */
  mark?: string;
  amount: string;
  /** Of the list's longest bar, in percent. */
  share: number;
  /** The class that gives its colour. */
  colour?: string;
  /** What the tooltip says of the line; it then names the line in full. */
  describe?(): Tip;
}

/** A share in percent as a length. The colour comes from an agency or series around it. */
export function createMeter(share: number, { isThin = false, paleShare }: MeterOptions = {}): SVGElement {
  // The window's policy refuses style attributes, so the length is the width of a rectangle.
  const createPart = (part: number, look: Record<string, string> = {}) => (
    createSvgElement('rect', { ...look, width: `${Math.min(Math.max(part || 0, 0), 100).toFixed(3)}%`, height: '100%' }));
  return createSvgElement('svg', { class: `meter${isThin ? ' meter--thin' : ''}`, 'aria-hidden': 'true' },
    ...(paleShare === undefined ? [] : [createPart(paleShare, { class: 'is-pale' })]), createPart(share));
}

/** A line of a `bars` list: an amount that is also a length. */
export function createBar({ label, name, mark, amount, share, colour = '', describe }: BarItem): HTMLLIElement {
  const text = createElement('span', {}, ...(name ? [createElement('b', {}, label), ` ${name}`] : [label]));
  const marks = mark ? [createElement('abbr', { className: 'bars-mark' }, mark)] : [];
  const line = createElement('li', { className: colour },
    createElement('span', { className: 'bars-label' }, text, ...marks),
    createMeter(share),
    createElement('span', { className: 'bars-amount' }, amount));
  if (describe) explain(line, describe);
  else text.title = name ?? label;
  return line;
}
