import type { AgencyConfig } from '../../../shared/agencies.ts';
import { readAmount, readCount } from '../../common/amounts.ts';
import { systemClock } from '../../common/clock.ts';
import { countAssets } from '../../database/assetDb/assetsStore.ts';
import type { AccountSummary } from '../../database/records.ts';
import { lookInPage } from '../pages/pageScript.ts';
import type { PageTools } from '../pages/pageTools.ts';
import type { ScrapeWindow } from '../pages/scrapeWindow.ts';
import { isRefusal } from '../pages/siteError.ts';
import { loadPage, site } from './page.ts';

/** The site's own script knows who is signed in. */
declare const memberid: unknown;

interface Dashboard {
  memberId: string;
  name: string | null;
  /** What the entries with figures say, by their headings in capitals. */
  entries: Record<string, string>;
}

const FIGURES = ['ONLINE FILES', 'PENDING FILES', 'REFUSED FILES', 'UNFINISHED FILES', 'CURRENT EARNINGS'];

export async function getAccountSummary(
  scrapeWindow: ScrapeWindow, _agency?: AgencyConfig, clock = systemClock,
): Promise<AccountSummary> {
  const dashboard = await loadPage(scrapeWindow, {
    step: 'account summary',
    address: '/account',
    isOpen: 'maybe',
    proof: '.dashboard-stats li',
    find: () => lookInPage(scrapeWindow, readDashboard, FIGURES),
    // A new account can have nothing else.
    isBlank: found => isEmpty(found) && countAssets(site.id) > 0,
    // The figures can come one by one. Where nothing but zeros is there, the script that asks for them can still be on its way.
    isComplete: found => !isEmpty(found) && found.memberId && readBalance(found) !== null,
    clock,
  }).catch(async (error: unknown) => {
    // The sales don't need the figures, but have to be this account's.
    const known = isRefusal(error) ? await lookInPage(scrapeWindow, readDashboard, []) : null;
    if (!known?.memberId) throw error;
    return known;
  });
  return buildAccountSummary(dashboard, new Date(clock.now()).toISOString());
}

export function buildAccountSummary(dashboard: Dashboard, scrapedAt: string): AccountSummary {
  const { memberId, name, entries } = dashboard;
  if (!/^\d+$/.test(memberId)) throw new Error('Dreamstime account summary: contributor id not found');
  const readFiles = (kind: string): number | null => readCount(entries[`${kind} FILES`] ?? '');
  return {
    contributorId: memberId,
    contributorName: name || null,
    publicProfileUrl: null,
    availableEarnings: readBalance(dashboard),
    currency: 'USD',
    onlineFiles: readFiles('ONLINE'),
    pendingFiles: readFiles('PENDING'),
    refusedFiles: readFiles('REFUSED'),
    unfinishedFiles: readFiles('UNFINISHED'),
    scrapedAt,
  };
}

/** Whether it counts no files at all. The balance can be there before them. */
function isEmpty({ entries }: Dashboard): boolean {
  return !Object.entries(entries).some(([name, value]) => name.endsWith('FILES') && /[1-9]/.test(value));
}

/** What the account holds, in US dollars. */
function readBalance({ entries }: Dashboard): number | null {
  const text = entries['CURRENT EARNINGS'] ?? '';
  // "$12.345" has three decimals. Only where a point can't begin them, as in "1.234,50 $", the site writes in another language.
  return readAmount(text, 'point') ?? readAmount(text, 'unknown');
}

/** Runs in the page. */
function readDashboard(page: PageTools, figures: string[]): Dashboard {
  const entries = page.readNamed('.dashboard-stats li', entry => {
    const [heading, value] = entry.innerText.split('\n').map(line => line.replace(/\s+/g, ' ').trim()).filter(Boolean);
    const name = heading?.toUpperCase() ?? '';
    // A link can have the name of a figure, and other entries can change all the time.
    return [value && figures.includes(name) ? name : null, value!];
  });
  return {
    memberId: typeof memberid === 'undefined' ? '' : String(memberid).trim(),
    name: page.text('.user_stats_trigger'),
    entries,
  };
}
