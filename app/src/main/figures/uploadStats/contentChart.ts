/*
 * Groups the uploads of a span of days by month, and by month and media type, and gives each group
 * the chosen metric. `findRange` settles the days, `monthOf` assigns each batch to a month or to
 * `NONE`, and `summarizeGroups` adds up both groupings. `contentMetricValue` then withholds
 * figures that rest on too few uploads.
 */
import {
  getFirstDay, getYear, readChosenDay, toDayNumber, toDayText, toMonth, toMonthKey,
} from '../../../shared/calendar.ts';
import type { AssetKind } from '../../../shared/portfolio.ts';
import {
  UPLOAD_CONTENT_PERIODS, UPLOAD_METRICS, type UploadContentChart, type UploadMetric, type UploadMetricSummary,
  type UploadMetricValue, type UploadStatsQuery,
} from '../../../shared/uploadStats.ts';
import { pick } from '../../common/sanitizing.ts';
import { NONE } from '../../database/salesData/index.ts';
import { pickAgency } from './query.ts';
import { summarizeGroups } from './summaries.ts';
import { UPLOAD_MEDIA, type Uploads } from './uploads.ts';

/** Of fewer uploads, one that sold or didn't would make most of the percentage. */
export const MIN_UPLOADS_FOR_PERCENTAGE = 10;

/** The uploads of each month by what they are, and how each month's uploads have sold since. */
export function contentChart(uploads: Uploads, query: UploadStatsQuery, today: number): UploadContentChart {
  const metric = pick(UPLOAD_METRICS, query.contentMetric, 'soldPercent');
  const period = pick(UPLOAD_CONTENT_PERIODS, query.contentPeriod, 'year');
  const { agency, isWanted } = pickAgency(uploads, query.contentAgency);
  // The first upload is passed as a function because only the period `all` needs the search. It
  // takes the first wanted batch, which relies on batches being sorted by day.
  const [start, end] = findRange(period, query, today, () => uploads.day.find((_, batch) => isWanted(batch)) ?? today);
  const firstMonth = toMonth(start);
  // Both ends count: November to February gives 4, as month numbers run on across the new year.
  const monthCount = toMonth(end) - firstMonth + 1;
  const monthOf = (batch: number) => {
    const day = uploads.day[batch]!;
    // Compares days and not months, since a chosen range can begin or end within a month.
    return day >= start && day <= end && isWanted(batch) ? toMonth(day) - firstMonth : NONE;
  };

  const months = summarizeGroups(uploads, monthCount, monthOf);
  // Month and type are folded into one group number. With four types, type 1 of month 2 is group 2
  // * 4 + 1 = 9, and `byType` below reads it back by the same formula.
  const types = summarizeGroups(uploads, monthCount * UPLOAD_MEDIA.length, batch => {
    const month = monthOf(batch);
    return month === NONE ? NONE : month * UPLOAD_MEDIA.length + uploads.media[batch]!;
  });
  const rate = (summary: UploadMetricSummary) => ({ ...summary, metricValue: contentMetricValue(summary, metric) });
  return {
    agency,
    metric,
    period,
    minimumUploadsForPercentage: MIN_UPLOADS_FOR_PERCENTAGE,
    start: toDayText(start),
    end: toDayText(end),
    periods: months.map((summary, month) => ({
      key: toMonthKey(firstMonth + month),
      total: summary.uploaded,
      summary,
      metricValue: contentMetricValue(summary, metric),
      byType: Object.fromEntries(UPLOAD_MEDIA.map((type, place) =>
        [type, rate(types[month * UPLOAD_MEDIA.length + place]!)])) as Record<AssetKind, ReturnType<typeof rate>>,
    })),
    mediaTypes: UPLOAD_MEDIA,
  };
}

/**
 * Null means too little to tell, unlike a real 0: nine uploads have no `soldPercent`, but they do
 * have the other metrics, which need just one.
 */
export function contentMetricValue(summary: UploadMetricSummary, metric: UploadMetric): UploadMetricValue {
  const enough = metric === 'soldPercent' ? MIN_UPLOADS_FOR_PERCENTAGE : 1;
  return summary.uploaded < enough ? null : summary[metric];
}

function findRange(
  period: UploadContentChart['period'], { contentFrom, contentTo }: UploadStatsQuery, today: number,
  getFirstUpload: () => number,
): [start: number, end: number] {
  // An upload dated after today would otherwise put the start behind the end.
  if (period === 'all') return [getFirstDay(toMonth(Math.min(getFirstUpload(), today))), today];
  const newYear = getFirstDay(getYear(toMonth(today)) * 12);
  if (period === 'year') return [newYear, today];
  const readDay = (value: unknown) => toDayNumber(readChosenDay(value, new Date(toDayText(today))));
  const start = readDay(contentFrom) ?? newYear;
  const end = readDay(contentTo) ?? today;
  // Puts the days in order, also when one was filled in: only a `contentTo` of last November gives
  // that day up to this New Year's Day.
  return [Math.min(start, end), Math.max(start, end)];
}
