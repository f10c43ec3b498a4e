import { createElement } from '../elements.ts';

/**
 * A file's picture, loaded when it comes into view. Where there is none, or its agency refuses it to other pages, a text
 * takes its place.
 */
export function createPicture(address: string | null | undefined, missing: string, alt = ''): HTMLElement {
  const placeholder = createElement('span', { className: 'picture-missing' }, missing);
  if (!address) return placeholder;
  const picture = createElement('img', { loading: 'lazy', decoding: 'async', alt });
  picture.addEventListener('error', () => picture.replaceWith(placeholder), { once: true });
  picture.src = address;
  return picture;
}
