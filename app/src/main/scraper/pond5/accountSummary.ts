import { info } from '../../../platform/logger.ts';
import type { AgencyConfig } from '../../../shared/agencies.ts';
import { readCount } from '../../common/amounts.ts';
import { type Clock, systemClock } from '../../common/clock.ts';
import type { AccountSummary } from '../../database/records.ts';
import { openPage } from '../pages/openPage.ts';
import { createSettledLook, pollPage } from '../pages/pageLoading.ts';
import { hasElement, inPage, lookInPage } from '../pages/pageScript.ts';
import type { PageTools } from '../pages/pageTools.ts';
import type { ScrapePage } from '../pages/scrapeWindow.ts';
import { requireOwnAddress } from '../pages/site.ts';
import { isRefusal } from '../pages/siteError.ts';
import { findProfileCounts, type ProfileCounts, site } from './page.ts';

const PAGE_TIMEOUT_MS = 10_000;
const STATISTICS_TIMEOUT_MS = 30_000;
/** The balances come one by one, and an account can be without the total: it is, when none has come for so long. */
const BALANCES_SETTLED_MS = 2000;
/**
 * How long the figures have to stay as they are. Doubtful are a dash, and the figures that stood there before all time was
 * chosen: either can still be right.
 */
const NEW_SETTLED_MS = 2500;
const DOUBTFUL_SETTLED_MS = 5000;

const PERIOD = 'select[data-placeholder="Select period"]';
const ALL_TIME = 'all';

interface Dashboard {
  contributorId: string | number | null;
  contributorName: string | null;
  publicProfileUrl: string | null;
  /** Texts by the balances' names. */
  balances: Record<string, string>;
}

interface Statistics {
  period: string | null;
  /** Texts by the figures' names in lower case. */
  figures: Record<string, string>;
}

export async function getAccountSummary(
  scrapeWindow: ScrapePage, agency: AgencyConfig, clock = systemClock,
): Promise<AccountSummary> {
  const dashboard = await openDashboard(scrapeWindow, agency, clock);
  const profileAddress = getProfileAddress(dashboard);
  // Nothing else needs these figures.
  const figures = await readAllTimeFigures(scrapeWindow, clock).catch((error: unknown) => {
    if (!isRefusal(error)) throw error;
    return {};
  });
  // `getPortfolio` comes next, and counts the items on this page.
  const counts = await openPage(scrapeWindow, site, {
    step: 'public profile',
    address: profileAddress,
    find: () => findProfileCounts(scrapeWindow),
    timeoutMs: PAGE_TIMEOUT_MS,
    failure: 'Pond5 portfolio size could not be retrieved from the public profile.',
    clock,
  });
  info('[pond5] Account summary updated');
  return buildAccountSummary(dashboard, figures, counts, new Date(clock.now()).toISOString());
}

/** The page of recent sales tells whose account it is. */
export function openDashboard(scrapeWindow: ScrapePage, agency: AgencyConfig, clock: Clock): Promise<Dashboard> {
  const look = createSettledLook(
    () => lookInPage(scrapeWindow, readDashboard),
    ({ publicProfileUrl, balances }) => (publicProfileUrl && 'total' in balances ? 0 : BALANCES_SETTLED_MS),
    clock,
  );
  return openPage(scrapeWindow, site, {
    step: 'account summary', address: agency.checkUrl, find: look, timeoutMs: PAGE_TIMEOUT_MS, clock,
  });
}

export function getProfileAddress({ publicProfileUrl }: Dashboard): string {
  if (!publicProfileUrl) throw new Error('Pond5 public profile URL could not be found.');
  return requireOwnAddress(site, 'account summary', publicProfileUrl);
}

export function buildAccountSummary(
  { balances, ...account }: Dashboard, figures: Statistics['figures'], counts: ProfileCounts, scrapedAt: string,
): AccountSummary {
  const total = Object.values(counts.byName ?? counts.shown).reduce((sum, count) => sum + count, 0);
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

async function readAllTimeFigures(scrapeWindow: ScrapePage, clock: Clock): Promise<Statistics['figures']> {
  const option = `${PERIOD} option[value="${ALL_TIME}"]`;
  await openPage(scrapeWindow, site, {
    step: 'statistics',
    address: '/my-statistics',
    find: () => lookInPage(scrapeWindow, hasElement, option),
    timeoutMs: PAGE_TIMEOUT_MS,
    failure: 'Pond5 statistics page did not load: its period selector was not found.',
    clock,
  });
  const { figures: before } = await inPage(scrapeWindow, readStatistics, PERIOD);
  await inPage(scrapeWindow, choosePeriod, PERIOD, ALL_TIME);
  const look = createSettledLook(
    () => lookInPage(scrapeWindow, readStatistics, PERIOD),
    ({ figures }) => (isNew(figures, before) ? NEW_SETTLED_MS : DOUBTFUL_SETTLED_MS),
    clock,
  );
  const statistics = await pollPage(look, { timeoutMs: STATISTICS_TIMEOUT_MS, clock });
  if (!statistics) throw new Error('Pond5 all-time statistics did not load.');
  const { period, figures } = statistics;
  if (period !== ALL_TIME) throw new Error(`Pond5 statistics period is "${period}" instead of "${ALL_TIME}".`);
  return figures;
}

function isNew(figures: Statistics['figures'], before: Statistics['figures']): boolean {
  const names = Object.keys(figures);
  return names.every(name => /\d/.test(figures[name]!)) && names.some(name => figures[name] !== before[name]);
}

/** Runs in the page, as all below. Null while the page has no balance. */
function readDashboard(page: PageTools): Dashboard | null {
  const balances = Array.from(document.querySelectorAll('.js-accountPageContent .Arrange'), row => {
    return [page.text('.Arrange-sizeFill', row)?.toLowerCase(), page.text('.Arrange-right', row)];
  });
  if (balances.length === 0) return null;
  const { _userId: contributorId = null, _u: contributorName } = typeof P5 === 'undefined' ? {} : P5;
  const link = document.querySelector<HTMLAnchorElement>('.UserHero-profileLink')?.href
    || document.querySelector<HTMLMetaElement>('.UserHero meta[itemprop="url"]')?.content;
  return {
    contributorId,
    contributorName: contributorName ?? page.text('.UserHero-username'),
    publicProfileUrl: link ? new URL(link, location.href).href : null,
    // The first of a name counts.
    balances: Object.fromEntries(balances.reverse()),
  };
}

function readStatistics(page: PageTools, period: string): Statistics {
  const cards = Array.from(document.querySelectorAll('.Grid-cell.u-spacing20px'), card => {
    return [page.text('.u-textUpperCase', card)?.toLowerCase(), page.text('.u-text26px', card)] as const;
  });
  return {
    period: document.querySelector<HTMLSelectElement>(period)?.value ?? null,
    figures: Object.fromEntries(cards.filter(([name, value]) => name && value !== null).reverse()),
  };
}

function choosePeriod(_page: PageTools, period: string, value: string): void {
  const choice = document.querySelector<HTMLSelectElement>(period)!;
  choice.value = value;
  choice.dispatchEvent(new Event('change', { bubbles: true }));
}
