import { info, warn } from '../../../platform/logger.ts';
import type { AgencyConfig } from '../../../shared/agencies.ts';
import { readCount } from '../../common/amounts.ts';
import { type Clock, systemClock } from '../../common/clock.ts';
import type { AccountSummary } from '../../database/records.ts';
import { openPage } from '../pages/openPage.ts';
import { isWaiting } from '../pages/pageAnswers.ts';
import { inPage, lookInPage } from '../pages/pageScript.ts';
import type { PageTools } from '../pages/pageTools.ts';
import type { ScrapePage, ScrapeWindow } from '../pages/scrapeWindow.ts';
import { isRefusal, isSessionEnd } from '../pages/siteError.ts';
import { site } from './page.ts';
import { hasItemsOnline, openProfile } from './portfolioCounts.ts';

/** How long the figures may all be dashes, which stand for those that are still to come, or for none. */
const DASHES_SETTLED_MS = 5000;

const PERIOD = 'select[data-placeholder="Select period"]';

/** Texts by the names of what they tell, in lower case. */
type Figures = Record<string, string>;

interface Dashboard {
  contributorId: string | number | null;
  contributorName: string | null;
  publicProfileUrl: string | null;
  balances: Figures;
}

export async function getAccountSummary(
  scrapeWindow: ScrapeWindow, agency: AgencyConfig, clock = systemClock,
): Promise<AccountSummary> {
  // The page of recent sales tells whose account it is.
  const dashboard = await openPage(scrapeWindow, site, {
    step: 'account summary',
    address: agency.checkUrl,
    isOpen: 'maybe',
    find: () => lookInPage(scrapeWindow, readDashboard),
    // The balances come late and one by one. An account can be without the total.
    isComplete: ({ publicProfileUrl, balances }) => publicProfileUrl && balances.total,
    clock,
  });
  // Nothing else needs these figures. Who has none can be sent to the home page, as those are whose session has ended.
  const figures = await readAllTimeFigures(scrapeWindow, clock).catch((error: unknown) => {
    if (!isRefusal(error) && !isSessionEnd(error)) throw error;
    return {};
  });
  const { contributorId, publicProfileUrl } = dashboard;
  const profile = await openProfile(scrapeWindow, publicProfileUrl, clock).catch(async (error: unknown) => {
    // When nothing tells whose account it is, its sales could get among those of another one.
    const isNamed = Boolean(contributorId || publicProfileUrl);
    if (!isRefusal(error) || (!isNamed && await hasItemsOnline(scrapeWindow, clock))) throw error;
    warn('[pond5]', (error as Error).message);
    return null;
  });
  info('[pond5] Account summary updated');
  return buildAccountSummary(dashboard, figures, profile?.total ?? null, new Date(clock.now()).toISOString());
}

export function buildAccountSummary(
  { balances, ...account }: Dashboard, figures: Figures, total: number | null, scrapedAt: string,
): AccountSummary {
  // A figure that the site has refused leaves its place blank.
  const readViews = (text?: string): number | null => (text ? readCount(text) ?? 0 : null);
  return {
    ...account,
    portfolioText: total === null ? null : `All(${total})`,
    lifetimeDownloads: figures.downloads || null,
    lifetimeEarnings: figures.sales || null,
    // Beside other balances, a missing total says that the account has none.
    availableEarnings: Object.keys(balances).length > 0 ? balances.total ?? '' : null,
    lifetimeItemPageViews: readViews(figures['item page views']),
    lifetimeArtistPageViews: readViews(figures['artist page views']),
    scrapedAt,
  };
}

async function readAllTimeFigures(scrapeWindow: ScrapePage, clock: Clock): Promise<Figures> {
  const request = { step: 'statistics', address: '/my-statistics', proof: `${PERIOD} option[value="all"]`, clock };
  // The figures of the period that the page begins with could come after those of the chosen one, and take their place.
  await openPage(scrapeWindow, site, {
    ...request, failure: 'Pond5 statistics page did not load: its period selector was not found.',
  });
  await inPage(scrapeWindow, chooseAllTime, PERIOD);
  return openPage(scrapeWindow, site, {
    ...request,
    isOpen: true,
    find: async () => {
      const figures = await lookInPage(scrapeWindow, readFigures, PERIOD);
      // When the page was loaded once more, it has to be told again. But until it has its answers, it can also show the choice of before.
      if (!figures && !await isWaiting(scrapeWindow)) await lookInPage(scrapeWindow, chooseAllTime, PERIOD);
      return figures;
    },
    getSettledMs: figures => (/^\D+$/.test(Object.values(figures).join('')) ? DASHES_SETTLED_MS : 0),
    failure: 'Pond5 all-time statistics did not load.',
  });
}

/** Runs in the page, as all below. Null while the page has neither the contributor's profile nor a balance. */
function readDashboard(page: PageTools): Dashboard | null {
  const link = document.querySelector<HTMLAnchorElement>('.UserHero-profileLink')?.href
    || document.querySelector<HTMLMetaElement>('.UserHero meta[itemprop="url"]')?.content;
  const balances = page.readNamed('.js-accountPageContent .Arrange:has(.Arrange-right)', row => (
    [page.text('.Arrange-sizeFill', row)?.toLowerCase(), page.text('.Arrange-right', row)!]));
  if (!link && Object.keys(balances).length === 0) return null;
  const { _userId: contributorId = null, _u: contributorName } = typeof P5 === 'undefined' ? {} : P5;
  return {
    contributorId,
    contributorName: contributorName ?? page.text('.UserHero-username'),
    publicProfileUrl: link ? new URL(link, location.href).href : null,
    balances,
  };
}

function chooseAllTime(_page: PageTools, period: string): void {
  const choice = document.querySelector<HTMLSelectElement>(period)!;
  choice.value = 'all';
  choice.dispatchEvent(new Event('change', { bubbles: true }));
}

/** Null while the page shows another period. */
function readFigures(page: PageTools, period: string): Figures | null {
  if (document.querySelector<HTMLSelectElement>(period)?.value !== 'all') return null;
  return page.readNamed('.Grid-cell.u-spacing20px:has(.u-text26px)', card => (
    [page.text('.u-textUpperCase', card)?.toLowerCase(), page.text('.u-text26px', card)!]));
}
