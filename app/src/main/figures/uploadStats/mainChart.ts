/*
 * Counts uploads by agency along a row of days, weeks or months that ends today. The period fixes
 * the bucket and the first day, each batch in range is added to the count of its agency and
 * bucket, and the summary covers the same batches. Buckets without uploads keep a point of 0.
 */
import { AGENCY_NAMES, AGENCY_ORDER } from '../../../shared/agencies.ts';
import { getFirstDay, toDayText, toMonth, toMonthKey } from '../../../shared/calendar.ts';
import { UPLOAD_PERIODS, type UploadMainChart, type UploadStatsQuery } from '../../../shared/uploadStats.ts';
import { pick } from '../../common/sanitizing.ts';
import { NONE } from '../../database/salesData/index.ts';
import { pickAgency } from './query.ts';
import { summarizeGroups } from './summaries.ts';
import type { Uploads } from './uploads.ts';

/**
 * The start is in days since 1970 and may lie in the middle of its bucket.
 */
interface Range {
  bucket: UploadMainChart['bucket'];
  start: number;
}

/** Buckets are numbers that follow each other. Weeks begin on Monday, and 1970 began on a Thursday. */
const BUCKETS = {
  day: { numberOf: (day: number) => day, toKey: toDayText },
  week: { numberOf: (day: number) => Math.floor((day + 3) / 7), toKey: (week: number) => toDayText(week * 7 - 3) },
  month: { numberOf: toMonth, toKey: toMonthKey },
};

/** The uploads up to today, by agency and day, week or month. */
export function mainChart(uploads: Uploads, query: UploadStatsQuery, today: number): UploadMainChart {
  const period = pick(UPLOAD_PERIODS, query.period, '12m');
  const { agency, isWanted } = pickAgency(uploads, query.agency);
  const { bucket, start } = rangeForPeriod(period, uploads, today);
  // Cuts by day and not by bucket, so the first week or month may be counted only in part. The
  // upper bound is needed because uploads can be dated up to 366 days ahead.
  const isInRange = (batch: number) =>
    uploads.day[batch]! >= start && uploads.day[batch]! <= today && isWanted(batch);

  // In weeks, day 4, Monday 5 January 1970, gets the number (4 + 3) / 7 = 1, and 1 * 7 - 3 leads
  // back to day 4.
  const { numberOf, toKey } = BUCKETS[bucket];
  const first = numberOf(start);
  const keys = Array.from({ length: numberOf(today) - first + 1 }, (_, index) => toKey(first + index));
  // One row per agency in the order of AGENCY_ORDER, since a batch holds its agency as a place in
  // that list.
  const counts = AGENCY_ORDER.map(() => new Int32Array(keys.length));
  for (let batch = 0; batch < uploads.count; batch += 1) {
    if (!isInRange(batch)) continue;
    counts[uploads.agency[batch]!]![numberOf(uploads.day[batch]!) - first]! += uploads.uploaded[batch]!;
  }
  return {
    period,
    agency,
    bucket,
    start: toDayText(start),
    end: toDayText(today),
    series: AGENCY_ORDER.filter(id => agency === 'all' || agency === id).map(id => ({
      id,
      name: AGENCY_NAMES[id],
      points: keys.map((key, index) => ({ key, value: counts[AGENCY_ORDER.indexOf(id)]![index]! })),
    })),
    summary: summarizeGroups(uploads, 1, batch => (isInRange(batch) ? 0 : NONE))[0]!,
  };
}

/** "All" begins with the first upload to any agency, so that the charts of two agencies can be compared. */
function rangeForPeriod(period: UploadMainChart['period'], { day }: Uploads, today: number): Range {
  const month = toMonth(today);
  // Today is one of the 30 days, hence 29.
  if (period === '30d') return { bucket: 'day', start: today - 29 };
  if (period === '3m') return { bucket: 'week', start: today - 89 };
  if (period === '12m') return { bucket: 'month', start: getFirstDay(month - 11) };
  // Batches come oldest first, so the first one has the earliest day.
  const earliest = day[0] ?? Infinity;
  return { bucket: 'month', start: earliest > today ? getFirstDay(month) : earliest };
}
