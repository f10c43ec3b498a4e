import { info, warn } from '../../../platform/logger.ts';
import type { Clock } from '../../common/clock.ts';
import { getDatabase } from '../../database/assetDatabase.ts';
import type { RawEarningsTransaction, ReadSales } from '../../database/records.ts';
import { createSettledLook, pollPage } from '../pages/pageLoading.ts';
import { inPage, lookInPage } from '../pages/pageScript.ts';
import type { PageTools } from '../pages/pageTools.ts';
import type { ScrapePage } from '../pages/scrapeWindow.ts';
import { type AdjustmentRow, createAdjustmentTransaction, numberEqualAdjustments } from './earningsRecords.ts';
import { clickElement, getLastAnswer, NEXT_PAGE, readPager, type TablePage } from './tables.ts';

const PANEL = '#tabpanel-Adjustments';
const TABLE_TIMEOUT_MS = 10_000;
const ROWS_SETTLED_MS = 400;
const EMPTY_SETTLED_MS = 1200;

interface AdjustmentTable extends TablePage {
  rows: AdjustmentRow[];
  /** There is a table, or what stands in its place when there are no adjustments. */
  isShown: boolean;
}

interface Adjustments {
  transactions: RawEarningsTransaction[];
  /** Every row could be read. */
  isWhole: boolean;
  /** The days with stored adjustments that the list covers: of these, only those on the list count. */
  readSales: ReadSales[];
}

const STORED_DAYS = `
  SELECT DISTINCT SUBSTR(sale_date, 1, 10) FROM earnings
  WHERE agency_id = 'shutterstock' AND transaction_key GLOB 'source:shutterstock-adjustment-*'`;

/** What the site has taken back or added since the account was opened. It has a tab of its own on the earnings page. */
export async function scrapeAdjustments(scrapeWindow: ScrapePage, clock: Clock): Promise<Adjustments> {
  const rows: AdjustmentRow[] = [];
  if (await openAdjustmentsTab(scrapeWindow)) {
    let table = await waitForTable(scrapeWindow, clock, view => getSettledMs(view));
    if (!table && await inPage(scrapeWindow, getLastAnswer) === 'error') throw new Error('Shutterstock adjustments: no answer.');
    if (!table) warn('[shutterstock] Neither adjustments nor a sign that there are none.');
    while (table) {
      rows.push(...table.rows);
      if (!table.hasNextPage) break;
      const { rows: lastRows, currentPage } = table;
      await inPage(scrapeWindow, clickElement, `${PANEL} ${NEXT_PAGE}`);
      table = await waitForTable(scrapeWindow, clock, view => {
        // The pager can show the next number while the table still has the rows of the page before.
        const isNext = view.currentPage === currentPage + 1 && JSON.stringify(view.rows) !== JSON.stringify(lastRows);
        return isNext ? getSettledMs(view) : null;
      });
      if (!table) throw new Error(`Shutterstock repeated page ${currentPage} of the adjustments.`);
    }
  }
  const transactions = rows.map(createAdjustmentTransaction).filter(transaction => transaction !== null);
  info(`[shutterstock] Adjustments: ${transactions.length}`);
  const isWhole = transactions.length === rows.filter(row => /\d/.test(row.adjustment)).length;
  return { transactions: numberEqualAdjustments(transactions), isWhole, readSales: isWhole ? listReadDays(transactions) : [] };
}

/** The list covers the days from its earliest one on. Older adjustments may no longer be listed: they stay stored. */
function listReadDays(adjustments: readonly RawEarningsTransaction[]): ReadSales[] {
  const [earliestDay] = adjustments.map(({ saleDate }) => String(saleDate)).sort();
  const storedDays = getDatabase().prepare<[], string>(STORED_DAYS).pluck().all();
  return storedDays.filter(day => earliestDay && day >= earliestDay).map(saleDate => ({ saleDate, licenses: ['adjustment'] }));
}

async function openAdjustmentsTab(scrapeWindow: ScrapePage): Promise<boolean> {
  const isOpen = await inPage(scrapeWindow, page => {
    const tab = Array.from(document.querySelectorAll<HTMLElement>('[role="tab"], button'))
      .find(element => page.text(element) === 'Adjustments');
    performance.clearResourceTimings();
    if (tab?.ariaSelected !== 'true') tab?.click();
    return tab !== undefined;
  });
  if (!isOpen) warn('[shutterstock] Adjustments tab was not found.');
  return isOpen;
}

function waitForTable(
  scrapeWindow: ScrapePage, clock: Clock, getSettled: (table: AdjustmentTable) => number | null,
): Promise<AdjustmentTable | null> {
  const read = () => lookInPage(scrapeWindow, extractAdjustmentPage, readPager, PANEL, NEXT_PAGE);
  return pollPage(createSettledLook(read, getSettled, clock), { timeoutMs: TABLE_TIMEOUT_MS, intervalMs: 100, clock });
}

function getSettledMs({ rows, isShown }: AdjustmentTable): number | null {
  return rows.length > 0 ? ROWS_SETTLED_MS : isShown ? EMPTY_SETTLED_MS : null;
}

/** Runs in the page. */
function extractAdjustmentPage(
  page: PageTools, readTablePage: typeof readPager, panel: string, nextPage: string,
): AdjustmentTable {
  const table = document.querySelector(`${panel} table`);
  const rows = Array.from(table?.querySelectorAll('tbody tr') ?? []).flatMap(row => {
    const [, adjustmentDate, transactionDate, downloadAdjustment, adjustment] = page.texts('td, th', row);
    if (adjustment === undefined) return [];
    return {
      sourceAssetId: page.texts('a', row.firstElementChild!).find(text => /^\d+$/.test(text)) ?? null,
      adjustmentDate: adjustmentDate!,
      transactionDate: transactionDate!,
      downloadAdjustment: downloadAdjustment!,
      adjustment,
    };
  });
  return {
    rows,
    ...readTablePage(page, panel, nextPage),
    isShown: page.isShown(table) || page.isShown(`${panel} [data-testid*="EmptyState"]`),
  };
}
