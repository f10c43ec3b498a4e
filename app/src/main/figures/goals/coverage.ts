import type { GoalAgencyCoverage } from '../../../shared/goals.ts';
import { getFiles, NONE, type SalesData } from '../../database/salesData/index.ts';
import { findOnlineKinds } from './files.ts';

/**
 * Which files came to which agency from one day until another. Items without a file name count, too, though nobody can say
 * which items of other agencies they are.
 */
export function agencyCoverageSince(
  data: SalesData, since: number, until: number,
): Pick<GoalAgencyCoverage, 'agencies' | 'fullyCovered'> {
  const { items } = data;
  const { ofItem, count } = getFiles(data);
  const isOnline = findOnlineKinds(items);
  const agencies = data.agencies.map(agencyId => ({ agencyId, files: 0, lateFiles: 0, isKnown: false }));
  const firstUpload = new Int32Array(count).fill(NONE);
  const newAt = new Uint8Array(count);
  const newItems: number[] = [];
  for (let item = 0; item < items.storedCount; item += 1) {
    if (!isOnline[items.kind[item]!]) continue;
    agencies[items.agency[item]!]!.isKnown = true;
    const file = ofItem[item]!;
    const day = items.uploadDay[item]!;
    if (day === NONE) continue;
    if (firstUpload[file] === NONE || day < firstUpload[file]!) firstUpload[file] = day;
    // An agency has a file only once: what it has twice are files of their own.
    if (day < since || day >= until) continue;
    newAt[file]! += 1;
    newItems.push(item);
  }

  for (const item of newItems) {
    const agency = agencies[items.agency[item]!]!;
    agency.files += 1;
    if (firstUpload[ofItem[item]!]! < since) agency.lateFiles += 1;
  }
  const known = agencies.filter(({ isKnown }) => isKnown);
  return {
    agencies: known.map(({ agencyId, files, lateFiles }) => ({ agencyId, files, lateFiles })),
    fullyCovered: known.length === 0 ? 0 : newAt.reduce((total, count) => total + Number(count === known.length), 0),
  };
}
