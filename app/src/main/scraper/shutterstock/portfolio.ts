import type { AgencyConfig } from '../../../shared/agencies.ts';
import { type Clock, systemClock } from '../../common/clock.ts';
import { info, warn } from '../../common/logger.ts';
import { valueToTimestamp } from '../../database/assetDb/helpers.ts';
import type { AssetSyncState, RawAssetRecord } from '../../database/records.ts';
import { openPage } from '../openPage.ts';
import type { AssetScanOptions } from '../readers.ts';
import type { ScrapePage } from '../scrapeWindow.ts';
import { findInState, type PageState, site } from './page.ts';

/** The catalogue has two lists; the first also holds vectors and illustrations. */
type MediaKind = 'photo' | 'video';

interface CataloguePage {
  items: RawAssetRecord[];
  /** How many items the whole list has; null when the site doesn't say. */
  total: number | null;
}

/** The items that the store lacks, newest first. */
export async function getAssetDetails(
  scrapeWindow: ScrapePage,
  _agency: AgencyConfig,
  { knownAssetIds = new Set(), initialImportComplete = false }: Partial<AssetSyncState> = {},
  { clock = systemClock, onProgress, onBatch }: AssetScanOptions = {},
): Promise<RawAssetRecord[]> {
  const heldItems: RawAssetRecord[] = [];
  const metIds = new Set<string>();
  for (const kind of ['photo', 'video'] as const) await scanList(kind);
  return heldItems.sort((a, b) => getUploadTime(b) - getUploadTime(a));

  async function scanList(kind: MediaKind): Promise<void> {
    const signatures = new Set<string>();
    let pageSize = 0;
    let lastTotal = 0;
    let newCount = 0;
    for (let page = 1; ; page += 1) {
      const { items, total } = await loadPortfolioPage(scrapeWindow, kind, page, clock);
      if (page === 1 && items.length === 0 && total) {
        throw new Error(`Shutterstock reports ${total} ${kind} assets but page 1 is empty.`);
      }
      // Items that came online meanwhile can have moved the list on by a whole page.
      const signature = items.map(({ id }) => id).join('|');
      if (items.length > 0 && signatures.has(signature) && (total ?? 0) <= lastTotal) {
        throw new Error(`Shutterstock returned a repeated ${kind} page at page ${page}.`);
      }
      signatures.add(signature);
      lastTotal = total ?? 0;

      const newItems = items.filter(takeNew);
      newCount += newItems.length;
      if (!onBatch) heldItems.push(...newItems);
      else if (newItems.length > 0) await onBatch(newItems);
      onProgress?.(metIds.size, null);

      // An interrupted first import can have left gaps anywhere, so the next one reads past what it saved.
      const hasReachedKnown = initialImportComplete && items.some(({ id }) => knownAssetIds.has(String(id)));
      pageSize ||= items.length;
      const isLastPage = items.length === 0 || (total && page * pageSize >= total);
      if (!hasReachedKnown && !isLastPage) continue;
      info(`[shutterstock] ${kind} synchronization complete: ${newCount} new assets`);
      return;
    }
  }

  function takeNew(item: RawAssetRecord): boolean {
    const id = String(item.id ?? '');
    if (!id) warn('[shutterstock] Skipping asset without ID:', item);
    if (!id || metIds.has(id)) return false;
    metIds.add(id);
    return !knownAssetIds.has(id);
  }
}

function loadPortfolioPage(
  scrapeWindow: ScrapePage, kind: MediaKind, page: number, clock: Clock,
): Promise<CataloguePage> {
  const pageQuery = page > 1 ? `&page=${page}` : '';
  return openPage(scrapeWindow, site, {
    step: `${kind} page ${page}`,
    address: `/portfolio/published/${kind}?sortOrder=newest${pageQuery}`,
    find: async () => {
      const state = await findInState(scrapeWindow, pickList);
      return state && Array.isArray(state.items) ? requireList(state, kind, page) : null;
    },
    timeoutMs: 20_000,
    failure: `Timed out waiting for Shutterstock ${kind} page ${page}.`,
    attempts: 4,
    retryDelayMs: 1500,
    repeatsAlways: true,
    clock,
  });
}

type ListState = ReturnType<typeof pickList>;

/** Runs in the page. */
function pickList({ data, page = 1, sortOrder }: PageState) {
  return { items: data?.data, total: data?.totalCount ?? null, page, sortOrder };
}

/** The site answers with another list when it doesn't like the one asked for. */
function requireList(
  { items = [], total, page, sortOrder }: ListState, kind: MediaKind, wantedPage: number,
): CataloguePage {
  if (sortOrder !== 'newest') throw new Error(`Expected newest sort order but received "${sortOrder}".`);
  if (Number(page) !== wantedPage) {
    throw new Error(`Expected page ${wantedPage} but Shutterstock returned page ${page}.`);
  }
  const stranger = items.find(({ mediaType }) => mediaType && mediaType !== kind);
  if (stranger) throw new Error(`Unexpected Shutterstock media type "${stranger.mediaType}" on ${kind} page.`);
  return { items, total: total === null || !Number.isFinite(Number(total)) ? null : Number(total) };
}

function getUploadTime({ uploadedDate }: RawAssetRecord): number {
  return valueToTimestamp(uploadedDate) ?? 0;
}
