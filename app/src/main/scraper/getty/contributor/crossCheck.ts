import { DAY_MS } from '../../../../shared/calendar.ts';
import type { RawAssetRecord } from '../../../database/records.ts';

/** How long an accepted item may take until buyers can find it. */
export const GRACE_DAYS = 14;
/** Items that were accepted longer ago lie mostly beyond what can be seen of the public site. */
export const MAX_OVERDUE_AGE_DAYS = 90;

const NAMED_ITEMS = 10;

/** An accepted item that the public site doesn't show yet. */
export interface WaitingItem {
  sourceId: string;
  /** When it was accepted. */
  since: string | null;
}

export interface CrossCheckInput {
  newPublicAssets?: readonly RawAssetRecord[];
  acceptedIds: ReadonlySet<string>;
  waiting: readonly WaitingItem[];
  earliestBatchDate: string | null;
  now: Date;
}

/** Compares what the public site shows with what the contributor's batches have accepted. It only informs. */
export function evaluateCrossCheck({
  newPublicAssets = [], acceptedIds, waiting, earliestBatchDate, now,
}: CrossCheckInput) {
  const earliestTime = Date.parse(earliestBatchDate ?? '');
  const publicNotAccepted = newPublicAssets.flatMap(({ assetId, id, uploadDate, dateSubmitted }) => {
    const sourceId = String(assetId ?? id ?? '').trim();
    // What was uploaded before the first batch has nothing to be compared with.
    const isComparable = Date.parse(String(uploadDate ?? dateSubmitted ?? '')) >= earliestTime;
    return sourceId && isComparable && !acceptedIds.has(sourceId) ? [sourceId] : [];
  });
  const aged = waiting
    .map(({ sourceId, since }) => ({ sourceId, days: Math.floor((now.getTime() - Date.parse(since ?? '')) / DAY_MS) }))
    .filter(({ days }) => days > GRACE_DAYS);
  const overdue = aged.filter(({ days }) => days <= MAX_OVERDUE_AGE_DAYS);
  const warnings: string[] = [];
  if (publicNotAccepted.length > 0) {
    warnings.push(
      `${publicNotAccepted.length} public item(s) are not accepted in any batch: ${listNames(publicNotAccepted)}.`,
    );
  }
  if (overdue.length > 0) {
    const names = listNames(overdue.map(({ sourceId }) => sourceId));
    warnings.push(`${overdue.length} accepted item(s) are still not public after ${GRACE_DAYS} days: ${names}.`);
  }
  return {
    publicNotAccepted, overdue, unverifiedCount: aged.length - overdue.length, waitingCount: waiting.length, warnings,
  };
}

function listNames(ids: string[]): string {
  return [...ids.slice(0, NAMED_ITEMS), ...(ids.length > NAMED_ITEMS ? ['...'] : [])].join(', ');
}
