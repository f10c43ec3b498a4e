import { info, redactUrl } from '../../../platform/logger.ts';
import type { AgencyConfig } from '../../../shared/agencies.ts';
import { readCount } from '../../common/amounts.ts';
import type { Clock } from '../../common/clock.ts';
import type { AccountSummary, PortfolioSnapshot } from '../../database/records.ts';
import { openPage } from '../pages/openPage.ts';
import { lookInPage } from '../pages/pageScript.ts';
import type { ScrapePage, ScrapeWindow } from '../pages/scrapeWindow.ts';
import { requireOwnAddress } from '../pages/site.ts';
import { isMissing, isOtherPage, SiteError } from '../pages/siteError.ts';
import { site } from './page.ts';
import { ONLINE_FILTER } from './submissionStatus.ts';
import { openUploads } from './uploadsPage.ts';

/** The names under which the public profile counts the published items. */
const COUNT_NAMES = new Set([
  'photos', 'videos', 'music tracks', 'music', 'sound effects', 'sfx', 'illustrations', 'after effects', '3d models',
  '3d model',
]);

/** What the public profile tells about the number of items. */
interface ProfileCounts {
  total: number;
  /** By name in lower case, from the page's records about itself; null when it has none. */
  byName: Record<string, number> | null;
}

interface ProfileTexts {
  /** The properties of the author, from each record that has any. */
  records: { name?: unknown; value?: unknown }[][];
  shown: string[];
}

/**
 * How many items are online. The window keeps the page that tells it, for `getPortfolio`: the public profile or, as long as there need not
 * be one, their empty list.
 */
export async function openProfile(window: ScrapeWindow, profileUrl: string | null, clock: Clock): Promise<number> {
  try {
    if (!profileUrl) throw new SiteError('Pond5 public profile URL could not be found.');
    // The site can show it on a host for the visitor's country.
    const { total } = await openPage(window, { ...site, isPublic: true }, {
      step: 'public profile',
      address: requireOwnAddress(site, 'account summary', profileUrl),
      find: () => findProfileCounts(window),
      failure: 'Pond5 portfolio size could not be retrieved from the public profile.',
      clock,
    });
    return total;
  } catch (error) {
    const hasNone = (isOtherPage(error) || isMissing(error)) && (await openUploads(window, ONLINE_FILTER, clock)).rows.length === 0;
    if (!hasNone) throw error;
    return 0;
  }
}

/** The account summary has just left the page in the window. */
export async function getPortfolio(
  scrapeWindow: ScrapePage, _agency: AgencyConfig, clock: Clock, { portfolioText }: AccountSummary,
): Promise<PortfolioSnapshot> {
  const address = scrapeWindow.getUrl();
  const scrapedAt = new Date(clock.now()).toISOString();
  if (portfolioText === 'All(0)') return { total: 0, photos: 0, videos: 0, music: 0, scrapedAt };
  if (!address.includes('/artist/')) {
    throw new Error(`Pond5 portfolio expected public profile page, but current URL is: ${redactUrl(address)}`);
  }
  const { total: shown, byName } = await openPage(scrapeWindow, site, {
    step: 'portfolio counts',
    address,
    isOpen: true,
    find: () => findProfileCounts(scrapeWindow),
    isWhole: () => true,
    failure: 'Pond5 portfolio data not found on public profile.',
    clock,
  });
  // Where the page has no record of them, nothing tells the kinds apart.
  const { photos = 0, videos = 0, 'music tracks': music = 0 } = byName ?? {};
  const portfolio = { total: byName ? photos + videos + music : shown, ...(byName && { photos, videos, music }), scrapedAt };
  info('[pond5] Portfolio:', portfolio);
  return portfolio;
}

/** Null while the page in the window has no counts. */
export async function findProfileCounts(window: ScrapePage): Promise<ProfileCounts | null> {
  const texts = await lookInPage(window, readProfile);
  return texts && buildProfileCounts(texts);
}

export function buildProfileCounts({ records, shown }: ProfileTexts): ProfileCounts | null {
  const named = records.map(properties => Object.fromEntries(properties
    .map(({ name, value }) => [String(name).trim().toLowerCase(), readCount(String(value)) ?? 0] as const)
    .filter(([name]) => COUNT_NAMES.has(name))));
  // A record can also name no kind of item.
  const byName = named.find(counts => Object.keys(counts).length > 0) ?? named[0] ?? null;
  const [counts] = [Object.values(byName ?? {}), shown.map(text => readCount(text) ?? 0)].filter(({ length }) => length > 0);
  return counts ? { total: counts.reduce((sum, count) => sum + count, 0), byName } : null;
}

/** Runs in the page. */
function readProfile(): ProfileTexts {
  const records = Array.from(document.querySelectorAll('script[type="application/ld+json"]'), ({ textContent }) => {
    try {
      return JSON.parse(textContent!).author.additionalProperty;
    } catch {
      return null;
    }
  });
  return {
    records: records.filter(Array.isArray),
    shown: Array.from(document.querySelectorAll('[data-qa^="artist-page-count-"]'), ({ textContent }) => textContent!),
  };
}
