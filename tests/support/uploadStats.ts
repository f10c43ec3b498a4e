import { toDayNumber } from '../../app/src/main/calendar.ts';
import { AGENCY_ORDER } from '../../app/src/main/portfolio/values.ts';
import { createReport } from '../../app/src/main/uploads/report.ts';
import { UPLOAD_MEDIA } from '../../app/src/main/uploads/uploads.ts';
import type { AgencyId } from '../../app/src/shared/agencies.ts';
import type { AssetKind } from '../../app/src/shared/portfolio.ts';
import type { UploadStatsQuery, UploadStatsReport } from '../../app/src/shared/uploadStats.ts';

export interface Upload {
  day: string;
  agency?: AgencyId;
  media?: AssetKind;
  /** Of each of its sales. */
  sales?: number[];
}

/** The report of these uploads, as of March 2026; without any, that of a fresh install. */
export function createUploadReport(uploads: Upload[] = [], query: UploadStatsQuery = {}): UploadStatsReport {
  return createReport(today => {
    const rows = uploads.map(({ day, agency = 'adobe', media = 'Photo', sales = [] }) => {
      const earnings = sales.reduce((sum, amount) => sum + amount, 0);
      const date = toDayNumber(day)!;
      return { date, agency, media, downloads: sales.length, earnings, daily: earnings / Math.max(today - date, 1) };
    });
    const sold = rows.filter(({ downloads }) => downloads > 0).sort((one, other) => one.daily - other.daily);
    const all = [...sold, ...rows.filter(({ downloads }) => downloads === 0)];
    return {
      count: all.length,
      soldCount: sold.length,
      day: Int32Array.from(all, ({ date }) => date),
      agency: Uint8Array.from(all, ({ agency }) => AGENCY_ORDER.indexOf(agency)),
      media: Uint8Array.from(all, ({ media }) => UPLOAD_MEDIA.indexOf(media)),
      downloads: Int32Array.from(all, ({ downloads }) => downloads),
      earnings: Float64Array.from(all, ({ earnings }) => earnings),
      dailyEarnings: Float64Array.from(sold, ({ daily }) => daily),
    };
  }, query, Date.UTC(2026, 2, 18));
}
