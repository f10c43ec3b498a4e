import { isWaiting } from './pageAnswers.ts';
import { lookInPage } from './pageScript.ts';
import type { PageTools } from './pageTools.ts';
import type { ScrapePage } from './scrapeWindow.ts';

/** Ends a list that never does. */
const MOST_VIEWS = 200;

/**
 * Reads all rows of a list, as long ones draw only those in view, and some get more when their end is. `open` gives what is there of them, one
 * for each shown element that `selector` finds: first of the page that it loads, then of the one that is open.
 */
export async function readWholeList<Row>(
  window: ScrapePage, selector: string, open: (isOpen: boolean) => Promise<Row[]>,
): Promise<Row[]> {
  let rows = await open(false);
  for (let views = 1; views < MOST_VIEWS; views += 1) {
    const next = await lookInPage(window, scrollOn, selector);
    if (!next || !(next.hasOthers || await isWaiting(window))) break;
    const drawn = await open(true);
    const isSamePage = await lookInPage(window, () => performance.timeOrigin) === next.openedAt;
    // Loaded anew, it begins with the first row.
    rows = isSamePage ? [...rows, ...drawn.slice(next.knownCount)] : drawn;
  }
  return rows;
}

/** Runs in the page. Goes on to the last row, and tells whether there are others then, and how many of them were there before. */
async function scrollOn(page: PageTools, selector: string) {
  const find = () => page.findAllShown(selector);
  const readTexts = () => find().map(row => row.textContent).join('\n');
  const getAncestors = (row: Element | null): Element[] => (row ? [row, ...getAncestors(row.parentElement)] : []);
  // However far the list is scrolled.
  const getPlace = (row: Element) => getAncestors(row).reduce((top, box) => top + box.scrollTop, row.getBoundingClientRect().top);
  const [last, before] = [find().at(-1), readTexts()];
  if (!last) return null;
  const end = getPlace(last) + last.getBoundingClientRect().height / 2;
  last.scrollIntoView({ behavior: 'instant' });
  await new Promise(drawn => { setTimeout(drawn, 200); });
  const hasOthers = readTexts() !== before;
  const knownCount = find().filter(row => getPlace(row) < end).length;
  if (!hasOthers) for (const box of getAncestors(last)) box.scrollTop = 0;
  return { hasOthers, knownCount, openedAt: performance.timeOrigin };
}
