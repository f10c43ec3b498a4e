import { info } from '../../../platform/logger.ts';
import type { AgencyConfig } from '../../../shared/agencies.ts';
import { readAmount, readCount } from '../../common/amounts.ts';
import { type Clock, systemClock } from '../../common/clock.ts';
import type { AccountSummary } from '../../database/records.ts';
import { lookInPage } from '../pages/pageScript.ts';
import type { PageTools } from '../pages/pageTools.ts';
import type { ScrapeWindow } from '../pages/scrapeWindow.ts';
import { loadPage } from './page.ts';

/** The site's own script knows who is signed in. */
declare const memberid: unknown;

interface Dashboard {
  memberId: string;
  name: string | null;
  /** What each entry says, by its heading in capitals. */
  entries: Record<string, string>;
}

export async function getAccountSummary(
  scrapeWindow: ScrapeWindow, _agency: AgencyConfig, clock = systemClock,
): Promise<AccountSummary> {
  const dashboard = await openDashboard(scrapeWindow, 'account summary', clock);
  const summary = buildAccountSummary(dashboard, new Date(clock.now()).toISOString());
  info('[dreamstime] Account summary updated');
  return summary;
}

/** What the account holds, in US dollars. */
export async function getBalance(scrapeWindow: ScrapeWindow, clock: Clock): Promise<number> {
  return readBalance(await openDashboard(scrapeWindow, 'balance', clock, 'Dreamstime sales: balance not found'))!;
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

/** The figures can come after the page. */
function openDashboard(
  scrapeWindow: ScrapeWindow, step: string, clock: Clock, failure = `Dreamstime ${step}: balance not found`,
): Promise<Dashboard> {
  return loadPage(scrapeWindow, {
    step,
    address: '/account',
    proof: '.dashboard-stats',
    find: async () => {
      const dashboard = await lookInPage(scrapeWindow, readDashboard);
      return dashboard && readBalance(dashboard) !== null ? dashboard : null;
    },
    failure,
    clock,
  });
}

function readBalance({ entries }: Dashboard): number | null {
  return readAmount(entries['CURRENT EARNINGS'] ?? '', 'point');
}

/** Runs in the page. */
function readDashboard(page: PageTools): Dashboard {
  const entries = Array.from(document.querySelectorAll<HTMLElement>('.dashboard-stats li'), entry => {
    const [heading, value] = entry.innerText.split('\n').map(line => line.replace(/\s+/g, ' ').trim()).filter(Boolean);
    return value === undefined ? [] : [[heading!.toUpperCase(), value] as const];
  });
  return {
    memberId: typeof memberid === 'undefined' ? '' : String(memberid).trim(),
    name: page.text('.user_stats_trigger'),
    entries: Object.fromEntries(entries.flat()),
  };
}
