import { createWindow } from '../../platform/index.ts';
import type { AppWindow } from '../../platform/types.ts';
import type { AgencyConfig } from '../../shared/agencies.ts';
import {
  MOST_GETTY_PAGES, type RankObservation, type RankTracker, type SearchedAgencyId, type SearchMediaType,
} from '../../shared/rankTracking.ts';
import { getAgency } from '../agencies.ts';
import { redactUrl } from '../logger.ts';
import { type Clock, systemClock } from '../scraper/clock.ts';
import { pollPage } from '../scraper/pageLoading.ts';
import { explainLoads, limitScripts, type ScrapeWindow } from '../scraper/scrapeWindow.ts';
import { assetMatches, createOwnItemFinder } from './matching.ts';
import type { ContributorIdentity, OwnedAsset } from './portfolioItems.ts';
import { normalizedSearchMediaType, SEARCH_SITES, searchUrl } from './searchAddress.ts';
import { extractionScript, type SearchPageResult, type SearchResultItem } from './searchPage.ts';

export interface ScanOptions {
  /** False: the search runs out of sight. */
  visible?: boolean;
}

export interface RankScanResult {
  observations: RankObservation[];
  pagesSucceeded: number;
}

interface OwnRecords {
  ownedAssets(agencyId: SearchedAgencyId): OwnedAsset[];
  agencyIdentity(agencyId: SearchedAgencyId): ContributorIdentity | null;
}

export type SearchScan = ReturnType<typeof createSearchScan>;

const SCROLL_TO_END = 'window.scrollTo(0, document.body.scrollHeight)';
/** How long the first page without results may take to show that it has some. */
const LATE_RESULTS_MS = 5000;
const MISSING_PAGE = [404, 410];

/** Searches agencies as buyers do, and notes where the contributor's items stand. */
export function createSearchScan({ ownedAssets, agencyIdentity }: OwnRecords, clock: Clock = systemClock) {
  let openWindow: AppWindow | null = null;

  /** Reads the result pages of one agency, one after another, in a window of their own. */
  async function scanAgency(
    tracker: RankTracker, agencyId: SearchedAgencyId, { visible = true }: ScanOptions = {},
  ): Promise<RankScanResult> {
    const agency = getAgency(agencyId);
    const window = createWindow({
      session: agency.partition,
      title: `Rank tracking · ${agency.name}`,
      bounds: { width: 1360, height: 900 },
      popups: 'deny',
      background: !visible,
    });
    openWindow = window;
    try {
      const page = limitScripts(explainLoads(window, agency.name), agency.name);
      const readPage = createPageReader(page, agency, agencyId, agencyIdentity(agencyId), clock);
      const note = createNotes(tracker, agencyId, ownedAssets(agencyId), new Date(clock.now()).toISOString());
      const mediaType = chooseMediaType(tracker, agencyId);
      const lastPage = agencyId === 'getty' ? Math.min(tracker.pageDepth, MOST_GETTY_PAGES) : tracker.pageDepth;
      let pagesSucceeded = 0;
      while (pagesSucceeded < lastPage && !note.isDone()) {
        if (window.isDestroyed()) throw new Error('Search window was closed before the scan finished.');
        const number = pagesSucceeded + 1;
        note.addPage(await readPage(searchUrl(agencyId, tracker.searchPhrase, mediaType, number)), number);
        pagesSucceeded = number;
      }
      return { observations: note.getObservations(), pagesSucceeded };
    } finally {
      openWindow = null;
      if (!window.isDestroyed()) await window.close().catch(() => {});
    }
  }

  return {
    scanAgency,
    /** Ends a running search with its window. */
    closeWindow: async (): Promise<void> => openWindow?.close(),
  };
}

function createPageReader(
  window: ScrapeWindow, agency: AgencyConfig, agencyId: SearchedAgencyId, identity: ContributorIdentity | null,
  clock: Clock,
): (address: string) => Promise<SearchResultItem[]> {
  const script = extractionScript(agencyId, identity);
  let hasSeenEnd = false;

  async function look(): Promise<SearchPageResult> {
    requireSearchSite(window.getUrl(), agencyId);
    const result = await window.runScript<SearchPageResult>(script, true);
    if (result.blocked) throw new Error(`${agency.name} requested human verification.`);
    if (result.status >= 400 && !MISSING_PAGE.includes(result.status)) {
      throw new Error(`The search site answered with status ${result.status}.`);
    }
    return result;
  }

  return async address => {
    await window.load(address);
    await clock.sleep(900);
    requireSearchSite(window.getUrl(), agencyId);
    // Only what the scrolling brings would be missing.
    await window.runScript(SCROLL_TO_END, true).catch(() => {});
    await clock.sleep(650);
    const { items, status } = await look();
    if (items.length > 0 || MISSING_PAGE.includes(status) || hasSeenEnd) return items;
    // A slow page must not pass for the end of the results.
    const findItems = async () => {
      const late = (await look()).items;
      return late.length > 0 && late;
    };
    const lateItems = await pollPage(findItems, { timeoutMs: LATE_RESULTS_MS, clock });
    hasSeenEnd = lateItems === null;
    return lateItems ?? [];
  };
}

/** The script, and what it tells the page of the contributor, is for the search site alone. */
function requireSearchSite(address: string, agencyId: SearchedAgencyId): void {
  const site = new URL(SEARCH_SITES[agencyId]);
  const shown = URL.canParse(address) ? new URL(address) : null;
  if (shown?.protocol === site.protocol && (shown.host === site.host || shown.host.endsWith(`.${site.host}`))) return;
  throw new Error(`The search site led to another address: ${redactUrl(address)}`);
}

/** What the results mean for the tracker: its item's place, or the places of all own items. */
function createNotes(tracker: RankTracker, agencyId: SearchedAgencyId, owned: OwnedAsset[], observedAt: string) {
  const { asset } = tracker;
  const target = findTarget(tracker, agencyId);
  const findOwn = createOwnItemFinder(owned);
  const observations = new Map<string, RankObservation>();
  let offset = 0;

  function addPage(items: SearchResultItem[], page: number): void {
    for (const [index, item] of items.entries()) {
      const place = { found: true, rank: offset + index + 1, page, pagePosition: index + 1 };
      const seen = tracker.type === 'asset' ? describeTarget(item) : describeOwn(item);
      if (!seen || observations.has(seen.assetId)) continue;
      observations.set(seen.assetId, { agencyId, ...seen, resultUrl: item.resultUrl, ...place, observedAt });
      if (tracker.type === 'asset') break;
    }
    offset += items.length;
  }

  function describeTarget(item: SearchResultItem) {
    return target && asset && assetMatches(item, target)
      ? {
        assetId: target.assetId,
        originalFilename: asset.originalFilename,
        title: asset.title,
        thumbnailUrl: asset.thumbnailUrl,
      }
      : null;
  }

  function describeOwn(item: SearchResultItem) {
    const own = findOwn(item);
    return own || item.ownerMatch
      ? {
        assetId: own?.assetId ?? item.assetId,
        originalFilename: own?.originalFilename ?? null,
        title: own?.title || item.title,
        thumbnailUrl: own?.thumbnailUrl || item.thumbnailUrl,
      }
      : null;
  }

  function createMissing(): RankObservation {
    return {
      agencyId,
      assetId: target?.assetId ?? null,
      originalFilename: asset?.originalFilename ?? null,
      title: asset ? asset.title : tracker.name,
      thumbnailUrl: asset?.thumbnailUrl ?? null,
      resultUrl: null,
      found: false,
      rank: null,
      page: null,
      pagePosition: null,
      observedAt,
    };
  }

  return {
    addPage,
    /** A followed item has one place. */
    isDone: () => tracker.type === 'asset' && observations.size > 0,
    getObservations: () => {
      return tracker.type === 'asset' && observations.size === 0 ? [createMissing()] : [...observations.values()];
    },
  };
}

function chooseMediaType(tracker: RankTracker, agencyId: SearchedAgencyId): SearchMediaType {
  const chosen = normalizedSearchMediaType(tracker.mediaType);
  if (tracker.type === 'keyword' || chosen !== 'all') return chosen;
  return normalizedSearchMediaType(findTarget(tracker, agencyId)?.mediaType ?? tracker.asset?.mediaType);
}

function findTarget({ asset }: RankTracker, agencyId: SearchedAgencyId) {
  return asset?.agencies.find(({ id }) => id === agencyId) ?? null;
}
