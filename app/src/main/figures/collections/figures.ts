import type { Database } from 'better-sqlite3';
import { AGENCY_NAMES, AGENCY_ORDER, type AgencyId } from '../../../shared/agencies.ts';
import { toDayNumber, toDayText } from '../../../shared/calendar.ts';
import type { CollectionCosts, CollectionEffort, CollectionProject } from '../../../shared/collections.ts';
import { round } from '../../common/numbers.ts';
import { NONE, type SalesData } from '../../database/salesData/index.ts';
import { getCollectedFiles } from './files.ts';
import { getFileSales } from './fileSales.ts';

/** A collection as it is stored. */
export interface StoredCollection {
  id: number;
  name: string;
  description: string;
  projectType: string;
  coverAssetKey: string | null;
  shootDate: string | null;
  targetMarket: string;
  effort: CollectionEffort;
  createdAt: string;
  updatedAt: string;
  /** In the order in which they were chosen. */
  assetKeys: string[];
}

interface Totals {
  earnings: number;
  downloads: number;
  byAgency: Map<AgencyId, number>;
  monthly: CollectionProject['monthly'];
  firstSale: string | null;
  lastSale: string | null;
}

/**
 * What the files have brought, and how that compares with what they cost. Both are whole cents: in binary fractions, earnings
 * of 33.30 and 66.60 would stay below costs of 99.90.
 */
export function calculate(
  db: Database, data: SalesData, { effort, assetKeys: _, ...project }: StoredCollection, files: readonly number[],
): Omit<CollectionProject, 'coverThumbnailUrl'> {
  const listed = getCollectedFiles(db, data);
  const { earnings, downloads, byAgency, monthly, firstSale, lastSale } = addSales(db, data, files);
  const costs = calculateCosts(effort);
  const investment = costs.totalInvestment;
  const profit = earnings - investment;
  const videos = files.filter(file => listed.isVideo[file]).length;
  const agencies = AGENCY_ORDER.filter((_id, place) => files.some(file => listed.agencies[file]! & (1 << place)));
  return {
    ...project,
    assetCount: files.length,
    agencyListingCount: countListings(listed.agencies, files),
    agencies,
    media: { image: files.length - videos, video: videos },
    earnings,
    downloads,
    profit,
    roi: investment > 0 ? (profit / investment) * 100 : null,
    breakEvenProgress: investment > 0 ? (earnings / investment) * 100 : null,
    ...findBreakEven(monthly, investment, project.shootDate ?? findFirstUpload(listed.uploadDay, files)),
    earningsPerAsset: files.length > 0 ? earnings / files.length : 0,
    profitPerHour: costs.hours > 0 ? profit / costs.hours : null,
    firstSale,
    lastSale,
    costs,
    monthly,
    // An agency that no longer has any of the files still shows what they earned there: the parts add up to all earnings.
    agencyEarnings: AGENCY_ORDER.filter(id => agencies.includes(id) || byAgency.has(id))
      .map(id => ({ id, name: AGENCY_NAMES[id], earnings: byAgency.get(id) ?? 0 })),
  };
}

/** The days on which the first and the last of the files was sold. A refund or a correction is no sale. */
export function findSaleDays(
  db: Database, data: SalesData, files: readonly number[],
): Pick<Totals, 'firstSale' | 'lastSale'> {
  const { day } = data.sales;
  const { getDownloads } = getFileSales(db, data);
  // Those of a file are in the order of their days.
  const days = files.flatMap(file => {
    const dated = getDownloads(file).filter(sale => day[sale] !== NONE);
    return dated.length > 0 ? [day[dated[0]!]!, day[dated.at(-1)!]!] : [];
  }).sort((one, other) => one - other);
  return { firstSale: days.length > 0 ? toDayText(days[0]!) : null, lastSale: days.length > 0 ? toDayText(days.at(-1)!) : null };
}

function calculateCosts(effort: CollectionEffort): CollectionCosts {
  const hours = effort.shootingHours + effort.editingHours + effort.metadataHours;
  const directCost = effort.fieldCosts + effort.modelCosts + effort.otherCosts;
  const timeCost = hours * effort.hourlyRate;
  return { ...effort, hours, directCost, timeCost, totalInvestment: round(directCost + timeCost) };
}

function addSales(db: Database, data: SalesData, files: readonly number[]): Totals {
  const { day, amount, agency } = data.sales;
  const { getSales, getDownloads } = getFileSales(db, data);
  const byDay = new Map<number, number>();
  const byAgency = new Map<AgencyId, number>();
  let earnings = 0;
  let downloads = 0;
  for (const file of files) {
    downloads += getDownloads(file).length;
    for (const sale of getSales(file)) {
      const id = data.agencies[agency[sale]!] as AgencyId;
      earnings += amount[sale]!;
      byDay.set(day[sale]!, (byDay.get(day[sale]!) ?? 0) + amount[sale]!);
      byAgency.set(id, (byAgency.get(id) ?? 0) + amount[sale]!);
    }
  }
  byDay.delete(NONE);
  const days = [...byDay].sort(([one], [other]) => one - other);
  return {
    earnings: round(earnings),
    downloads,
    byAgency,
    monthly: addMonths(days),
    ...findSaleDays(db, data, files),
  };
}

/** A day belongs to the month that its agency names, wherever this computer stands. */
function addMonths(days: readonly [day: number, amount: number][]): CollectionProject['monthly'] {
  const monthly: CollectionProject['monthly'] = [];
  let cumulative = 0;
  for (const [day, amount] of days) {
    const month = toDayText(day).slice(0, 7);
    if (monthly.at(-1)?.month !== month) monthly.push({ month, earnings: 0, cumulative });
    cumulative += amount;
    monthly.at(-1)!.earnings += amount;
    monthly.at(-1)!.cumulative = round(cumulative);
  }
  return monthly;
}

/** When the earnings first reached the investment. Later refunds don't undo it. */
function findBreakEven(
  monthly: CollectionProject['monthly'], investment: number, breakEvenReference: string | null,
): Pick<CollectionProject, 'breakEvenAt' | 'breakEvenReference' | 'breakEvenDays'> {
  const reached = investment > 0 ? monthly.find(({ cumulative }) => cumulative >= investment) : undefined;
  const breakEvenAt = reached ? `${reached.month}-01` : null;
  const [from, to] = [toDayNumber(breakEvenReference), toDayNumber(breakEvenAt)];
  const breakEvenDays = from === null || to === null ? null : Math.max(to - from, 0);
  return { breakEvenAt, breakEvenReference, breakEvenDays };
}

function findFirstUpload(uploadDay: Int32Array, files: readonly number[]): string | null {
  const first = files.map(file => uploadDay[file]!).filter(day => day !== NONE)
    .reduce((earliest, day) => Math.min(earliest, day), Infinity);
  return first === Infinity ? null : toDayText(first);
}

function countListings(agencies: Uint8Array, files: readonly number[]): number {
  return files.reduce((sum, file) => sum + AGENCY_ORDER.filter((_, place) => agencies[file]! & (1 << place)).length, 0);
}
