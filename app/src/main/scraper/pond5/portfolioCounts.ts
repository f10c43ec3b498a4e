import { info } from '../../../platform/logger.ts';
import type { AgencyConfig } from '../../../shared/agencies.ts';
import { readCount } from '../../common/amounts.ts';
import type { Clock } from '../../common/clock.ts';
import type { AccountSummary, PortfolioSnapshot } from '../../database/records.ts';
import { openPage } from '../pages/openPage.ts';
import { lookInPage } from '../pages/pageScript.ts';
import type { ScrapePage, ScrapeWindow } from '../pages/scrapeWindow.ts';
import { requireOwnAddress } from '../pages/site.ts';
import { SiteError } from '../pages/siteError.ts';
import { requireSession, site } from './page.ts';
import { ONLINE_FILTER } from './submissionStatus.ts';
import { openUploads } from './uploadsPage.ts';

/** The names under which the public profile counts the published items. */
const COUNT_NAMES = new Set([
  'photos', 'videos', 'music tracks', 'music', 'sound effects', 'sfx', 'illustrations', 'after effects', '3d models',
  '3d model',
]);

const NOT_COUNTED = 'Pond5 portfolio size could not be retrieved from the public profile.';

/** What the public profile tells about the number of items. */
interface ProfileCounts {
  total: number;
  /** By name in lower case, from the page's records about itself; null when these have none. */
  byName: Record<string, number> | null;
}

interface ProfileTexts {
  /** The properties of the author, from each record that has any. */
  records: { name?: unknown; value?: unknown }[][];
  shown: string[];
}

/** What the contributor's public page counts. It is loaded only when the window shows another one. */
export async function openProfile(window: ScrapePage, profileUrl: string | null | undefined, clock: Clock): Promise<ProfileCounts> {
  if (!profileUrl) throw new SiteError('Pond5 public profile URL could not be found.');
  // The site can show it on a host for the visitor's country.
  return openPage(window, { ...site, isPublic: true }, {
    step: 'public profile',
    address: requireOwnAddress(site, 'account summary', profileUrl),
    isOpen: window.getUrl().includes('/artist/'),
    find: () => findProfileCounts(window),
    isWhole: ({ byName }) => Object.values(byName ?? {}).some(Boolean),
    failure: NOT_COUNTED,
    clock,
  }).catch(requireSession(window, clock));
}

export async function hasItemsOnline(window: ScrapeWindow, clock: Clock): Promise<boolean> {
  return (await openUploads(window, ONLINE_FILTER, clock)).rows.length > 0;
}

export async function getPortfolio(
  scrapeWindow: ScrapeWindow, _agency: AgencyConfig, clock: Clock, { publicProfileUrl, portfolioText }: AccountSummary,
): Promise<PortfolioSnapshot> {
  // The account summary has just looked for the counts in vain. Who has no item online need not have a profile.
  const isUncounted = portfolioText === null;
  if (isUncounted && await hasItemsOnline(scrapeWindow, clock)) throw new SiteError(NOT_COUNTED);
  const profile = isUncounted ? { total: 0, byName: {} } : await openProfile(scrapeWindow, publicProfileUrl, clock);
  const scrapedAt = new Date(clock.now()).toISOString();
  const { photos = 0, videos = 0, 'music tracks': music = 0 } = profile.byName ?? {};
  // Counts that are only shown don't tell the kinds apart.
  const portfolio = profile.byName ? { total: photos + videos + music, photos, videos, music, scrapedAt } : { total: profile.total, scrapedAt };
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
  // There are also records that name no kind of item.
  const byName = named.find(counts => Object.keys(counts).length > 0) ?? null;
  const counts = byName ? Object.values(byName) : shown.map(text => readCount(text) ?? 0);
  return counts.length > 0 ? { total: counts.reduce((sum, count) => sum + count, 0), byName } : null;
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
