import type { Clock } from '../../common/clock.ts';
import { createDrawnLook, DRAWN_TIMEOUT_MS, pollPage } from '../pages/pageLoading.ts';
import { lookInPage } from '../pages/pageScript.ts';
import type { PageTools } from '../pages/pageTools.ts';
import type { ScrapePage } from '../pages/scrapeWindow.ts';
import { getAnswer } from './page.ts';

/** The tables of the earnings page that have pages: the items of a day's products, and the adjustments. */

export interface TablePlace {
  /** The buttons that choose what the table shows; absent where nothing is to be chosen. */
  tabs?: string;
  table: string;
  /** The element around its pager. */
  pager: string;
}

export interface TableRow {
  /** What the first cell tells of the item. */
  item: Record<'sourceAssetId' | 'assetType' | 'thumbnailUrl' | 'publicUrl', string | null>;
  /** Of all cells. */
  texts: string[];
}

export interface TableView {
  /** The text of the chosen tab. */
  tab: string | null;
  /** From the first page on. */
  rows: TableRow[];
  hasNextPage: boolean;
}

interface TableRequest {
  /** The tab, without the number behind it. */
  label: string;
  /** Whether nothing can be missing; absent where nothing tells. */
  isWhole?: (view: TableView) => boolean;
  /** Takes also rows that were shown before, if nothing can be missing with them. */
  acceptsOldRows?: boolean;
}

export type TableReader = ReturnType<typeof createTableReader>;

/** How long the last page has to stay as it is when nothing tells that it is whole: its pager can be late. */
const LAST_PAGE_SETTLED_MS = 2000;
/** A page can have its number, and old rows or signs of loading in place of its own, long before these come. */
const NO_ROWS_SETTLED_MS = 10_000;
/** What is left on the page is the last table, or the one before when its answer came late. Days can rightly be alike. */
const RECENT_PAGES = 2;

/**
 * Reads tables from all of their pages. The site goes on showing one until the next is there, also when that never comes, and
 * both can have the same amount. So what was shown before is not believed: only a page that is loaded anew can prove it.
 */
export function createTableReader(scrapeWindow: ScrapePage, clock: Clock) {
  let recentPages: string[] = [];

  return async function readTable(place: TablePlace, request: TableRequest): Promise<TableView> {
    const rows: TableRow[] = [];
    for (let number = 1; ; number += 1) {
      const { endsTable, ...view } = await readPage(place, request, number, rows);
      rows.push(...view.rows);
      // Behind the last page, the button for the next one can still be there.
      if (endsTable || !view.hasNextPage) return { ...view, rows };
    }
  };

  /** `rowsBefore` are those of the pages before it. */
  async function readPage(
    place: TablePlace, { label, isWhole = () => false, acceptsOldRows }: TableRequest, number: number, rowsBefore: readonly TableRow[],
  ): Promise<TableView & { endsTable: boolean }> {
    const turn = String(clock.now());
    const before = await scrapeWindow.getAnswers();
    const mustHaveRows = number > 1 || place.tabs !== undefined;
    /** What is shown for another tab: it can be that one's own, which is read later. */
    let firstRows: string | null = null;
    const look = createDrawnLook(scrapeWindow, async () => {
      const view = await lookInPage(scrapeWindow, showTable, findRows, place, label, number, turn);
      const shown = JSON.stringify(view?.rows);
      // Later, it can be the wanted page itself that makes way for the first one again.
      firstRows ??= view?.isWanted ? '' : shown;
      if (!view?.isWanted) return null;
      const isOld = view.rows.length > 0 && [...recentPages, firstRows].includes(shown);
      return { ...view, shown, isOld, endsTable: isWhole({ ...view, rows: [...rowsBefore, ...view.rows] }) };
    }, clock, {
      isWhole: ({ isOld, endsTable }) => endsTable && !isOld,
      getSettledMs: ({ rows, isOld, endsTable, hasNextPage }) => {
        if (rows.length === 0 ? mustHaveRows : isOld && !endsTable) return NO_ROWS_SETTLED_MS;
        return hasNextPage ? 0 : LAST_PAGE_SETTLED_MS;
      },
    });
    const view = await pollPage(look, { timeoutMs: DRAWN_TIMEOUT_MS, intervalMs: 50, clock });
    if (!view) throw new Error(`${label}: page ${number} of the table did not finish loading`);
    const { shown, isOld, endsTable, rows } = view;
    if (isOld && !(acceptsOldRows && endsTable)) throw new Error(`${label}: the table still has the rows that were there before`);
    if (number > 1 && rows.length === 0 && ['refused', 'open'].includes(await getAnswer(scrapeWindow, before))) {
      throw new Error(`${label}: the site has refused page ${number} of the table`);
    }
    recentPages = [...recentPages.filter(each => each !== shown), shown].slice(-RECENT_PAGES);
    return view;
  }
}

/**
 * Runs in the page, as all below. Where another tab or page is shown, it chooses the wanted one. When the content of a day
 * comes late, the site goes back to the first.
 */
function showTable(
  page: PageTools, find: typeof findRows, place: TablePlace, label: string, number: number, turn: string,
): TableView & { isWanted: boolean } {
  const tab = Array.from(document.querySelectorAll<HTMLElement>(place.tabs ?? 'no-tabs'))
    .find(button => page.text(button)!.replace(/\s*\([^(]*$/, '') === label);
  const isChosen = !place.tabs || tab?.ariaSelected === 'true';
  const [pager] = page.findAllShown(`${place.pager} [data-testid="table-pagination"]`);
  const shownNumber = Number(Array.from(pager?.children ?? [], child => page.text(child)!).find(text => /^\d+$/.test(text)) ?? 1);
  // "of 3", or "3 of 3" in any language. Without it, the button tells.
  const isLast = page.text(pager?.querySelector('[data-testid="pagination-countTotal"]'))?.match(/\d+/g)
    ?.every(number => Number(number) === shownNumber);
  const next = pager?.querySelector<HTMLElement>('button[aria-label="next page"]:not(:disabled)');
  const rows = find(page.findAllShown(place.table)[0]);
  const view = {
    isWanted: isChosen && shownNumber === number,
    tab: page.text(tab),
    hasNextPage: rows.length > 0 && !isLast && Boolean(next),
    rows: rows.map(row => {
      const links = Array.from(row.cells[0]?.querySelectorAll('a') ?? []);
      return {
        item: {
          sourceAssetId: links.map(link => page.text(link)!).find(text => /^\d+$/.test(text)) ?? null,
          assetType: page.texts('*', row).find(text => text === 'Image' || text === 'Video') ?? null,
          thumbnailUrl: row.querySelector('img')?.src ?? null,
          publicUrl: links.find(({ href }) => /\/(image|video)\//.test(href))?.href ?? null,
        },
        texts: page.texts('td, th', row),
      };
    }),
  };
  if (!isChosen) tab?.click();
  else if (shownNumber < number && next && next.dataset.turn !== turn) {
    // A second click on the same button would pass over a page.
    next.dataset.turn = turn;
    next.click();
  }
  return view;
}

/** Without a number, a row is a sign of loading, or a sentence. */
export function findRows(table: Element | null | undefined): HTMLTableRowElement[] {
  return Array.from(table?.querySelectorAll<HTMLTableRowElement>('tbody tr') ?? []).filter(row => /[1-9]/.test(row.textContent!));
}
