import { info, warn } from '../../../platform/logger.ts';
import type { Clock } from '../../common/clock.ts';
import { createSettledLook, pollPage } from '../pages/pageLoading.ts';
import { inPage, lookInPage } from '../pages/pageScript.ts';
import type { PageTools } from '../pages/pageTools.ts';
import type { ScrapePage } from '../pages/scrapeWindow.ts';
import type { SalesAnswer } from '../sales/answers.ts';
import { getMonth } from '../sales/stretches.ts';
import {
  type AdjustmentRow, createAdjustmentTransaction, describeForm, numberEqualAdjustments, parseShutterstockDate,
} from './earningsRecords.ts';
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

/** What the site has taken back or added since the account was opened. It has a tab of its own on the earnings page. */
export async function scrapeAdjustments(scrapeWindow: ScrapePage, today: string, clock: Clock): Promise<SalesAnswer> {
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
        return JSON.stringify(view.rows) === JSON.stringify(lastRows) ? null : getSettledMs(view);
      });
      if (!table) throw new Error(`Shutterstock repeated page ${currentPage} of the adjustments.`);
    }
  }
  info(`[shutterstock] Adjustments: ${rows.length}`);
  return buildAdjustments(rows, today);
}

/** Older adjustments than the earliest one may no longer be listed. */
export function buildAdjustments(rows: readonly AdjustmentRow[], today: string): SalesAnswer {
  const sales = rows.map(createAdjustmentTransaction).filter(transaction => transaction !== null);
  const days = rows.flatMap(({ adjustmentDate }) => parseShutterstockDate(adjustmentDate) ?? []);
  const lacking = rows.filter(row => /\d/.test(row.adjustment) && !createAdjustmentTransaction(row)).map(row => {
    const day = parseShutterstockDate(row.adjustmentDate);
    const reason = `an adjustment can’t be read: ${describeForm(`${row.adjustmentDate} ${row.adjustment}`)}`;
    return { what: day ?? today.slice(0, 'YYYY-MM'.length), reason, ...(!day && { file: row.sourceAssetId ?? '' }) };
  });
  const read = { startDate: [...days, today].sort()[0]!, endDate: getMonth(today).endDate };
  return { read, lists: ['adjustments'], edges: 'first', sales: numberEqualAdjustments(sales), lacking };
}

async function openAdjustmentsTab(scrapeWindow: ScrapePage): Promise<boolean> {
  const isOpen = await inPage(scrapeWindow, clickAdjustmentsTab);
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

/** Runs in the page, as the one below. */
function clickAdjustmentsTab(page: PageTools): boolean {
  const tab = Array.from(document.querySelectorAll<HTMLElement>('[role="tab"], button'))
    .find(element => page.text(element) === 'Adjustments');
  performance.clearResourceTimings();
  if (tab?.ariaSelected !== 'true') tab?.click();
  return tab !== undefined;
}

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
