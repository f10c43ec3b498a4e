import {
  getDatabase, markAssetSyncComplete, markInitialImportComplete, saveAssets, savePortfolioSnapshot,
} from '../database/assetDatabase.ts';
import { debug } from '../logger.ts';
import type { PortfolioSnapshot, RawAssetRecord } from '../scraper/records.ts';
import type { RefreshRun } from './refreshRun.ts';

export interface OnlineScan {
  portfolio: PortfolioSnapshot;
  assetDetails: RawAssetRecord[];
}

/** Reads the portfolio's counts and the items that came online since the last scan. */
export async function scanOnlineItems(run: RefreshRun): Promise<OnlineScan> {
  const { agency, reader, scrapeWindow, assetState, report } = run;
  const isFirstImport = !assetState.initialImportComplete;
  let savedItems = 0;

  report('portfolio');
  const portfolio = await reader.getPortfolio(scrapeWindow, agency);
  savePortfolioSnapshot(agency.id, portfolio);

  report('assets');
  // A first import keeps what it has read when it fails: the next one walks every list to its end again. Later scans
  // stop at the first known item, so a half-saved one would hide for ever what it had not reached.
  const heldBack: RawAssetRecord[] = [];
  const holdBack = (batch: RawAssetRecord[]): void => { heldBack.push(...batch); };
  // A first import reads the whole portfolio, so its size is known even where the reader cannot tell.
  const onProgress = (current: number | null, total: number | null): void =>
    report('assets', current, total ?? (isFirstImport ? portfolio.total : null));
  const assetDetails = await reader.getAssetDetails(scrapeWindow, agency, assetState, {
    log: debug, onProgress, onBatch: isFirstImport ? saveItems : holdBack,
  });
  saveItems([...heldBack, ...assetDetails]);

  if (isFirstImport) {
    // The site's own count may be a little off, but a changed page must not pass for an empty portfolio.
    if (portfolio.total && savedItems + assetState.knownAssetIds.size === 0) {
      throw new Error(`${agency.name} portfolio scan: none of ${portfolio.total} items could be read`);
    }
    markInitialImportComplete(agency.id);
  }
  markAssetSyncComplete(agency.id);
  return { portfolio, assetDetails };

  /** Every item is a submission first; the item table holds only published ones. */
  function saveItems(items: RawAssetRecord[]): void {
    if (items.length === 0) return;
    reader.recordSubmissions(getDatabase(), agency.id, items);
    saveAssets(agency.id, items);
    savedItems += items.length;
  }
}
