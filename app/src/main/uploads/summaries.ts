/*
 * Sums up uploads by group in one pass and finds the medians in a second. Both passes rely on the
 * order of `Uploads`: an index below `soldCount` means sold, and the sold ones rise by daily
 * earnings. The first pass notes the group of each sold upload, so that the second needn't ask
 * `getGroup` again.
 */
import type { UploadMetricSummary } from '../../shared/uploadStats.ts';
import { NONE } from '../database/salesData/index.ts';
import type { Uploads } from './uploads.ts';

/** Sums up the uploads of each group. `getGroup` tells an upload's group, or `NONE`. */
export function summarizeGroups(
  uploads: Uploads, groupCount: number, getGroup: (upload: number) => number,
): UploadMetricSummary[] {
  const groups = new Int32Array(uploads.soldCount);
  const uploaded = new Int32Array(groupCount);
  const sold = new Int32Array(groupCount);
  const downloads = new Float64Array(groupCount);
  const earnings = new Float64Array(groupCount);
  for (let upload = 0; upload < uploads.count; upload += 1) {
    const group = getGroup(upload);
    // Stored before `NONE` is skipped: otherwise the entry would stay 0, and the median pass would
    // count the upload in group 0.
    if (upload < uploads.soldCount) groups[upload] = group;
    if (group === NONE) continue;
    uploaded[group]! += 1;
    if (upload >= uploads.soldCount) continue;
    sold[group]! += 1;
    downloads[group]! += uploads.downloads[upload]!;
    earnings[group]! += uploads.earnings[upload]!;
  }
  const medians = findMedians(uploads, groups, sold);
  // An empty group is divided by 1 instead of 0 and so gets zeros, not NaN.
  return Array.from(uploaded, (count, group) => ({
    uploaded: count,
    sold: sold[group]!,
    soldPercent: (sold[group]! / (count || 1)) * 100,
    downloads: downloads[group]!,
    downloadsPerUpload: downloads[group]! / (count || 1),
    earnings: earnings[group]!,
    earningsPerUpload: earnings[group]! / (count || 1),
    medianDailyEarningsPerSoldAsset: sold[group] === 0 ? null : medians[group]!,
  }));
}

/** Sold uploads come by what they earn a day: the middle one of a group, or the mean of the two, is its median. */
function findMedians({ soldCount, dailyEarnings }: Uploads, groups: Int32Array, sizes: Int32Array): Float64Array {
  const medians = new Float64Array(sizes.length);
  const passed = new Int32Array(sizes.length);
  for (let upload = 0; upload < soldCount; upload += 1) {
    const group = groups[upload]!;
    if (group === NONE) continue;
    const place = passed[group]!;
    passed[group] = place + 1;
    // Of 4 uploads, those at places 1 and 2 each add half their value, which makes the mean. Of 5,
    // both conditions hold at place 2, and its two halves add up to the whole value.
    if (place === (sizes[group]! - 1) >> 1) medians[group]! += dailyEarnings[upload]! / 2;
    if (place === sizes[group]! >> 1) medians[group]! += dailyEarnings[upload]! / 2;
  }
  return medians;
}
