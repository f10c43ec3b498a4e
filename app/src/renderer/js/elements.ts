/** An element that is always there; a page that lacks it has a fault, and the message says which. */
export function findElement<Kind extends Element = HTMLElement>(id: string): Kind {
  const element = document.getElementById(id);
  if (!element) throw new Error(`There is no element #${id}.`);
  return element as Element as Kind;
}

/** An element that may be missing. */
export function getElement<Kind extends HTMLElement = HTMLElement>(id: string): Kind | null {
  return document.getElementById(id) as Kind | null;
}

/** What is typed into a field, or chosen from a list. */
export function readValue<Value extends string>(id: string): Value {
  return findElement<HTMLInputElement | HTMLSelectElement>(id).value as Value;
}

/** What a list shows as its choice. */
export function readChoice(id: string): string {
  return findElement<HTMLSelectElement>(id).selectedOptions[0]?.text ?? '';
}

/** An element with its properties and content. Texts stay texts, whatever they hold. */
export function createElement<Tag extends keyof HTMLElementTagNameMap>(
  tag: Tag, properties: Partial<HTMLElementTagNameMap[Tag]> = {}, ...content: (Node | string)[]
): HTMLElementTagNameMap[Tag] {
  const element = Object.assign(document.createElement(tag), properties);
  element.append(...content);
  return element;
}

/** An element of a vector drawing. */
export function createSvgElement<Tag extends keyof SVGElementTagNameMap>(
  tag: Tag, attributes: Record<string, string | number> = {}, ...content: (Node | string)[]
): SVGElementTagNameMap[Tag] {
  const element = document.createElementNS('http://www.w3.org/2000/svg', tag);
  for (const [name, value] of Object.entries(attributes)) element.setAttribute(name, String(value));
  element.append(...content);
  return element;
}

/** `look` is what sets it apart from other buttons, such as `button--primary`. */
export function createButton(look: string, onClick: () => void, ...content: (Node | string)[]): HTMLButtonElement {
  const button = createElement('button', { type: 'button', className: `button ${look}` }, ...content);
  button.addEventListener('click', onClick);
  return button;
}

/** One of the masks of icons.css, in the colour of the text beside it. */
export function createIcon(name: string): HTMLElement {
  return createElement('span', { className: `icon icon-${name}`, ariaHidden: 'true' });
}

/** A dot in the colour of an agency or series: that of the class, or of what it stands in. */
export function createSwatch(colour = ''): HTMLElement {
  return createElement('span', { className: `swatch ${colour}`.trimEnd(), ariaHidden: 'true' });
}

/** Shows a button as chosen or not, for the eye and for assistive technology. */
export function markPressed(button: HTMLElement, pressed: boolean): void {
  button.classList.toggle('active', pressed);
  button.ariaPressed = String(pressed);
}

/** The control that was disabled under the user's hands. */
let leftControl: Element | null = null;

/** A disabled control loses the keyboard for good, so it gets it back here unless the user has moved on. */
export function setDisabled(control: HTMLButtonElement | HTMLInputElement | HTMLSelectElement, disabled: boolean): void {
  if (disabled && control === document.activeElement) leftControl = control;
  control.disabled = disabled;
  if (disabled || control !== leftControl) return;
  leftControl = null;
  if (document.activeElement === document.body) control.focus({ preventScroll: true });
}

/** In each list, the button that the keyboard was on when a redraw took it away. */
const leftButtons = new WeakMap<HTMLElement, string>();

/**
 * Draws a list of buttons with values anew. The keyboard stays on its button; where that is disabled now, it returns with
 * the redraw that enables it, unless the user has moved on.
 */
export function redrawButtons(list: HTMLElement, ...content: HTMLElement[]): void {
  const { activeElement } = document;
  if (list.contains(activeElement)) leftButtons.set(list, (activeElement as HTMLButtonElement).value);
  else if (activeElement !== document.body) leftButtons.delete(list);
  list.replaceChildren(...content);
  const value = leftButtons.get(list);
  if (value === undefined) return;
  const button = list.querySelector<HTMLElement>(`button[value="${CSS.escape(value)}"]:enabled`);
  if (!button) return;
  leftButtons.delete(list);
  button.focus({ preventScroll: true });
}

/** The browser scrolls smoothly also for users who have asked for less motion. */
export function scrollToElement(element: Element, block: ScrollLogicalPosition): void {
  const calm = matchMedia('(prefers-reduced-motion: reduce)').matches;
  element.scrollIntoView({ behavior: calm ? 'instant' : 'smooth', block });
}
