import { readCount } from '../../common/amounts.ts';
import type { NormalizedSubmission } from '../../database/assetDb/submissionsStore.ts';
import { stripDepositphotosPrefix } from '../../database/normalization/assets/originalFilename.ts';
import { getSubmissionMediaType } from '../items/submissionMediaType.ts';
import { type SubmissionStatus, SUBMISSION_STATUS, toCleanText } from '../items/submissionStatus.ts';
import { readKeywords, type SiteItem } from './page.ts';

export interface StatusList {
  key: 'unfinished' | 'pending' | 'rejected' | 'deactivated';
  path: string;
  status: SubmissionStatus;
}

/** Every item that is not online stands on one of these lists. */
export const STATUS_LISTS: readonly StatusList[] = [
  { key: 'unfinished', path: '/files/unfinished.html', status: SUBMISSION_STATUS.NOT_SUBMITTED },
  { key: 'pending', path: '/files/pending.html', status: SUBMISSION_STATUS.PENDING },
  { key: 'rejected', path: '/files/rejected.html', status: SUBMISSION_STATUS.REJECTED },
  { key: 'deactivated', path: '/files/deactivated.html', status: SUBMISSION_STATUS.DEACTIVATED },
];

export const OPEN_STATUSES = STATUS_LISTS.map(({ status }) => status);

export type ListCounts = Record<StatusList['key'], number>;

/** The number of items on each list, which stands behind its name in the menu. `links`: their texts by their paths. */
export function parseMenuCounts(links: Record<string, string>): ListCounts {
  return Object.fromEntries(STATUS_LISTS.map(({ key, path }) => {
    const count = readMenuCount(links[path]);
    if (count === null) throw new Error(`Depositphotos status lists: count for ${key} not found`);
    return [key, count];
  })) as ListCounts;
}

/** Whether any list has items. Until the site has counted them, none seems to. */
export function hasMenuCounts(links: Record<string, string>): boolean {
  return STATUS_LISTS.some(({ path }) => readMenuCount(links[path]));
}

function readMenuCount(text = ''): number | null {
  return readCount(/\d+(?:[.,]\d{3})*\s*$/.exec(text)?.[0] ?? '');
}

/** Takes an item as the site gives it, or the record of a portfolio item. */
export function normalizeItem(
  item: SiteItem & { sourceId?: unknown }, listStatus: SubmissionStatus = 'unknown',
): NormalizedSubmission {
  const sourceId = toCleanText(item.deposit_item_id ?? item.sourceId);
  if (!sourceId) throw new Error('Depositphotos record without id.');
  const fileName = toCleanText(stripDepositphotosPrefix(item.filename_orig));
  const mediaKind = toCleanText(item.type)?.toLowerCase() ?? null;
  return {
    sourceId,
    fileName,
    status: listStatus,
    apiStatus: toCleanText(item.status),
    title: toCleanText(item.title),
    caption: toCleanText(item.description),
    keywords: readKeywords(item.keywords),
    mediaType: getSubmissionMediaType(fileName, mediaKind),
    mediaKind,
    frameSize: Number(item.width) && Number(item.height) ? `${item.width}x${item.height}` : null,
    raw: item,
  };
}
