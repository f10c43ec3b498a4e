import { info } from '../../../platform/logger.ts';
import type { AgencyConfig } from '../../../shared/agencies.ts';
import { readCount } from '../../common/amounts.ts';
import { type Clock, systemClock } from '../../common/clock.ts';
import type { AccountSummary } from '../../database/records.ts';
import { openPage } from '../pages/openPage.ts';
import { createDrawnLook, DRAWN_SETTLED_MS, pollPage } from '../pages/pageLoading.ts';
import { inPage, lookInPage } from '../pages/pageScript.ts';
import type { PageTools } from '../pages/pageTools.ts';
import type { ScrapePage, ScrapeWindow } from '../pages/scrapeWindow.ts';
import { isRefusal, isSessionEnd } from '../pages/siteError.ts';
import { PAGE_TIMEOUT_MS, site } from './page.ts';
import { openProfile } from './portfolioCounts.ts';

/** The balances come late and one by one. An account can be without the total: it is, when nothing has come for so long. */
const BALANCES_SETTLED_MS = 15_000;
/** How long the figures have to stay as they are. A dash stands for one that is still to come, or for none. */
const FIGURES_SETTLED_MS = 2500;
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
    find: createDrawnLook(
      scrapeWindow, () => lookInPage(scrapeWindow, readDashboard), clock,
      ({ publicProfileUrl, balances }) => (publicProfileUrl && balances.total ? DRAWN_SETTLED_MS : BALANCES_SETTLED_MS),
    ),
    timeoutMs: PAGE_TIMEOUT_MS,
    clock,
  });
  // Nothing else needs these figures. Who has none can be sent to the home page, as those are whose session has ended.
  const figures = await readAllTimeFigures(scrapeWindow, clock).catch((error: unknown) => {
    if (!isRefusal(error) && !isSessionEnd(error)) throw error;
    return {};
  });
  const total = await openProfile(scrapeWindow, dashboard.publicProfileUrl, clock);
  info('[pond5] Account summary updated');
  return buildAccountSummary(dashboard, figures, total, new Date(clock.now()).toISOString());
}

export function buildAccountSummary(
  { balances, ...account }: Dashboard, figures: Figures, total: number, scrapedAt: string,
): AccountSummary {
  // Only who has never sold anything can be without any balance.
  if (Object.keys(balances).length === 0 && readCount(figures.downloads ?? '')) throw new Error('Pond5 balances could not be found.');
  const readViews = (text?: string): number | null => (text === undefined ? null : readCount(text) ?? 0);
  return {
    ...account,
    portfolioText: `All(${total})`,
    lifetimeDownloads: figures.downloads ?? null,
    lifetimeEarnings: figures.sales ?? null,
    availableEarnings: balances.total ?? null,
    lifetimeItemPageViews: readViews(figures['item page views']),
    lifetimeArtistPageViews: readViews(figures['artist page views']),
    scrapedAt,
  };
}

async function readAllTimeFigures(scrapeWindow: ScrapePage, clock: Clock): Promise<Figures> {
  await openPage(scrapeWindow, site, {
    step: 'statistics',
    address: '/my-statistics',
    proof: `${PERIOD} option[value="all"]`,
    // The figures of the period that the page begins with could come after those of the chosen one, and take their place.
    find: createDrawnLook(scrapeWindow, async () => true, clock),
    timeoutMs: PAGE_TIMEOUT_MS,
    failure: 'Pond5 statistics page did not load: its period selector was not found.',
    clock,
  });
  await inPage(scrapeWindow, chooseAllTime, PERIOD);
  const look = createDrawnLook(
    scrapeWindow, () => lookInPage(scrapeWindow, readFigures, PERIOD), clock,
    figures => (Object.values(figures).every(text => /\d/.test(text)) ? FIGURES_SETTLED_MS : DASHES_SETTLED_MS),
  );
  const figures = await pollPage(look, { timeoutMs: PAGE_TIMEOUT_MS, clock });
  if (!figures) throw new Error('Pond5 all-time statistics did not load.');
  return figures;
}

/** Runs in the page, as all below. Null while the page has neither the contributor's profile nor a balance. */
function readDashboard(page: PageTools): Dashboard | null {
  const link = document.querySelector<HTMLAnchorElement>('.UserHero-profileLink')?.href
    || document.querySelector<HTMLMetaElement>('.UserHero meta[itemprop="url"]')?.content;
  const balances = Array.from(document.querySelectorAll('.js-accountPageContent .Arrange'), row => {
    return [page.text('.Arrange-sizeFill', row)?.toLowerCase(), page.text('.Arrange-right', row)];
  });
  if (!link && balances.length === 0) return null;
  const { _userId: contributorId = null, _u: contributorName } = typeof P5 === 'undefined' ? {} : P5;
  return {
    contributorId,
    contributorName: contributorName ?? page.text('.UserHero-username'),
    publicProfileUrl: link ? new URL(link, location.href).href : null,
    // The first of a name counts.
    balances: Object.fromEntries(balances.reverse()),
  };
}

function chooseAllTime(_page: PageTools, period: string): void {
  const choice = document.querySelector<HTMLSelectElement>(period)!;
  choice.value = 'all';
  choice.dispatchEvent(new Event('change', { bubbles: true }));
}

function readFigures(page: PageTools, period: string): Figures | null {
  if (document.querySelector<HTMLSelectElement>(period)?.value !== 'all') return null;
  const cards = Array.from(document.querySelectorAll('.Grid-cell.u-spacing20px'), card => {
    return [page.text('.u-textUpperCase', card)?.toLowerCase(), page.text('.u-text26px', card)] as const;
  });
  return Object.fromEntries(cards.filter(([name, value]) => name && value !== null).reverse());
}
