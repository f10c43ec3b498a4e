import { info, warn } from '../../../platform/logger.ts';
import type { AgencyConfig } from '../../../shared/agencies.ts';
import { type Clock, systemClock } from '../../common/clock.ts';
import type { AssetSyncState, RawAssetRecord } from '../../database/records.ts';
import { openPage } from '../pages/openPage.ts';
import { pollPage } from '../pages/pageLoading.ts';
import { hasElement, lookInPage } from '../pages/pageScript.ts';
import type { ScrapePage } from '../pages/scrapeWindow.ts';
import { repeatAttempt, requireNoTrouble } from '../pages/site.ts';
import { isOutOfReach, SiteError } from '../pages/siteError.ts';
import type { AssetScanOptions } from '../readers.ts';
import { mergeGettyAssetCollections } from './assetMerge.ts';
import { getGettyBatchAssetDetails } from './batchList.ts';
import { type PortfolioFilter, createPortfolioAddress, getPortfolioAddress } from './portfolioCounts.ts';
import { findPageData, type Gallery, lookAtGallery, readGallery, requestPublicPage } from './publicPages.ts';
import { publicSite } from './sites.ts';

/** Each part is cut off after some pages, so the smaller ones reach what lies too deep in the first. */
const SCANNED_PARTS: Record<string, PortfolioFilter> = {
  images: { assettype: 'image' },
  photos: { assettype: 'image', mediatype: 'photography' },
  illustrations: { assettype: 'image', mediatype: 'illustration' },
  vectors: { assettype: 'image', mediatype: 'illustration', assetfiletype: 'eps' },
  videos: { assettype: 'film' },
};

/** Who wants to see more has to sign in as a buyer. */
const PAGES_PER_PART = 5;
/** The first pages are loaded as for a visitor; from the others only their text is taken. */
const RENDERED_PAGES = 2;
const PAGE_PAUSE_MS = 1000;

const FIXED_GRID = 'button[data-cy="grid-toggle-fixed"]';
const GRID_SEARCH_MS = 5000;
const GRID_CHANGE_MS = 3000;

interface PortfolioScanOptions extends AssetScanOptions {
  /** Also opens every batch on the contributor site, which takes long. The window has to be signed in. */
  includeBatches?: boolean;
  /** Called when the site has refused further pages of a part, with the reason. */
  onCutOff?: (reason: string) => void;
}

/** The public items that the store lacks, newest first within each part of the portfolio. */
export async function getAssetDetails(
  scrapeWindow: ScrapePage,
  agency: AgencyConfig,
  { knownAssetIds = new Set() }: Partial<Pick<AssetSyncState, 'knownAssetIds'>> = {},
  { clock = systemClock, onProgress, onCutOff, includeBatches = true }: PortfolioScanOptions = {},
): Promise<RawAssetRecord[]> {
  const portfolioUrl = getPortfolioAddress(scrapeWindow, agency);
  const seenIds = new Set(knownAssetIds);
  const newAssets: RawAssetRecord[] = [];
  for (const [name, filter] of Object.entries(SCANNED_PARTS)) {
    await scanPart(name, createPortfolioAddress(portfolioUrl, filter, 'newest'));
  }
  info(`[getty] Public portfolio scan complete: ${newAssets.length} new asset(s).`);
  const batchAssets = includeBatches ? await readBatches() : [];
  return mergeGettyAssetCollections(newAssets, batchAssets);

  async function scanPart(name: string, address: string): Promise<void> {
    let lastSignature: string | null = null;
    for (let page = 1; page <= PAGES_PER_PART; page += 1) {
      const assets = await readPage(name, address, page);
      const signature = createPageSignature(assets);
      info(`[getty] ${name} page ${page}: ${assets.length} asset(s)`);
      // Beyond its end, the site shows the last page again.
      if (assets.length === 0 || signature === lastSignature) return;
      lastSignature = signature;
      newAssets.push(...assets.filter(takeNew));
      onProgress?.(newAssets.length, null);
      await clock.sleep(PAGE_PAUSE_MS);
    }
  }

  /** A part can do without the pages after its first. But when the site is out of reach, the whole scan fails. */
  async function readPage(name: string, address: string, page: number): Promise<RawAssetRecord[]> {
    try {
      return await getPortfolioPage(scrapeWindow, address, page, clock);
    } catch (error) {
      if (page === 1 || isOutOfReach(error)) throw error;
      const reason = (error as Error).message;
      warn(`[getty] ${name}: page ${page} could not be read. Ending this scan. Reason: ${reason}`);
      if (error instanceof SiteError && error.outlook === 'passing') onCutOff?.(reason);
      return [];
    }
  }

  /** The batches only complete the public records: the scan can do without them. */
  async function readBatches(): Promise<RawAssetRecord[]> {
    try {
      return await getGettyBatchAssetDetails(scrapeWindow, clock);
    } catch (error) {
      warn(`[getty] ESP batch enrichment failed: ${(error as Error).message}`);
      return [];
    }
  }

  function takeNew(asset: RawAssetRecord): boolean {
    const id = String(asset.id ?? '').trim();
    if (!id) warn('[getty] Asset without source ID encountered.');
    if (!id || seenIds.has(id)) return false;
    seenIds.add(id);
    return true;
  }
}

/** Tells a page that shows the same items as the one before. */
export function createPageSignature(assets: readonly RawAssetRecord[]): string {
  return assets.map(({ id }) => String(id)).join('|');
}

export async function getPortfolioPage(
  scrapeWindow: ScrapePage, portfolioUrl: string, page: number, clock: Clock,
): Promise<RawAssetRecord[]> {
  const address = new URL(portfolioUrl);
  address.searchParams.set('page', String(page));
  const step = `portfolio page ${page}`;
  if (page > RENDERED_PAGES) {
    return repeatAttempt(publicSite, { step, clock }, () => fetchPortfolioPage(scrapeWindow, address.href, page, step));
  }
  const assets = await openPage(scrapeWindow, publicSite, {
    step,
    address: address.href,
    find: async () => findAssets(await lookAtGallery(scrapeWindow), page),
    timeoutMs: 2000,
    failure: 'its asset data did not load.',
    attempts: 4,
    retryDelayMs: 500,
    repeatsAlways: true,
    clock,
  });
  await selectFixedGrid(scrapeWindow, clock);
  return assets;
}

async function fetchPortfolioPage(
  scrapeWindow: ScrapePage, address: string, page: number, step: string,
): Promise<RawAssetRecord[]> {
  const { status, html } = await requestPublicPage(scrapeWindow, address);
  requireNoTrouble(publicSite, step, status);
  if (status < 200 || status > 299) throw new Error(`Getty/iStock page ${page} returned HTTP ${status}.`);
  const gallery = readGallery(findPageData(html, 'Search'));
  const assets = findAssets(gallery, page);
  if (assets) return assets;
  const found = gallery ? `belongs to page ${gallery.page}` : 'was not found';
  throw new Error(`Getty/iStock requested page ${page}, but Search JSON ${found}.`);
}

/** The page's own items: its data can be that of another page, or be missing. An empty list may call itself page 0. */
function findAssets(gallery: Gallery | null, page: number): RawAssetRecord[] | null {
  if (!gallery?.assets) return null;
  const isPage = gallery.page === page || (gallery.assets.length === 0 && !gallery.page);
  return isPage ? gallery.assets : null;
}

/** Shows more items on a page from then on. It only saves time, so nothing depends on it. */
async function selectFixedGrid(scrapeWindow: ScrapePage, clock: Clock): Promise<void> {
  const lookForButton = () => lookInPage(scrapeWindow, hasElement, FIXED_GRID);
  const lookForChange = () => lookInPage(scrapeWindow, isChosen, FIXED_GRID);
  const isThere = await pollPage(lookForButton, { timeoutMs: GRID_SEARCH_MS, clock });
  if (!isThere) return warn('[getty] Fixed Grid button could not be found.');
  if (await lookForChange()) return;
  await lookInPage(scrapeWindow, clickButton, FIXED_GRID);
  if (await pollPage(lookForChange, { timeoutMs: GRID_CHANGE_MS, clock })) return;
  warn('[getty] Fixed Grid selection could not be confirmed.');
}

/** Runs in the page, as the one below. */
function clickButton(_page: unknown, selector: string): void {
  document.querySelector<HTMLElement>(selector)?.click();
}

function isChosen(_page: unknown, selector: string): boolean {
  const button = document.querySelector<HTMLElement>(selector);
  return button?.ariaChecked === 'true' || button?.dataset.state === 'on';
}
