import { getBaseDomain } from '../../agencies/agencyDomains.ts';
import type { Clock } from '../../common/clock.ts';
import { isStructure, parseJson, parseRecord } from '../../database/assetDb/helpers.ts';
import { toNumber } from '../../database/normalization/assets/normalizer/generalHelpers.ts';
import type { RawAssetRecord } from '../../database/records.ts';
import { createDrawnLook, DRAWN_TIMEOUT_MS, pollPage } from '../pages/pageLoading.ts';
import { lookInPage } from '../pages/pageScript.ts';
import type { PageTools } from '../pages/pageTools.ts';
import type { ScrapePage } from '../pages/scrapeWindow.ts';
import { withoutLanguage } from '../pages/site.ts';
import { publicSite } from './sites.ts';

/** The results of a search that a page shows. */
export type Gallery = NonNullable<ReturnType<typeof readGallery>>;

const NO_RESULTS: Gallery = { page: null, lastPage: null, pageSize: null, total: 0, assets: [] };

const PAGE_HEADERS = {
  Accept: 'text/html,application/xhtml+xml,application/xml;q=0.9,*/*;q=0.8',
  'Accept-Language': 'en-US,en;q=0.9',
};

/** The results that the page in the window shows; null while it has none to tell of. */
export async function lookAtGallery(scrapeWindow: ScrapePage): Promise<Gallery | null> {
  return readView(await lookInPage(scrapeWindow, viewSearch));
}

/** Those that it shows when the site has answered: it can also choose them itself, and show none or others until then. */
export async function waitForGallery(scrapeWindow: ScrapePage, clock: Clock): Promise<Gallery | null> {
  const look = createDrawnLook(scrapeWindow, () => lookInPage(scrapeWindow, viewSearch), clock);
  return readView(await pollPage(look, { timeoutMs: DRAWN_TIMEOUT_MS, clock }));
}

function readView(view: ReturnType<typeof viewSearch> | null): Gallery | null {
  const { json, isEmptyShown = false } = view ?? {};
  // When the page says that it has found nothing, its data can still be that of the search before.
  return isEmptyShown ? NO_RESULTS : readGallery(parseRecord(json));
}

/** Requests a page beside the window: several times as fast as loading it. The address is that after redirects. */
export async function requestPublicPage(
  scrapeWindow: ScrapePage, address: string,
): Promise<{ status: number; address: string; html: string }> {
  const { status, url, body } = await scrapeWindow.fetch(address, { headers: PAGE_HEADERS });
  return { status, address: url || address, html: body.toString('utf8') };
}

/**
 * The public site's pages carry what they show as data: those of a search, which a contributor's portfolio also is, and those of
 * one item. Finds the first such component in the page's text for which `isWanted` holds.
 */
export function findPageData<Data extends object>(
  html: string, component: 'Search' | 'AssetDetail', isWanted: (data: Data) => boolean = () => true,
): Data | null {
  // An expression that also looked for the end would go through the rest of the page for each start without one: minutes for a broken page.
  for (const part of html.split(/<\/script\b/i)) {
    const [, attributes = '', content = ''] = /<script\b([^>]*)>?(.*)/is.exec(part) ?? [];
    const isComponent = /\btype\s*=\s*(["'])application\/json\1/i.test(attributes)
      && new RegExp(`\\bdata-component\\s*=\\s*(["'])${component}\\1`, 'i').test(attributes);
    const data = isComponent ? parseJson(content) : null;
    if (isStructure(data) && isWanted(data as Data)) return data as Data;
  }
  return null;
}

/** `total` counts the results on all pages. Numbers can be texts there. */
export function readGallery(data: object | null) {
  const { search } = (data ?? {}) as { search?: { gallery?: Record<string, unknown>; totalNumberOfResults?: unknown } };
  const gallery = search?.gallery;
  if (!gallery) return null;
  const assets = Array.isArray(gallery.assets) ? gallery.assets as RawAssetRecord[] : null;
  return {
    page: toNumber(gallery.page),
    lastPage: toNumber(gallery.lastPage),
    pageSize: toNumber(gallery.pageSize),
    // Where there is nothing, the site need not count it.
    total: toNumber(gallery.totalNumberOfResults ?? search.totalNumberOfResults) ?? (assets?.length === 0 ? 0 : null),
    assets,
  };
}

/**
 * The address that a page names, when it may be opened: one on the public site's domain, and safe on the way. Null for
 * any other.
 */
export function toPublicAddress(value: unknown): string | null {
  if (typeof value !== 'string' || value === '' || !URL.canParse(value, publicSite.origin)) return null;
  const url = new URL(value, publicSite.origin);
  const isSafe = url.protocol === 'https:' || url.origin === publicSite.origin;
  return isSafe && isPublic(url) ? url.href : null;
}

export function isPortfolioAddress(address: string): boolean {
  if (!URL.canParse(address)) return false;
  const url = new URL(address);
  return isPublic(url) && withoutLanguage(url.pathname).startsWith('/portfolio/');
}

function isPublic({ hostname }: URL): boolean {
  return `.${hostname}`.endsWith(`.${getBaseDomain(publicSite.origin)}`);
}

/** Runs in the page. */
function viewSearch(_page: PageTools) {
  const emptyGallery = document.querySelector('[data-testid="gallery-zero-assets"]');
  return {
    json: document.querySelector('script[type="application/json"][data-component="Search"]')?.textContent,
    isEmptyShown: emptyGallery?.checkVisibility({ visibilityProperty: true }) ?? false,
  };
}
