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
    // It was something else that the page waited for.
    if (isSamePage && drawn.length <= next.knownCount) break;
    // Loaded anew, it begins with the first row.
    rows = isSamePage ? [...rows, ...drawn.slice(next.knownCount)] : drawn;
  }
  return rows;
}

/** Runs in the page. Goes on to the last row, and tells whether there are others then, and how many of them were there before. */
async function scrollOn(page: PageTools, selector: string) {
  const find = () => page.findAllShown(selector);
  const getAncestors = (row: Element | null): Element[] => (row ? [row, ...getAncestors(row.parentElement)] : []);
  // However far the list is scrolled.
  const getPlace = (row: Element) => getAncestors(row).reduce((top, box) => top + box.scrollTop, row.getBoundingClientRect().top);
  const before = new Map(find().map(row => [row, row.textContent]));
  const last = [...before.keys()].at(-1);
  if (!last) return null;
  // Lists that guess the heights of their rows can be off by some pixels.
  const end = getPlace(last) + 8;
  last.scrollIntoView({ behavior: 'instant' });
  // On a busy computer, the page can need long until it draws again, and only then does it ask for more.
  await new Promise(drawn => {
    requestAnimationFrame(() => requestAnimationFrame(() => setTimeout(drawn, 200)));
    setTimeout(drawn, 3000);
  });
  const rows = find();
  // Pictures that come late move the rows of an ordinary list. Some others use their elements again.
  const areReused = rows.some(row => before.has(row) && before.get(row) !== row.textContent);
  const knownCount = rows.filter(row => getPlace(row) <= end || (!areReused && before.has(row))).length;
  const hasOthers = knownCount < rows.length;
  if (!hasOthers) for (const box of getAncestors(last)) box.scrollTop = 0;
  return { hasOthers, knownCount, openedAt: performance.timeOrigin };
}
