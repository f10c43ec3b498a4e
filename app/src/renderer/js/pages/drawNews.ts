/** What the parts of the pages show, with its language. */
const shown = new Map<string, string>();

/**
 * Draws a part of a page, the element of this id, unless it shows the same already: then its pictures don't come anew and
 * nothing is laid out again. What else the part depends on, such as a switch of its own, draws it without asking here.
 */
export function drawNews<Data>(id: string, data: Data, draw: (data: Data) => void): void {
  const news = JSON.stringify([document.documentElement.lang, data]);
  if (shown.get(id) === news) return;
  draw(data);
  shown.set(id, news);
}

// What could not be loaded has another chance.
window.addEventListener('online', () => shown.clear());
