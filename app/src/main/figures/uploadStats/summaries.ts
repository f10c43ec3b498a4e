import type { UploadMetricSummary } from '../../../shared/uploadStats.ts';
import { NONE } from '../../database/salesData/index.ts';
import type { Uploads } from './uploads.ts';

/** Sums up the uploads of each group. `getGroup` tells the group of a batch, or `NONE`. */
export function summarizeGroups(
  uploads: Uploads, groupCount: number, getGroup: (batch: number) => number,
): UploadMetricSummary[] {
  const groupOf = uploads.day.map((_, batch) => getGroup(batch));
  const sums = Array.from({ length: groupCount }, () => ({ uploaded: 0, sold: 0, downloads: 0, earnings: 0 }));
  groupOf.forEach((group, batch) => {
    if (group === NONE) return;
    const sum = sums[group]!;
    sum.uploaded += uploads.uploaded[batch]!;
    sum.sold += uploads.sold[batch]!;
    sum.downloads += uploads.downloads[batch]!;
    sum.earnings += uploads.earnings[batch]!;
  });
  const medians = findMedians(uploads.soldItems, groupOf, Int32Array.from(sums, ({ sold }) => sold));
  return sums.map(({ uploaded, sold, downloads, earnings }, group) => ({
    uploaded,
    sold,
    soldPercent: (sold / (uploaded || 1)) * 100,
    downloads,
    downloadsPerUpload: downloads / (uploaded || 1),
    earnings,
    earningsPerUpload: earnings / (uploaded || 1),
    medianDailyEarningsPerSoldAsset: sold === 0 ? null : medians[group]!,
  }));
}

/** Items come by what they earn a day: the middle one of a group, or the mean of the two, is its median. */
function findMedians({ batch, dailyEarnings }: Uploads['soldItems'], groupOf: Int32Array, sizes: Int32Array): Float64Array {
  const medians = new Float64Array(sizes.length);
  const passed = new Int32Array(sizes.length);
  for (let item = 0; item < batch.length; item += 1) {
    const group = groupOf[batch[item]!]!;
    if (group === NONE) continue;
    const place = passed[group]!;
    passed[group] = place + 1;
    if (place === (sizes[group]! - 1) >> 1) medians[group]! += dailyEarnings[item]! / 2;
    if (place === sizes[group]! >> 1) medians[group]! += dailyEarnings[item]! / 2;
  }
  return medians;
}
