import type {
  RankTracker, RankTrackingAsset, SearchedAgencyId, TrackerSettings, TrackerType,
} from '../../shared/rankTracking.ts';
import { toText } from '../database/assetDb/helpers.ts';
import { takeSearchedAgencies } from '../figures/rankTracking/portfolioItems.ts';

type CleanTracker = Pick<
  RankTracker, 'name' | 'assetQuery' | 'searchPhrase' | 'mediaType' | 'pageDepth' | 'sortOrder'
> & { type: TrackerType; agencies: SearchedAgencyId[] };

const DEFAULT_PAGE_DEPTH = 5;

/** Completes what the user has chosen for a new tracker; throws a sentence for the user when something is missing. */
export function normaliseInput(
  settings: TrackerSettings, resolveAsset: (query: string, agencies: SearchedAgencyId[]) => RankTrackingAsset | null,
): CleanTracker {
  const type = settings.type === 'keyword' ? 'keyword' : 'asset';
  const searchPhrase = toText(settings.searchPhrase);
  if (!searchPhrase) throw new Error('A search phrase is required.');
  const agencies = takeSearchedAgencies(settings.agencies);
  if (agencies.length === 0) throw new Error('Select at least one agency.');
  const assetQuery = type === 'asset' ? toText(settings.assetQuery) : null;
  if (assetQuery === '') throw new Error('An original filename or agency asset ID is required.');
  const asset = assetQuery === null ? null : resolveAsset(assetQuery, agencies);
  if (assetQuery !== null && !asset) throw new Error('No portfolio asset matched that filename or agency ID.');
  return {
    type,
    searchPhrase,
    agencies,
    assetQuery,
    name: toText(settings.name) || asset?.title || searchPhrase,
    mediaType: toText(settings.mediaType) || asset?.mediaType || 'all',
    pageDepth: cleanPageDepth(settings.pageDepth, 50),
    sortOrder: 'relevance',
  };
}

export function cleanPageDepth(value: unknown, most: number): number {
  return Math.min(Math.max(Math.round(Number(value) || DEFAULT_PAGE_DEPTH), 1), most);
}
