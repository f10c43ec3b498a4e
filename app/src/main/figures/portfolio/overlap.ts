/*
 * Counts which agencies hold the same files, and how many files each agency reports but has not
 * stored. The files are first grouped by their exact set of agencies, and all figures on shared
 * files are then sums over these few groups instead of new passes over the items. Items whose name
 * does not identify a file are counted as stored but belong to no group.
 */
import { AGENCY_NAMES, AGENCY_ORDER, type AgencyId } from '../../../shared/agencies.ts';
import type { OverlapAgency, PortfolioOverlap } from '../../../shared/portfolio.ts';
import type { PortfolioFiles } from './portfolioFiles.ts';

/** How many files are at which agencies together. */
interface Holding {
  agencies: AgencyId[];
  files: number;
}

/** Finds out which agencies have the same files. `reported` is what each agency says that it has. */
export function buildOverlap(
  portfolio: PortfolioFiles, reported: Partial<Record<AgencyId, number | null>>,
): PortfolioOverlap {
  const stored = countItems(portfolio, () => true);
  const holdings = countHoldings(portfolio);
  const count = (isWanted: (holding: Holding) => boolean) =>
    holdings.filter(isWanted).reduce((sum, { files }) => sum + files, 0);

  const agencies = AGENCY_ORDER.map((id, place): OverlapAgency => {
    const matchable = count(({ agencies: holders }) => holders.includes(id));
    // Exclusive means that no other agency has the file in this store. It has nothing to do with
    // the exclusive flag of a record.
    const exclusive = count(({ agencies: holders }) => holders.length === 1 && holders[0] === id);
    const countWith = (partner: AgencyId) =>
      count(({ agencies: holders }) => holders.includes(id) && holders.includes(partner));
    const partners = AGENCY_ORDER.filter(partner => partner !== id)
      .map(partner => [partner, countWith(partner)] as const)
      .filter(([, files]) => files > 0);
    // An agency without a report stays null, so its missing files are unknown and not 0. With 3
    // reported and 1 stored, 2 are missing.
    const total = reported[id] ?? null;
    return {
      id,
      name: AGENCY_NAMES[id],
      stored: stored[place]!,
      matchable,
      unmatched: Math.max(0, stored[place]! - matchable),
      exclusive,
      shared: matchable - exclusive,
      partners: Object.fromEntries(partners),
      reported: total,
      missingFromDatabase: total === null ? null : Math.max(0, total - stored[place]!),
    };
  });
  return {
    matchableUniqueAssets: count(() => true),
    unmatchedAssetRecords: agencies.reduce((sum, { unmatched }) => sum + unmatched, 0),
    coverage: {
      one: count(({ agencies: holders }) => holders.length === 1),
      two: count(({ agencies: holders }) => holders.length === 2),
      three: count(({ agencies: holders }) => holders.length === 3),
      four: count(({ agencies: holders }) => holders.length >= 4),
    },
    agencies,
  };
}

/** How many wanted items each agency has, in the order of the agencies. */
export function countItems({ items, agency }: PortfolioFiles, isWanted: (item: number) => boolean): number[] {
  const counts = AGENCY_ORDER.map(() => 0);
  for (const item of items) if (isWanted(item)) counts[agency[item]!]! += 1;
  return counts;
}

/** Six agencies can have a file together in 63 ways: each is a number with a bit for every agency. */
function countHoldings({ items, agency, count, ofItem, hasKey }: PortfolioFiles): Holding[] {
  const holders = new Uint8Array(count);
  // A file at the agencies in places 0, 1 and 4 gets 1 + 2 + 16 = 19. A byte has room for eight
  // agencies; the bit of a ninth would be lost.
  for (const item of items) if (hasKey(item)) holders[ofItem[item]!]! |= 1 << agency[item]!;
  const files = new Int32Array(1 << AGENCY_ORDER.length);
  for (const bits of holders) files[bits]! += 1;
  // The index is the set of agencies itself. Slot 0 counts files that no wanted item with a key
  // belongs to, so `slice` drops it.
  return Array.from(files, (number, bits) => ({
    agencies: AGENCY_ORDER.filter((_, place) => bits & (1 << place)),
    files: number,
  })).slice(1);
}
