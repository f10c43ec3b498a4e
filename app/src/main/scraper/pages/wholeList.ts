import { countQuestions, isWaiting } from './pageAnswers.ts';
import { lookInPage } from './pageScript.ts';
import type { PageTools } from './pageTools.ts';
import type { ScrapePage } from './scrapeWindow.ts';

/** Ends a list that never does. */
const MOST_VIEWS = 200;
/** How often a list is loaded anew without getting any longer: what the site refuses when it is scrolled need not be further rows. */
const MOST_RELOADS = 2;

/**
 * Reads all rows of a list: long ones draw only those in view, and some get more when one comes to their end. `open` reads the rows that are
 * drawn, one for each shown element that `selector` finds. It loads the page unless that `isOpen`.
 */
export async function readWholeList<Row>(
  window: ScrapePage, selector: string, open: (isOpen: boolean | 'asItIs') => Promise<Row[]>,
): Promise<Row[]> {
  let rows = await open(false);
  let [reloads, longest] = [0, 0];
  for (let views = 1; views < MOST_VIEWS; views += 1) {
    const questions = await countQuestions(window);
    const next = await lookInPage(window, scrollOn, selector);
    if (!next) return rows;
    // What it has asked for meanwhile can be answered, and still not be drawn.
    if (!next.hasOthers && await countQuestions(window) <= questions && !await isWaiting(window)) break;
    const drawn = await open(reloads < MOST_RELOADS || 'asItIs');
    const isSamePage = await lookInPage(window, () => performance.timeOrigin) === next.openedAt;
    // It was something else that the page waited for.
    if (isSamePage && drawn.length <= next.knownCount) break;
    if (!isSamePage) [reloads, longest] = rows.length > longest ? [1, rows.length] : [reloads + 1, longest];
    // Loaded anew, it begins with the first row.
    rows = isSamePage ? [...rows, ...drawn.slice(next.knownCount)] : drawn;
  }
  // The next reader can find the page still open, and takes the rows that are drawn for the first ones.
  await lookInPage(window, scrollBack, selector);
  return rows;
}

/** Runs in the page. Goes on to the last row, and tells whether there are others then, and how many of them were there before. */
async function scrollOn(page: PageTools, selector: string) {
  const find = () => page.findAllShown(selector);
  const getAncestors = (row: Element | null): Element[] => (row ? [row, ...getAncestors(row.parentElement)] : []);
  // However far the list is scrolled, and whatever comes above it meanwhile.
  const getPlace = (row: Element, list: Element) => (
    getAncestors(row).filter(box => list.contains(box) && box !== document.scrollingElement)
      .reduce((top, box) => top + box.scrollTop, row.getBoundingClientRect().top - list.getBoundingClientRect().top));
  const before = new Map(find().map(row => [row, row.textContent]));
  const last = [...before.keys()].at(-1);
  if (!last) return null;
  // Lists that guess the heights of their rows can be off by some pixels.
  const ends = getAncestors(last.parentElement).map(list => ({ list, end: getPlace(last, list) + 8 }));
  last.scrollIntoView({ behavior: 'instant' });
  // On a busy computer, the page can need long until it draws again, and only then does it ask for more.
  await new Promise(drawn => {
    requestAnimationFrame(() => requestAnimationFrame(() => setTimeout(drawn, 200)));
    setTimeout(drawn, 3000);
  });
  const rows = find();
  // The box that scrolls: others can move in it, or be drawn anew.
  const { list, end } = ends.find(({ list: box }) => box.isConnected && box.scrollTop > 0) ?? ends.at(-1)!;
  // Pictures that come late move the rows of an ordinary list, in which a time can go on. Some others use their elements again for further rows.
  const areReused = rows.some(row => before.has(row) && before.get(row) !== row.textContent && getPlace(row, list) > end);
  const knownCount = rows.filter(row => getPlace(row, list) <= end || (!areReused && before.has(row))).length;
  return { hasOthers: knownCount < rows.length, knownCount, openedAt: performance.timeOrigin };
}

/** Runs in the page. */
function scrollBack(page: PageTools, selector: string): void {
  for (let box = page.findAllShown(selector)[0]; box; box = box.parentElement!) box.scrollTo({ top: 0, behavior: 'instant' });
}
