import { info, warn } from '../../../platform/logger.ts';
import type { Clock } from '../../common/clock.ts';
import { hasElement, inPage } from '../pages/pageScript.ts';
import type { PageTools } from '../pages/pageTools.ts';
import type { ScrapePage } from '../pages/scrapeWindow.ts';
import { createStructureError } from '../pages/site.ts';
import type { SalesAnswer } from '../sales/answers.ts';
import { getMonth } from '../sales/stretches.ts';
import { PAGE_HEADER } from './earningsPage.ts';
import {
  type AdjustmentRow, createAdjustmentRow, createAdjustmentTransaction, describeForm, numberEqualAdjustments, parseShutterstockDate,
} from './earningsRecords.ts';
import { getAnswer, site } from './page.ts';
import { createTableReader } from './tables.ts';

const PANEL = 'tabpanel-Adjustments';

/** What the site has taken back or added since the account was opened. It has a tab of its own on the earnings page. */
export async function scrapeAdjustments(scrapeWindow: ScrapePage, today: string, clock: Clock): Promise<SalesAnswer> {
  const before = await scrapeWindow.getAnswers();
  if (!(await inPage(scrapeWindow, openAdjustmentsTab, PANEL))) {
    warn('[shutterstock] Adjustments tab was not found.');
    return buildAdjustments([], today);
  }
  const readTable = createTableReader(scrapeWindow, clock);
  const { rows } = await readTable({ table: `#${PANEL} table`, pager: `#${PANEL}` }, { label: 'Adjustments' });
  if (rows.length === 0 && !(await inPage(scrapeWindow, hasElement, `#${PANEL} [data-testid*="EmptyState"]`))) {
    const answer = await getAnswer(scrapeWindow, before);
    // Without a session, the page can have made way for that for logging in. The months' filters need not stay.
    const isStillThere = await inPage(scrapeWindow, hasElement, `#${PANEL}, ${PAGE_HEADER}`);
    if (answer === 'refused' || answer === 'open' || !isStillThere) throw new Error('Shutterstock adjustments: no answer.');
    if (await inPage(scrapeWindow, showsAdjustments)) throw createStructureError(site, 'adjustments');
  }
  info(`[shutterstock] Adjustments: ${rows.length}`);
  return buildAdjustments(rows.flatMap(createAdjustmentRow), today);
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

/** Runs in the page. Its name is in the contributor's language. */
function openAdjustmentsTab(page: PageTools, panel: string): boolean {
  const buttons = Array.from(document.querySelectorAll<HTMLElement>('[role="tab"], button'));
  const tab = buttons.find(button => button.getAttribute('aria-controls') === panel)
    ?? buttons.find(button => page.text(button) === 'Adjustments');
  if (tab?.ariaSelected !== 'true') tab?.click();
  return tab !== undefined;
}

/**
 * Runs in the page: whether any table has rows like theirs, with a day, the day of the sale, downloads and an amount. Who has no
 * adjustments can be shown anything else there, or nothing at all.
 */
function showsAdjustments(page: PageTools): boolean {
  const form = /^\d+\/\d+\/\d{4}\|[-\d/]*\|[-\d]*\|.*\d/;
  return page.findAllShown('tr').some(row => form.test(page.texts('td, th', row).slice(1).join('|')));
}
