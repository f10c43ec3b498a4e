import type { RankTrackingAssetEntry } from '../../shared/rankTracking.ts';
import { toText } from '../database/assetDb/helpers.ts';
import type { OwnedAsset } from './portfolioItems.ts';
import type { SearchResultItem } from './searchPage.ts';

type Result = Pick<SearchResultItem, 'assetId' | 'resultUrl'>;

/** Whether the result is the followed item: agencies write letters before and behind their numbers. */
export function assetMatches(
  { assetId, resultUrl }: Result, target: Pick<RankTrackingAssetEntry, 'assetId' | 'sourceId' | 'publicUrl'>,
): boolean {
  const wanted = new Set([...idCandidates(target.assetId), ...idCandidates(target.sourceId)]);
  if (idCandidates(assetId).some(id => wanted.has(id))) return true;
  const path = readPath(target.publicUrl);
  return path !== null && path === readPath(resultUrl);
}

/** Finds the contributor's own item that a result shows. */
export function createOwnItemFinder(items: OwnedAsset[]): (result: Result) => OwnedAsset | undefined {
  const byId = new Map<string, OwnedAsset>();
  const byPath = new Map<string, OwnedAsset>();
  for (const item of items) {
    for (const id of [...idCandidates(item.assetId), ...idCandidates(item.sourceId)]) byId.set(id, item);
    const path = readPath(item.publicUrl);
    if (path !== null) byPath.set(path, item);
  }
  return ({ assetId, resultUrl }) => {
    const id = idCandidates(assetId).find(candidate => byId.has(candidate));
    return id === undefined ? byPath.get(readPath(resultUrl) ?? '') : byId.get(id);
  };
}

/** The whole text first, then the numbers in it that are long enough to be an item's. */
export function idCandidates(value: unknown): string[] {
  const text = toText(value).toLowerCase();
  return [...new Set([text, ...text.match(/\d{5,}/g) ?? []])].filter(Boolean);
}

function readPath(address: string | null): string | null {
  return address !== null && URL.canParse(address) ? new URL(address).pathname : null;
}
