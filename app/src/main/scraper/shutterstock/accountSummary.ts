import { info } from '../../../platform/logger.ts';
import type { AgencyConfig } from '../../../shared/agencies.ts';
import { getAgencyDomains } from '../../agencies/agencyDomains.ts';
import { systemClock } from '../../common/clock.ts';
import type { AccountSummary } from '../../database/records.ts';
import { openPage } from '../pages/openPage.ts';
import { lookInPage } from '../pages/pageScript.ts';
import type { PageTools } from '../pages/pageTools.ts';
import type { ScrapePage } from '../pages/scrapeWindow.ts';
import { DASHBOARD_PATH, findInState, type PageState, site } from './page.ts';

const UNPAID_EARNINGS = '[data-testid="unpaidEarnings"]';
const PROFILE_LINKS = '[data-testid="images_portfolio"] a[href*="/g/"]';

type DashboardTexts = NonNullable<ReturnType<typeof readTexts>>;

export async function getAccountSummary(
  scrapeWindow: ScrapePage, _agency: AgencyConfig, clock = systemClock,
): Promise<AccountSummary> {
  const { texts, state } = await openPage(scrapeWindow, site, {
    step: 'account summary',
    address: DASHBOARD_PATH,
    isOpen: 'maybe',
    find: async () => {
      const texts = await lookInPage(scrapeWindow, readTexts, UNPAID_EARNINGS, PROFILE_LINKS);
      return texts && { texts, state: await findInState(scrapeWindow, pickDashboard) };
    },
    isComplete: ({ texts, state }) => texts.unpaidEarnings && state,
    failure: 'Shutterstock contributor ID could not be extracted.',
    clock,
  });
  const summary = buildAccountSummary(state ?? {}, texts, new Date(clock.now()).toISOString());
  info('[shutterstock] Account summary updated');
  return summary;
}

export function buildAccountSummary(
  { lifetimeEarnings, contentStatusData = null }: PageState, texts: DashboardTexts, scrapedAt: string,
): AccountSummary {
  const [portfolioImages, portfolioVideos] = [contentStatusData?.images, contentStatusData?.videos]
    .map(counts => Number(counts?.marketplace ?? 0)) as [number, number];
  const { count = null, total = null } = lifetimeEarnings ?? {};
  return {
    contributorId: texts.contributorId,
    ...readProfile(texts.profileLinks),
    portfolioText: formatNumber(portfolioImages + portfolioVideos),
    lifetimeDownloads: count === null ? null : formatNumber(count),
    lifetimeEarnings: total === null ? null : formatNumber(total, { style: 'currency', currency: 'USD' }),
    availableEarnings: texts.unpaidEarnings?.replace(/^unpaid earnings:\s*/i, '') || null,
    portfolioImages,
    portfolioVideos,
    portfolioTotal: portfolioImages + portfolioVideos,
    contentStatusData,
    lifetimeDownloadsRaw: count,
    lifetimeEarningsRaw: total,
    scrapedAt,
  };
}

/** Runs in the page, as the one below. */
function pickDashboard({ lifetimeEarnings = null, contentStatusData = null }: PageState) {
  return { lifetimeEarnings, contentStatusData };
}

/** Null until the page tells whose it is. */
function readTexts(page: PageTools, unpaidEarnings: string, profileLinks: string) {
  // It counts up only when somebody sees it.
  page.findAllShown(unpaidEarnings)[0]?.scrollIntoView({ behavior: 'instant' });
  const [contributorId] = page.texts('div').flatMap(text => /^contributor id:\s*(\d+)$/i.exec(text)?.[1] ?? []);
  return contributorId === undefined ? null : {
    contributorId,
    profileLinks: Array.from(document.querySelectorAll(profileLinks), link => link.getAttribute('href')!),
    unpaidEarnings: page.text(unpaidEarnings),
  };
}

/** The profile is on the agency's public site, at "/g/<name>". Links within this one name no site. */
function readProfile(links: string[]): Pick<AccountSummary, 'contributorName' | 'publicProfileUrl'> {
  const link = links.find(address => getAgencyDomains('shutterstock').some(domain => address.includes(domain)));
  if (!link || !URL.canParse(link, site.origin)) return { contributorName: null, publicProfileUrl: null };
  const { href, pathname } = new URL(link, site.origin);
  const [, name = null] = /\/g\/([^/]+)/.exec(pathname) ?? [];
  try {
    return { contributorName: name && decodeURIComponent(name), publicProfileUrl: href };
  } catch {
    return { contributorName: null, publicProfileUrl: href };
  }
}

/** As people in the United States write it; null when it is no number. */
function formatNumber(value: unknown, options?: Intl.NumberFormatOptions): string | null {
  const number = Number(value);
  return Number.isFinite(number) ? number.toLocaleString('en-US', options) : null;
}
