import type { AgencyConfig } from '../../../shared/agencies.ts';
import { systemClock } from '../../common/clock.ts';
import { info, warn } from '../../common/logger.ts';
import type { AssetSyncState, RawAssetRecord } from '../../database/records.ts';
import { openPage } from '../openPage.ts';
import type { AssetScanOptions } from '../readers.ts';
import type { ScrapePage } from '../scrapeWindow.ts';
import { findInState, LIST_RETRIES, site } from './page.ts';

const pageSize = 100;

interface PortfolioPage {
  items: RawAssetRecord[];
  /** How many items the whole list has. */
  total: number;
}

/** The items that the store lacks, newest first. */
export async function getAssetDetails(
  scrapeWindow: ScrapePage,
  agency: AgencyConfig,
  { knownAssetIds = new Set(), initialImportComplete = false }: Partial<AssetSyncState> = {},
  { clock = systemClock, onProgress, onBatch }: AssetScanOptions = {},
): Promise<RawAssetRecord[]> {
  const kind = initialImportComplete ? 'incremental asset synchronization' : 'complete initial asset import';
  info(`[adobe] Starting ${kind}.`);
  const heldItems: RawAssetRecord[] = [];
  const metIds = new Set<string>();
  let lastTotal = 0;
  let newCount = 0;

  for (let page = 1; ; page += 1) {
    const { items, total } = await getPortfolioPage(scrapeWindow, agency, page, clock);
    const unmetItems = items.filter(item => {
      const id = String(item.id ?? '');
      if (!id) warn(`[adobe] Asset without ID encountered on page ${page}.`);
      if (!id || metIds.has(id)) return false;
      metIds.add(id);
      return true;
    });
    // Without new items it is a page that was read before: the paging can't be trusted, unless items that came online
    // meanwhile have moved the list on.
    if (items.length > 0 && unmetItems.length === 0 && total <= lastTotal) {
      throw new Error(`Adobe returned duplicate portfolio content on page ${page}.`);
    }
    lastTotal = total;

    const newItems = unmetItems.filter(({ id }) => !knownAssetIds.has(String(id)));
    newCount += newItems.length;
    if (!onBatch) heldItems.push(...newItems);
    else if (newItems.length > 0) await onBatch(newItems);
    onProgress?.(metIds.size, null);

    // An interrupted first import can have left gaps anywhere, so the next one reads past what it saved.
    const hasReachedKnown = initialImportComplete && items.some(({ id }) => knownAssetIds.has(String(id)));
    // A page can lack an item that the site counts, and others still follow.
    const isLastPage = items.length === 0 || (items.length < pageSize && page * pageSize >= total);
    if (isLastPage || hasReachedKnown) {
      info(`[adobe] Found ${newCount} new asset(s).`);
      return heldItems;
    }
  }
}

export function getPortfolioPage(
  scrapeWindow: ScrapePage, agency: AgencyConfig, page: number, clock = systemClock,
): Promise<PortfolioPage> {
  const list = (agency.portfolioUrl ?? '/portfolio').replace(/\/$/, '');
  return openPage(scrapeWindow, site, {
    step: `asset page ${page}`,
    address: `${list}?limit=${pageSize}&page=${page}&sort_by=create_desc`,
    find: async () => {
      const list = await findInState(scrapeWindow, ({ content, contentMeta }) => {
        return Array.isArray(content) ? { items: content, total: Number(contentMeta?.contentTotal ?? 0) } : null;
      });
      // The items can come later than their number.
      return list && (list.items.length > 0 || page > 1 || !(list.total > 0)) ? list : null;
    },
    failure: 'Adobe portfolio React data did not become available.',
    ...LIST_RETRIES,
    pauseMs: 1750,
    clock,
  });
}
