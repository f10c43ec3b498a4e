import type { AgencyConfig } from '../../../shared/agencies.ts';
import { info, warn } from '../../logger.ts';
import { systemClock } from '../clock.ts';
import type { AssetScanOptions } from '../readers.ts';
import type { AssetSyncState, RawAssetRecord } from '../records.ts';
import type { ScrapePage } from '../scrapeWindow.ts';
import { loadPageWithRetry, waitForState } from './page.ts';

const pageSize = 100;
const maxPages = 1000;
const STATE_LOOKS = 10;

/** The items that the store lacks, newest first. */
export async function getAssetDetails(
  scrapeWindow: ScrapePage,
  agency: AgencyConfig,
  { knownAssetIds = new Set(), initialImportComplete = false }: Partial<AssetSyncState> = {},
  { clock = systemClock, onProgress }: AssetScanOptions = {},
): Promise<RawAssetRecord[]> {
  const kind = initialImportComplete ? 'incremental asset synchronization' : 'complete initial asset import';
  info(`[adobe] Starting ${kind}.`);
  const newItems = new Map<string, RawAssetRecord>();
  const signatures = new Set<string>();

  for (let page = 1; page <= maxPages; page += 1) {
    const items = await getPortfolioPage(scrapeWindow, agency, page, clock);
    const signature = createPageSignature(items);
    if (signatures.has(signature)) throw new Error(`Adobe returned duplicate portfolio content on page ${page}.`);
    signatures.add(signature);

    let hasKnownItem = false;
    for (const item of items) {
      const id = String(item.id ?? '');
      if (!id) warn(`[adobe] Asset without ID encountered on page ${page}.`);
      else if (knownAssetIds.has(id)) hasKnownItem = true;
      // The list shifts when an item comes online while it is read.
      else if (!newItems.has(id)) newItems.set(id, item);
    }
    onProgress?.(newItems.size, null);
    // An interrupted first import can have left gaps anywhere, so the next one reads past what it saved.
    const hasReachedKnown = initialImportComplete && hasKnownItem;
    if (items.length < pageSize || hasReachedKnown) {
      info(`[adobe] Found ${newItems.size} new asset(s).`);
      return [...newItems.values()];
    }
  }
  throw new Error(`Adobe asset synchronization exceeded the safety limit of ${maxPages} pages.`);
}

export async function getPortfolioPage(
  scrapeWindow: ScrapePage, agency: AgencyConfig, page: number, clock = systemClock,
): Promise<RawAssetRecord[]> {
  const list = (agency.portfolioUrl ?? new URL('/portfolio', agency.checkUrl).href).replace(/\/$/, '');
  return loadPageWithRetry(
    scrapeWindow,
    `${list}?limit=${pageSize}&page=${page}&sort_by=create_desc`,
    window => waitForAdobeAssetData(window, clock),
    { label: `asset page ${page}`, postLoadDelayMilliseconds: 750, postReadyDelayMilliseconds: 1000, clock },
  );
}

export async function waitForAdobeAssetData(scrapeWindow: ScrapePage, clock = systemClock): Promise<RawAssetRecord[]> {
  const pick = 'state => state.content';
  const items = await waitForState<RawAssetRecord[]>(scrapeWindow, pick, Array.isArray, STATE_LOOKS, clock);
  if (!items) throw new Error('Adobe portfolio React data did not become available.');
  return items;
}

export function createPageSignature(items: RawAssetRecord[]): string {
  return items.map(item => item.id).join('|');
}
