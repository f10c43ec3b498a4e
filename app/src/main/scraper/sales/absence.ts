import type { Sale, StoredSale } from '../../database/records.ts';

/** How much an answer shows of a day or statement: all, or some. `end`: its list ends there, and no later answer tells more. */
export type View = 'whole' | 'end' | 'part';

/** What an answer tells of a stored sale that it doesn't show. */
interface Absence {
  view: View;
  /** The new sale that has taken its place. */
  successor: Sale | undefined;
  /** Its day or statement has new sales, whatever they are. */
  hasNewSales: boolean;
  /** The site still has the statements of its contract. */
  isOffered: boolean;
  /** The site was asked only for what it may have kept back. */
  looksBack: boolean;
}

/**
 * What becomes of a stored sale that an answer doesn't show:
 * - `renamed`: the site shows it under another name.
 * - `replaced`: another has its place.
 * - `missing`: it should be there. It goes when it stays away.
 * - `gone`: it has stayed away.
 * - `hidden`: another may have its place, or it stands in the part that isn't shown.
 * - `unlisted`: it should be there, but can be one of those that the site counts and doesn't list.
 * - `unproven`: it should be there, but who looks back can't tell that it is missing.
 * - `dropped`: the site no longer tells of it. It stays, and is not missing after all.
 * - `kept`: the answer says nothing of it.
 */
export type Fate = 'renamed' | 'replaced' | 'missing' | 'gone' | 'hidden' | 'unlisted' | 'unproven' | 'dropped' | 'kept';

/** Whether what is `missing` has gone, only the other sales tell. */
export function judgeAbsence(
  sale: Pick<StoredSale, 'file' | 'identity' | 'isOutOfOrder' | 'missingSince'>,
  { view, successor, hasNewSales, isOffered, looksBack }: Absence,
): Fate {
  if (successor && isSame(sale, successor)) return 'renamed';
  if (view === 'part') return successor && !sale.missingSince ? 'hidden' : 'kept';
  if (successor) return 'replaced';
  if (view === 'end') return sale.missingSince ? 'dropped' : 'kept';
  // Where a site tells no more than the day of a sale, one that lacked its file is any new one.
  if (!sale.file && sale.identity === null && hasNewSales) return 'replaced';
  if (sale.isOutOfOrder) return 'kept';
  if (!isOffered) return 'dropped';
  return looksBack && !hasNewSales ? 'unproven' : 'missing';
}

/** Whatever the site calls them. */
export function isSame({ identity }: Pick<Sale, 'identity'>, other: Sale): boolean {
  return identity !== null && identity === other.identity;
}
