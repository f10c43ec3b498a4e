import { warn } from '../../../platform/logger.ts';
import type { Clock } from '../../common/clock.ts';
import { isStructure, readFirst, toText } from '../../database/assetDb/helpers.ts';
import { createDrawnLook, DRAWN_TIMEOUT_MS, pollPage } from '../pages/pageLoading.ts';
import { lookInPage } from '../pages/pageScript.ts';
import type { ScrapePage } from '../pages/scrapeWindow.ts';
import { isOutOfReach } from '../pages/siteError.ts';
import { findPageData, requestPublicPage, toPublicAddress } from './publicPages.ts';
import { publicSite } from './sites.ts';
import type { AssetDetail, SoldAssetCandidate } from './soldAssetRecord.ts';

/** Finding the public page of an item of which a statement tells little more than the number. */

/** Where the data of a search can have its results. */
const RESULT_KEYS = ['search.gallery.assets', 'gallery.assets', 'assets'];

/** The item's page, by a short address or by the site's search; null when there is none any more. */
export async function findAssetPage(scrapeWindow: ScrapePage, candidate: SoldAssetCandidate, clock: Clock) {
  const { sourceAssetId } = candidate;
  const shortAddress = buildIstockAssetUrl(candidate);
  const guessed = shortAddress && await requestAssetPage(scrapeWindow, shortAddress, sourceAssetId);
  if (guessed) return guessed;
  const address = await findCanonicalIstockUrl(scrapeWindow, candidate);
  if (!address) return null;
  return (await requestAssetPage(scrapeWindow, address, sourceAssetId))
    ?? loadAssetPage(scrapeWindow, address, sourceAssetId, clock);
}

/** A short address, from which the site leads to the item's page when the second number is the right one. */
export function buildIstockAssetUrl({ sourceAssetId, assetType, alternateAssetNumber }: SoldAssetCandidate): string | null {
  const [digits] = /\d+/.exec(alternateAssetNumber ?? '') ?? [];
  if (!digits || (assetType !== 'photo' && assetType !== 'video')) return null;
  const id = encodeURIComponent(sourceAssetId);
  return `${publicSite.origin}/${assetType}/gm${id}-${digits.replace(/^0+(?=\d)/, '')}`;
}

/**
 * Searches for the item's number among pictures and videos, in the more likely place first. The search can also lead
 * straight to the item.
 */
export async function findCanonicalIstockUrl(
  scrapeWindow: ScrapePage, { sourceAssetId, assetType }: SoldAssetCandidate,
): Promise<string | null> {
  for (const type of assetType === 'video' ? ['film', 'image'] : ['image', 'film']) {
    const search = `${publicSite.origin}/search/2/${type}?phrase=${encodeURIComponent(sourceAssetId)}`;
    const address = await attempt(sourceAssetId, async () => {
      const page = await requestPublicPage(scrapeWindow, search);
      const isItemPage = /\/(photo|video)\//.test(page.address) && page.address.includes(`gm${sourceAssetId}-`);
      if (isItemPage) return toPublicAddress(page.address);
      const detail = findDetail(page.html, sourceAssetId);
      if (detail) return toPublicAddress(detail.asset.landingUrl ?? page.address);
      const results = readFirst(findPageData(page.html, 'Search') ?? {}, RESULT_KEYS);
      const result = Array.isArray(results) ? results.find(each => isItem(each, sourceAssetId)) : null;
      return toPublicAddress(readFirst(result ?? {}, ['landingUrl', 'url', 'href']));
    });
    if (address) return address;
  }
  return null;
}

async function requestAssetPage(scrapeWindow: ScrapePage, url: string, id: string) {
  return attempt(id, async () => {
    const { address, html } = await requestPublicPage(scrapeWindow, url);
    const component = findDetail(html, id);
    return component && { component, address };
  });
}

/** For a page that fills itself only in a window. */
async function loadAssetPage(scrapeWindow: ScrapePage, url: string, id: string, clock: Clock) {
  return attempt(id, async () => {
    await scrapeWindow.load(url);
    const look = createDrawnLook(scrapeWindow, async () => {
      const html = await lookInPage(scrapeWindow, () => document.documentElement.outerHTML);
      return { component: findDetail(html ?? '', id), address: scrapeWindow.getUrl() };
    }, clock);
    const { component = null, address = '' } = await pollPage(look, { timeoutMs: DRAWN_TIMEOUT_MS, clock }) ?? {};
    return component && { component, address };
  });
}

function findDetail(html: string, id: string): AssetDetail | null {
  return findPageData<AssetDetail>(html, 'AssetDetail', ({ asset }) => isItem(asset, id));
}

/** One address that fails leaves the others; a site that is out of reach would fail them all, each after its time. */
async function attempt<Found>(id: string, find: () => Promise<Found | null>): Promise<Found | null> {
  try {
    return await find();
  } catch (error) {
    if (isOutOfReach(error)) throw error;
    warn(`[getty] iStock request failed for ${id}: ${(error as Error).message}`);
    return null;
  }
}

function isItem(value: unknown, id: string): boolean {
  return isStructure(value) && toText(readFirst(value, ['assetId', 'id', 'imageNumber'])) === id;
}
