import { createWindow } from '../../platform/index.ts';
import { redactUrl } from '../../platform/logger.ts';
import type { AppWindow } from '../../platform/types.ts';
import type { AgencyConfig } from '../../shared/agencies.ts';
import {
  countPages, type RankObservation, type RankTracker, type RankTrackingAssetEntry, type SearchedAgencyId,
  type SearchMediaType,
} from '../../shared/rankTracking.ts';
import { getAgency } from '../agencies/agencies.ts';
import { isAgencyHost } from '../agencies/agencyDomains.ts';
import { type Clock, systemClock } from '../common/clock.ts';
import { t } from '../common/translations.ts';
import { assetMatches, type SearchResultItem } from '../figures/rankTracking/index.ts';
import type { OwnedAsset } from '../figures/rankTracking/portfolioItems.ts';
import { normalizedSearchMediaType, SEARCH_SITES, searchUrl } from '../figures/rankTracking/searchAddress.ts';
import type { Reading } from '../figures/thread/models.ts';
import { pollPage } from '../scraper/pages/pageLoading.ts';
import { explainLoads, limitScripts, type ScrapeWindow } from '../scraper/pages/scrapeWindow.ts';
import { getSiteAdvice } from '../scraper/pages/siteAdvice.ts';
import { extractionScript, type SearchPageResult } from './searchPage.ts';

export interface ScanOptions {
  /** False: the search runs out of sight. */
  visible?: boolean;
  /** How long the first page may take. Absent: as long as any other. */
  firstPageMs?: number;
}

export interface RankScanResult {
  observations: RankObservation[];
  pagesSucceeded: number;
  /** No page has shown any result, not even a stranger's, or the last ones were followed by some other page. */
  isDoubtful?: boolean;
}

/** A result and where it stands. */
type Place = SearchResultItem & Record<'rank' | 'page' | 'pagePosition', number>;

type Seen = Omit<RankObservation, 'agencyId' | 'observedAt'>;

type PageReader = (address: string, isFirst: boolean) => Promise<Pick<SearchPageResult, 'items'> & { isOther?: boolean }>;

export type SearchScan = ReturnType<typeof createSearchScan>;

const SCROLL_TO_END = 'window.scrollTo(0, document.body.scrollHeight)';
/** How long the first page without results may take to show that it has some. */
const LATE_RESULTS_MS = 15_000;
const MISSING_PAGE = [404, 410];

/** Searches agencies as buyers do, and notes where the contributor's items stand. */
export function createSearchScan({ agencyIdentity, findOwnItems }: Reading['ownRecords'], clock: Clock = systemClock) {
  let openWindow: AppWindow | null = null;

  /** Reads the result pages of one agency, one after another, in a window of their own. */
  async function scanAgency(
    tracker: RankTracker, agencyId: SearchedAgencyId, { visible = true, firstPageMs }: ScanOptions = {},
  ): Promise<RankScanResult> {
    const agency = getAgency(agencyId);
    const window = createWindow({
      session: agency.partition,
      title: `${t('nav.rankTracking')} · ${agency.name}`,
      bounds: { width: 1360, height: 900 },
      popups: 'deny',
      background: !visible,
    });
    openWindow = window;
    try {
      const page = limitScripts(explainLoads(window, agency.name), agency.name);
      const script = extractionScript(agencyId, await agencyIdentity(agencyId), tracker.searchPhrase);
      return await readResults(tracker, agencyId, createPageReader(page, agency, agencyId, { script, clock, firstPageMs }));
    } catch (error) {
      const reason = window.isDestroyed() ? t('rankTracking.windowClosed') : getSiteAdvice(error, agency.name);
      throw reason === null ? error : new Error(reason, { cause: error });
    } finally {
      openWindow = null;
      if (!window.isDestroyed()) await window.close().catch(() => {});
    }
  }

  async function readResults(
    tracker: RankTracker, agencyId: SearchedAgencyId, readPage: PageReader,
  ): Promise<RankScanResult> {
    const observedAt = new Date(clock.now()).toISOString();
    const mediaType = chooseMediaType(tracker, agencyId);
    const lastPage = countPages(agencyId, tracker.pageDepth);
    const target = findTarget(tracker, agencyId);
    const places: Place[] = [];
    let targetPlace: Place | undefined;
    let page = 0;
    let hasMetOther = false;
    while (page < lastPage && !targetPlace) {
      page += 1;
      const { items, isOther = false } = await readPage(searchUrl(agencyId, tracker.searchPhrase, mediaType, page), page === 1);
      hasMetOther ||= isOther;
      const offset = places.length;
      for (const [index, item] of items.entries()) {
        places.push({ ...item, rank: offset + index + 1, page, pagePosition: index + 1 });
      }
      targetPlace = places.slice(offset).find(place => target && assetMatches(place, target));
    }
    const keys = places.map(({ assetId, resultUrl }) => ({ assetId, resultUrl }));
    const seen = tracker.type === 'asset'
      ? [describeTarget(tracker, target, targetPlace)]
      : listOwn(places, await findOwnItems(agencyId, keys));
    const observations = seen.map(each => ({ agencyId, ...each, observedAt }));
    return { observations, pagesSucceeded: page, isDoubtful: hasMetOther || places.length === 0 };
  }

  return {
    scanAgency,
    /** Ends a running search with its window. */
    closeWindow: async (): Promise<void> => openWindow?.close(),
  };
}

function createPageReader(
  window: ScrapeWindow, agency: AgencyConfig, agencyId: SearchedAgencyId,
  { script, clock, firstPageMs }: { script: string; clock: Clock; firstPageMs?: number },
): PageReader {
  let hasSeenEnd = false;

  async function look(): Promise<SearchPageResult> {
    requireSearchSite(window.getUrl(), agencyId);
    const result = await window.runScript<SearchPageResult>(script, true);
    if (result.blocked) throw new Error(t('rankTracking.humanVerification', { agency: agency.name }));
    if (result.status >= 400 && !MISSING_PAGE.includes(result.status)) {
      throw new Error(t('rankTracking.badStatus', { status: result.status }));
    }
    // Scrolling makes the page load the rest of its results. If it fails, only these are missing.
    await window.runScript(SCROLL_TO_END, true).catch(() => {});
    // A missing page can show other items as suggestions: they are no results.
    return MISSING_PAGE.includes(result.status) ? { ...result, items: [] } : result;
  }

  const isAnswer = ({ items, status }: SearchPageResult): boolean => items.length > 0 || MISSING_PAGE.includes(status);

  return async (address, isFirst) => {
    await window.load(address, { timeoutMs: isFirst ? firstPageMs : undefined });
    await clock.sleep(900);
    // A slow page must not pass for the end of the results. What fails here and is no passing trouble fails again below.
    await pollPage(() => look().then(isAnswer, () => true), { timeoutMs: hasSeenEnd ? 0 : LATE_RESULTS_MS, clock });
    await clock.sleep(650);
    const seen = await look();
    if (isAnswer(seen) || hasSeenEnd) return seen;
    hasSeenEnd = true;
    // A changed page, on which we recognise no result, must not pass for a search that finds nothing, nor an excuse for its end.
    const isOther = !seen.showsPhrase;
    if (isOther && isFirst) throw new Error(t('rankTracking.noResults', { agency: agency.name }));
    return { ...seen, isOther };
  };
}

/** The script, and what it tells the page of the contributor, is for the agency alone. It can lead buyers to a host for their country. */
function requireSearchSite(address: string, agencyId: SearchedAgencyId): void {
  const { protocol } = new URL(SEARCH_SITES[agencyId]);
  const shown = URL.canParse(address) ? new URL(address) : null;
  if (shown?.protocol === protocol && isAgencyHost(shown.hostname, [agencyId])) return;
  throw new Error(t('rankTracking.otherSite', { address: redactUrl(address) }));
}

/** Where the followed item stands, or that no page has shown it. */
function describeTarget({ asset, name }: RankTracker, target: RankTrackingAssetEntry | null, place?: Place): Seen {
  return {
    assetId: target?.assetId ?? null,
    originalFilename: asset?.originalFilename ?? null,
    title: asset ? asset.title : name,
    thumbnailUrl: asset?.thumbnailUrl ?? null,
    resultUrl: place?.resultUrl ?? null,
    found: place !== undefined,
    rank: place?.rank ?? null,
    page: place?.page ?? null,
    pagePosition: place?.pagePosition ?? null,
  };
}

/** The first place of each of the contributor's items. */
function listOwn(places: Place[], ownItems: (OwnedAsset | null)[]): Seen[] {
  const seen = new Map<string, Seen>();
  for (const [index, { resultUrl, rank, page, pagePosition, ...result }] of places.entries()) {
    const own = ownItems[index];
    const assetId = own?.assetId ?? result.assetId;
    if ((!own && !result.ownerMatch) || seen.has(assetId)) continue;
    seen.set(assetId, {
      assetId,
      originalFilename: own?.originalFilename ?? null,
      title: own?.title || result.title,
      thumbnailUrl: own?.thumbnailUrl || result.thumbnailUrl,
      resultUrl,
      found: true,
      rank,
      page,
      pagePosition,
    });
  }
  return [...seen.values()];
}

function chooseMediaType(tracker: RankTracker, agencyId: SearchedAgencyId): SearchMediaType {
  const chosen = normalizedSearchMediaType(tracker.mediaType);
  if (tracker.type === 'keyword' || chosen !== 'all') return chosen;
  return normalizedSearchMediaType(findTarget(tracker, agencyId)?.mediaType ?? tracker.asset?.mediaType);
}

/** The followed item at the agency; null where the agency doesn't have it. */
function findTarget({ asset }: RankTracker, agencyId: SearchedAgencyId): RankTrackingAssetEntry | null {
  return asset?.agencies.find(({ id }) => id === agencyId) ?? null;
}
