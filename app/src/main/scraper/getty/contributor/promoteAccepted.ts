import type { Database } from 'better-sqlite3';

import { getStoredIds } from '../../../database/assetDb/assetsStore.ts';
import { parseJson } from '../../../database/assetDb/helpers.ts';
import { readInSlices } from '../../../database/assetDb/slices.ts';
import type { SubmissionRow } from '../../../database/assetDb/submissionsStore.ts';
import type { RawAssetRecord } from '../../../database/records.ts';
import { MEDIA_KIND } from '../submissionModel.ts';
import type { WaitingItem } from './crossCheck.ts';

/**
 * Buyers find an accepted item only days later. Until then it stands in the portfolio as its batch describes it, marked
 * as `espOnly`; the record of the public site takes its place.
 */

const ACCEPTED_SUBMISSIONS = `
  SELECT * FROM agency_submissions
  WHERE agency_id = 'getty' AND status = 'accepted' AND id > @after ORDER BY id LIMIT @limit`;

const ESP_ONLY_ASSETS = `
  SELECT assets.id, assets.source_id, instr(assets.raw_json, '"espOnly":true') > 0 AS is_esp_only,
    COALESCE(submissions.published_at, submissions.status_changed_at, submissions.first_seen_at) AS accepted_since
  FROM assets LEFT JOIN agency_submissions submissions
    ON submissions.agency_id = assets.agency_id AND submissions.source_id = assets.source_id
    AND submissions.status = 'accepted'
  WHERE assets.agency_id = 'getty' AND assets.id > @after ORDER BY assets.id LIMIT @limit`;

/** Seconds of a timecode with hours, minutes, seconds and perhaps frames; null when it is none. */
export function clipLengthToSeconds(clipLength: unknown, frameRate: unknown): number | null {
  const match = /^(\d+):(\d\d):(\d\d)(?::(\d+))?$/.exec(String(clipLength ?? '').trim());
  if (!match) return null;
  const [hours = 0, minutes = 0, seconds = 0, frames = 0] = match.slice(1).map(part => Number(part ?? 0));
  const rate = Number(frameRate);
  const rest = Number.isFinite(rate) && rate > 0 ? frames / rate : 0;
  return Math.round((hours * 3600 + minutes * 60 + seconds + rest) * 100) / 100;
}

/** The portfolio item as its batch describes it. */
export function buildAssetFromSubmission(row: SubmissionRow): RawAssetRecord {
  const isVideo = row.media_kind === MEDIA_KIND.VIDEO;
  const uploadDate = row.submitted_at ?? row.created_at_source;
  return {
    id: row.source_id,
    assetId: row.source_id,
    originalFilename: row.file_name,
    title: row.title,
    caption: row.caption,
    keywords: readKeywords(row),
    assetType: isVideo ? 'film' : 'image',
    mediaType: isVideo ? 'Film' : row.media_kind === MEDIA_KIND.ILLUSTRATION ? 'Illustration' : 'Photography',
    editorialOnly: row.media_kind === MEDIA_KIND.EDITORIAL_PHOTO,
    clipLength: isVideo ? clipLengthToSeconds(row.clip_length, row.frame_rate) : null,
    uploadDate,
    dateSubmitted: uploadDate?.slice(0, 10) ?? null,
    // Only the public site tells whether an item is offline.
    isOffline: null,
    espOnly: true,
    espContributionId: row.contribution_id,
    espBatchId: row.batch_id,
    espBatchName: row.batch_name,
    espPublishedAt: row.published_at,
  };
}

/** The accepted items that the portfolio lacks, in slices. One without a number at the agency has to wait for it. */
export async function* getAssetsToPromote(db: Database): AsyncGenerator<RawAssetRecord[]> {
  const storedIds = getStoredIds('getty');
  for await (const rows of readInSlices<SubmissionRow>(db, ACCEPTED_SUBMISSIONS)) {
    const missing = rows.filter(({ source_id: sourceId }) => {
      return !sourceId.startsWith('contribution:') && !storedIds.has(sourceId.trim());
    });
    if (missing.length > 0) yield missing.map(buildAssetFromSubmission);
  }
}

/** The items whose public record is still to be found. */
export async function getEspOnlyAssets(db: Database): Promise<WaitingItem[]> {
  const waiting: WaitingItem[] = [];
  type Row = { id: number; source_id: string; is_esp_only: number; accepted_since: string | null };
  for await (const rows of readInSlices<Row>(db, ESP_ONLY_ASSETS)) {
    for (const { source_id: sourceId, is_esp_only: isEspOnly, accepted_since: since } of rows) {
      if (isEspOnly === 1) waiting.push({ sourceId: sourceId.trim(), since });
    }
  }
  return waiting;
}

export function readKeywords({ keywords_json: json }: Pick<SubmissionRow, 'keywords_json'>): unknown[] {
  const keywords = parseJson(json);
  return Array.isArray(keywords) ? keywords : [];
}
