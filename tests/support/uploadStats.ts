/*
 * Turns a short list of uploads into a statistics report. The uploads are spread over parallel
 * columns, in which one index stands for the same upload, then grouped and handed to the report
 * builder with the query.
 */
import { createReport } from '../../app/src/main/figures/uploadStats/report.ts';
import { UPLOAD_MEDIA, groupUploads } from '../../app/src/main/figures/uploadStats/uploads.ts';
import { AGENCY_ORDER, type AgencyId } from '../../app/src/shared/agencies.ts';
import { toDayNumber } from '../../app/src/shared/calendar.ts';
import type { AssetKind } from '../../app/src/shared/portfolio.ts';
import type { UploadStatsQuery, UploadStatsReport } from '../../app/src/shared/uploadStats.ts';

export interface Upload {
  /**
   * Must be readable by `toDayNumber`: the `!` skips the check, and an `Int32Array` stores null or
   * undefined as 0.
   */
  day: string;
  agency?: AgencyId;
  media?: AssetKind;
  /** Of each of its sales. */
  sales?: number[];
}

/** The report of these uploads, as of March 2026; without any, that of a fresh install. */
export function createUploadReport(uploads: Upload[] = [], query: UploadStatsQuery = {}): UploadStatsReport {
  // The fixed time keeps results independent of the clock; months count from 0, so 2 is March.
  // Sales of [1.5, 2] give 2 downloads and earnings of 3.5.
  return createReport(today => groupUploads({
    day: Int32Array.from(uploads, ({ day }) => toDayNumber(day)!),
    agency: Int32Array.from(uploads, ({ agency = 'adobe' }) => AGENCY_ORDER.indexOf(agency)),
    media: Int32Array.from(uploads, ({ media = 'Photo' }) => UPLOAD_MEDIA.indexOf(media)),
    downloads: Int32Array.from(uploads, ({ sales = [] }) => sales.length),
    earnings: Float64Array.from(uploads, ({ sales = [] }) => sales.reduce((sum, amount) => sum + amount, 0)),
  }, today), query, Date.UTC(2026, 2, 18));
}
