import type { Database } from 'better-sqlite3';

import type { AgencyId } from '../../../shared/agencies.ts';
import type { RankTrackingAssetEntry } from '../../../shared/rankTracking.ts';
import { toText } from '../../database/assetDb/helpers.ts';
import { createPortfolioItems, type OwnedAsset } from './portfolioItems.ts';

export interface SearchResultItem {
  assetId: string;
  title: string;
  thumbnailUrl: string | null;
  resultUrl: string;
  /** The result names the contributor. */
  ownerMatch: boolean;
}

/** By what a result is recognised. */
type ResultKeys = Pick<SearchResultItem, 'assetId' | 'resultUrl'>;

/** What a search asks of the store. Only the reading thread has the time to go through all items of an agency. */
export function createOwnRecords(db: Database) {
  const { ownedAssets, agencyIdentity } = createPortfolioItems(db);
  return {
    agencyIdentity,
    findOwnItems: (agencyId: AgencyId, results: ResultKeys[]) => matchItems(ownedAssets(agencyId), results),
  };
}

/** Whether the result is the followed item: agencies write letters before and behind their numbers. */
export function assetMatches(
  { assetId, resultUrl }: ResultKeys, target: Pick<RankTrackingAssetEntry, 'assetId' | 'sourceId' | 'publicUrl'>,
): boolean {
  const wanted = new Set([...idCandidates(target.assetId), ...idCandidates(target.sourceId)]);
  if (idCandidates(assetId).some(id => wanted.has(id))) return true;
  const path = readPath(target.publicUrl);
  return path !== null && path === readPath(resultUrl);
}

/** The contributor's own item that each result shows; null for a stranger's. */
export function matchItems(items: OwnedAsset[], results: ResultKeys[]): (OwnedAsset | null)[] {
  const byId = new Map<string, OwnedAsset>();
  const byPath = new Map<string, OwnedAsset>();
  for (const item of items) {
    for (const id of [...idCandidates(item.assetId), ...idCandidates(item.sourceId)]) byId.set(id, item);
    const path = readPath(item.publicUrl);
    if (path !== null) byPath.set(path, item);
  }
  return results.map(({ assetId, resultUrl }) => {
    const id = idCandidates(assetId).find(candidate => byId.has(candidate));
    return (id === undefined ? byPath.get(readPath(resultUrl) ?? '') : byId.get(id)) ?? null;
  });
}

/** The whole text first, then the numbers in it that are long enough to be an item's. */
function idCandidates(value: unknown): string[] {
  const text = toText(value).toLowerCase();
  return [...new Set([text, ...text.match(/\d{5,}/g) ?? []])].filter(Boolean);
}

function readPath(address: string | null): string | null {
  return address !== null && URL.canParse(address) ? new URL(address).pathname : null;
}
