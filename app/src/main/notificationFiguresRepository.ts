import type { Database } from 'better-sqlite3';

import type { NotificationSettings } from '../shared/notifications.ts';
import {
  createFileKeys, findSaleFiles, getFiles, getSalesData, getSaleTimes, NONE,
} from './database/salesData/index.ts';
import { readVisibility, type Visibility } from './notifications/visibility.ts';
import type { createPortfolioHealthRepository } from './portfolioHealthRepository.ts';
import { normalizeOriginalFilename } from './thumbnailCache/filenames.ts';

/** A part of time in milliseconds since 1970; the end does not belong to it. */
export interface Period {
  from: number;
  to: number;
}

export interface FiguresQuery {
  /** Those that count; without a list all of them. */
  agencies?: string[];
  /** Without one there is no sum for it. */
  agencyId?: string;
  /** What the best seller is chosen by; without it there is none. */
  bestSeller?: Pick<NotificationSettings['newBestSeller'], 'metric' | 'period'>;
  /** The periods whose revenue is wanted. */
  periods?: Period[];
  withHealth?: boolean;
}

/**
 * What the rules compare. Agencies whose first import is unfinished don't count either, but for their own sum: what
 * comes in piece by piece is old, and no news.
 */
export interface NotificationFigures {
  /** Each file of the portfolio, over all agencies: columns by file, in the order in which they were stored. */
  files: {
    keys: string[];
    /** The `assets.id` of the file's first item. */
    items: Int32Array;
    /** In US dollars, less refunds. */
    earnings: Float64Array;
    downloads: Int32Array;
  };
  /** With what belongs to no file. */
  earnings: number;
  agencyEarnings: number;
  /** Place in the files, or `NONE`. */
  bestSeller: number;
  /** Of each wanted period. */
  revenues: number[];
  /** Half-years that have a score, oldest first. */
  health: { key: string; score: number }[];
  /** The agencies that count. */
  agencies: string[];
}

export interface FileTitle {
  title: string;
  thumbnailUrl: string | null;
}

const SELECT_UNFINISHED = `
  SELECT agency_id FROM agency_sync_state WHERE initial_import_complete = 0
  UNION
  SELECT agency_id FROM earnings_sync_state WHERE initial_import_complete = 0`;
const SELECT_TITLE = `
  SELECT
    COALESCE(
      NULLIF(TRIM(title), ''), NULLIF(TRIM(original_filename), ''), NULLIF(TRIM(asset_id), ''), source_id
    ) AS title,
    thumbnail_url AS thumbnailUrl
  FROM assets
  WHERE id = ?`;

/** Reads what the rules of notifications go by. */
export function createNotificationFiguresRepository(
  db: Database, portfolioHealth: ReturnType<typeof createPortfolioHealthRepository>, now = Date.now,
) {
  function getFigures(query: FiguresQuery = {}): NotificationFigures {
    const { agencyId, bestSeller, periods = [], withHealth } = query;
    const data = getSalesData(db);
    const { agencies, items, sales } = data;
    const unfinished = db.prepare<[], string>(SELECT_UNFINISHED).pluck().all();
    const isCounted = agencies.map(agency => (
      !unfinished.includes(agency) && (query.agencies?.includes(agency) ?? true)));

    const { count, ofItem } = getFiles(data, normalizeOriginalFilename);
    const placeOfFile = new Int32Array(count).fill(NONE);
    const firstItems: number[] = [];
    for (let item = 0; item < items.storedCount; item += 1) {
      if (!isCounted[items.agency[item]!] || placeOfFile[ofItem[item]!] !== NONE) continue;
      placeOfFile[ofItem[item]!] = firstItems.push(item) - 1;
    }

    const ofSale = findSaleFiles(db, data, normalizeOriginalFilename);
    const earnings = new Float64Array(firstItems.length);
    const downloads = new Int32Array(firstItems.length);
    let allEarnings = 0;
    let agencyEarnings = 0;
    for (let sale = 0; sale < sales.count; sale += 1) {
      const amount = sales.amount[sale]!;
      if (agencies[sales.agency[sale]!] === agencyId) agencyEarnings += amount;
      if (!isCounted[sales.agency[sale]!]) continue;
      allEarnings += amount;
      const place = ofSale[sale] === NONE ? NONE : placeOfFile[ofSale[sale]!]!;
      if (place === NONE) continue;
      earnings[place]! += amount;
      if (amount > 0) downloads[place]! += 1;
    }

    const { getKey } = createFileKeys(db, data, normalizeOriginalFilename);
    return {
      files: {
        keys: firstItems.map(item => getKey(ofItem[item]!)),
        items: Int32Array.from(firstItems, item => items.id[item]!),
        earnings,
        downloads,
      },
      earnings: allEarnings,
      agencyEarnings,
      bestSeller: bestSeller ? findBestSeller() : NONE,
      revenues: periods.map(addRevenue),
      // Half an import would look like a portfolio that has stopped selling.
      health: withHealth && isCounted.every(Boolean) ? readScores() : [],
      agencies: agencies.filter((_, place) => isCounted[place]),
    };

    function findBestSeller(): number {
      const { metric, period } = bestSeller!;
      if (period === 'lifetime') return findLargest(metric === 'downloads' ? downloads : earnings);
      const today = new Date(now());
      const monthStart = Date.UTC(today.getUTCFullYear(), today.getUTCMonth());
      const times = getSaleTimes(db, data);
      const values = new Float64Array(firstItems.length).fill(Number.NaN);
      for (let sale = 0; sale < sales.count; sale += 1) {
        if (!(times[sale]! >= monthStart) || !isCounted[sales.agency[sale]!] || ofSale[sale] === NONE) continue;
        const place = placeOfFile[ofSale[sale]!]!;
        if (place === NONE) continue;
        const amount = sales.amount[sale]!;
        // A refund takes earnings back and is no download.
        values[place] = (values[place] || 0) + (metric === 'earnings' ? amount : Number(amount >= 0));
      }
      return findLargest(values);
    }

    function addRevenue({ from, to }: Period): number {
      const times = getSaleTimes(db, data);
      let revenue = 0;
      for (let sale = 0; sale < sales.count; sale += 1) {
        if (times[sale]! >= from && times[sale]! < to && isCounted[sales.agency[sale]!]) revenue += sales.amount[sale]!;
      }
      return revenue;
    }
  }

  function readScores(): NotificationFigures['health'] {
    return portfolioHealth.getPortfolioHealth({}).history
      .flatMap(({ key, score }) => (score !== null && Number.isFinite(score) ? { key, score } : []));
  }

  /** What the files of these items are called, by `assets.id`. */
  function getTitles(items: readonly number[]): FileTitle[] {
    const select = db.prepare<[number], FileTitle>(SELECT_TITLE);
    return items.map(item => select.get(item) ?? { title: '', thumbnailUrl: null });
  }

  function getVisibility(trackerId: string): Visibility[] {
    return readVisibility(db, trackerId);
  }

  return { getFigures, getTitles, getVisibility };
}

/** The first of equal ones; `NONE` when there is no number. */
function findLargest(values: Float64Array | Int32Array): number {
  let largest = NONE;
  for (let place = 0; place < values.length; place += 1) {
    if (Number.isNaN(values[place])) continue;
    if (largest === NONE || values[place]! > values[largest]!) largest = place;
  }
  return largest;
}
