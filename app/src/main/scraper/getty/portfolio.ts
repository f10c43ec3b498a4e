import { info, warn } from '../../../platform/logger.ts';
import type { AgencyConfig } from '../../../shared/agencies.ts';
import { type Clock, systemClock } from '../../common/clock.ts';
import { toText } from '../../database/assetDb/helpers.ts';
import type { AssetSyncState, RawAssetRecord } from '../../database/records.ts';
import type { AssetScanOptions } from '../items/itemScan.ts';
import { openPage } from '../pages/openPage.ts';
import { pollPage } from '../pages/pageLoading.ts';
import { lookInPage } from '../pages/pageScript.ts';
import type { ScrapePage } from '../pages/scrapeWindow.ts';
import { repeatAttempt, requireNoTrouble } from '../pages/site.ts';
import { isOutOfReach, SiteError } from '../pages/siteError.ts';
import { mergeGettyAssetCollections } from './assetMerge.ts';
import { getGettyBatchAssetDetails } from './batchList.ts';
import { type PortfolioFilter, createPortfolioAddress, PORTFOLIO_PARTS } from './portfolioCounts.ts';
import { findPageData, type Gallery, readGallery, requestPublicPage, waitForGallery } from './publicPages.ts';
import { publicSite } from './sites.ts';

/** Each part is cut off after some pages, so the smaller ones reach what lies too deep in the first. */
const SCANNED_PARTS: PortfolioFilter[] = [{ assettype: 'image' }, ...Object.values(PORTFOLIO_PARTS)];

/** The site shows further pages only to buyers who are signed in. */
const PAGES_PER_PART = 5;
/** The first pages are loaded as for a visitor; from the others only their text is taken. */
const RENDERED_PAGES = 2;
const PAGE_PAUSE_MS = 1000;

const FIXED_GRID = 'button[data-cy="grid-toggle-fixed"]';
const GRID_TIMEOUT_MS = 2000;
/** Before that, another click could take the choice back. */
const GRID_CHANGE_MS = 1000;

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
  const seenIds = new Set(knownAssetIds);
  const newAssets: RawAssetRecord[] = [];
  for (const filter of SCANNED_PARTS) {
    const address = createPortfolioAddress(agency.portfolioUrl!, filter, 'newest');
    let lastIds = '';
    for (let page = 1; page <= PAGES_PER_PART; page += 1) {
      const assets = await readPage(address, page);
      const ids = assets.map(({ id }) => id).join('|');
      // Beyond its end, the site shows the last page again.
      if (assets.length === 0 || ids === lastIds) break;
      lastIds = ids;
      newAssets.push(...assets.filter(takeNew));
      onProgress?.(newAssets.length, null);
      await clock.sleep(PAGE_PAUSE_MS);
    }
  }
  info(`[getty] Public portfolio scan complete: ${newAssets.length} new asset(s).`);
  if (!includeBatches) return newAssets;
  // The batches only complete the public records: the scan can do without them.
  const batchAssets = await getGettyBatchAssetDetails(scrapeWindow, clock).catch((error: Error) => {
    warn(`[getty] ESP batch enrichment failed: ${error.message}`);
    return [];
  });
  return mergeGettyAssetCollections(newAssets, batchAssets);

  /** A part can do without the pages after its first. But when the site is out of reach, the whole scan fails. */
  async function readPage(address: string, page: number): Promise<RawAssetRecord[]> {
    try {
      return await getPortfolioPage(scrapeWindow, address, page, clock);
    } catch (error) {
      if (page === 1 || isOutOfReach(error)) throw error;
      const { message } = error as Error;
      warn(`[getty] The scan of this part ends at page ${page}: ${message}`);
      if (error instanceof SiteError && error.outlook === 'passing') onCutOff?.(message);
      return [];
    }
  }

  function takeNew({ id }: RawAssetRecord): boolean {
    const name = toText(id);
    if (!name || seenIds.has(name)) return false;
    seenIds.add(name);
    return true;
  }
}

export async function getPortfolioPage(
  scrapeWindow: ScrapePage, portfolioUrl: string, page: number, clock: Clock,
): Promise<RawAssetRecord[]> {
  const address = new URL(portfolioUrl);
  address.searchParams.set('page', String(page));
  const step = `portfolio page ${page}`;
  if (page > RENDERED_PAGES) {
    return repeatAttempt(publicSite, { step, clock }, async () => {
      const { status, html } = await requestPublicPage(scrapeWindow, address.href);
      requireNoTrouble(publicSite, step, status);
      const assets = findAssets(readGallery(findPageData(html, 'Search')), page);
      if (!assets) throw new Error(`Getty/iStock ${step}: its asset data was not found.`);
      return assets;
    });
  }
  const assets = await openPage(scrapeWindow, publicSite, {
    step,
    address: address.href,
    find: async () => findAssets(await waitForGallery(scrapeWindow, clock), page),
    isWhole: () => true,
    timeoutMs: 2000,
    failure: 'its asset data did not load.',
    // Beyond its end, a part can show its first page again.
    attempts: page === 1 ? 4 : 2,
    retryDelayMs: 500,
    repeatsAlways: true,
    clock,
  });
  const choose = () => lookInPage(scrapeWindow, chooseFixedGrid, FIXED_GRID);
  const isGridFixed = await pollPage(choose, { timeoutMs: GRID_TIMEOUT_MS, intervalMs: GRID_CHANGE_MS, clock });
  if (!isGridFixed) warn('[getty] The fixed grid could not be chosen.');
  return assets;
}

/**
 * The page's own items: its data can be that of another page, or be missing. An empty list may call itself any page, and so may one that holds
 * the whole part, which the site shows again beyond its end.
 */
function findAssets(gallery: Gallery | null, page: number): RawAssetRecord[] | null {
  if (!gallery?.assets) return null;
  const { assets, total } = gallery;
  const isPage = gallery.page === page || assets.length === total || (assets.length === 0 && !gallery.page);
  return isPage ? assets : null;
}

/** Runs in the page. From then on, it shows more items. */
function chooseFixedGrid(_page: unknown, selector: string): boolean {
  const button = document.querySelector<HTMLElement>(selector);
  const isChosen = button?.ariaChecked === 'true' || button?.dataset.state === 'on';
  if (!isChosen) button?.click();
  return isChosen;
}
