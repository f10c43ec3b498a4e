import type { Database } from 'better-sqlite3';

import { isStructure, parseJson, type RawRecord, toText } from '../../../database/assetDb/helpers.ts';
import { readInSlices } from '../../../database/assetDb/slices.ts';
import type { SubmissionRow } from '../../../database/assetDb/submissionsStore.ts';
import { inTransaction } from '../../../database/assetDb/transaction.ts';
import { MEDIA_KIND } from '../submissionModel.ts';
import { clipLengthToSeconds, readKeywords } from './promoteAccepted.ts';

/** Where an item's record can have the name of its file. */
const FILENAME_KEYS = ['originalFilename', 'originalName', 'earningsAlternateAssetNumber', 'objectName'];

const SUBMISSION_COLUMNS = [
  'file_name', 'keywords_json', 'caption', 'media_kind', 'clip_length', 'frame_rate', 'batch_id', 'batch_name',
  'contribution_id',
] as const;

// A cross join keeps the order of the tables: slices are made of assets.
const ACCEPTED_ASSETS = `
  SELECT assets.id, assets.raw_json, ${SUBMISSION_COLUMNS.map(column => `submissions.${column}`).join(', ')}
  FROM assets CROSS JOIN agency_submissions submissions
    ON submissions.agency_id = assets.agency_id AND submissions.source_id = assets.source_id
  WHERE assets.agency_id = 'getty' AND submissions.status = 'accepted' AND assets.id > @after
  ORDER BY assets.id LIMIT @limit`;

type SubmissionFacts = Pick<SubmissionRow, (typeof SUBMISSION_COLUMNS)[number]>;

/** What the submission knows and the public record lacks; null when that is nothing. */
export function buildEnrichmentPatch(raw: RawRecord, row: SubmissionFacts): RawRecord | null {
  const patch: RawRecord = {};
  if (!FILENAME_KEYS.some(key => toText(raw[key])) && toText(row.file_name)) patch.originalFilename = row.file_name;
  const keywords = readKeywords(row);
  if (!(Array.isArray(raw.keywords) && raw.keywords.length > 0) && keywords.length > 0) patch.keywords = keywords;
  if (!toText(raw.caption) && toText(row.caption)) patch.caption = row.caption;
  if (!toText(raw.clipLength) && row.media_kind === MEDIA_KIND.VIDEO) {
    const seconds = clipLengthToSeconds(row.clip_length, row.frame_rate);
    if (seconds !== null) patch.clipLength = seconds;
  }
  if (Object.keys(patch).length === 0) return null;
  const { batch_id: batchId, batch_name: batchName, contribution_id: contributionId } = row;
  return { ...patch, espEnriched: { batchId, batchName, contributionId } };
}

/** Public records have neither the file's name nor keywords: they come from the accepted submissions. */
export async function enrichAssetsFromSubmissions(db: Database) {
  /** `fields` tells how many items got each of them. */
  const summary = { checked: 0, enriched: 0, fields: {} as Record<string, number> };
  // Without a version, the normaliser reads the row again.
  const update = db.prepare('UPDATE assets SET raw_json = ?, normalization_version = NULL WHERE id = ?');
  type Row = SubmissionFacts & { id: number; raw_json: string };
  for await (const rows of readInSlices<Row>(db, ACCEPTED_ASSETS)) {
    inTransaction(db, () => {
      for (const row of rows) {
        const raw = parseJson(row.raw_json);
        if (!isStructure(raw) || raw.espOnly === true) continue;
        summary.checked += 1;
        const patch = buildEnrichmentPatch(raw, row);
        if (!patch) continue;
        update.run(JSON.stringify({ ...raw, ...patch }), row.id);
        const { espEnriched: _, ...fields } = patch;
        summary.enriched += 1;
        for (const field of Object.keys(fields)) summary.fields[field] = (summary.fields[field] ?? 0) + 1;
      }
    });
  }
  return summary;
}
