import type { Database } from 'better-sqlite3';

import { createFileKeys, filterRows, getFiles, getSalesData, NONE } from '../../database/salesData/index.ts';
import { getPortfolioFiles } from '../portfolio/portfolioFiles.ts';
import type { createPortfolioHealthRepository } from '../portfolioTrends/index.ts';
import { addUpFiles, type BestSellerQuery, findBestSeller } from './fileFigures.ts';
import { compareFiles, type Milestones, type PassedMilestone } from './fileProgress.ts';
import type { Comparison } from './periods.ts';
import { compareRevenues, type Revenues } from './revenues.ts';
import { readVisibility, type Visibility } from './visibility.ts';

interface FiguresQuery {
  /** The agencies that count; without a list all of them. */
  agencies?: string[];
  /** The agencies that the user has left: comparisons of periods go without them. */
  left?: readonly string[];
  /** The agency whose own earnings are wanted. */
  agencyId?: string;
  /** With them, the files are compared with what is remembered of them. */
  milestones?: Milestones;
  bestSeller?: BestSellerQuery;
  /** The periods whose revenues are wanted. */
  comparisons?: Comparison[];
  /** The half-years whose portfolio health is wanted. */
  halfYears?: Comparison;
}

/**
 * What the rules compare. An agency whose first import is unfinished counts in `agencyEarnings` only: what comes in piece by
 * piece is old, and no news.
 */
export interface NotificationFigures {
  totals: {
    /** Over all agencies, without what none of them has any more. */
    files: number;
    /** With what belongs to no file. */
    earnings: number;
    downloads: number;
  };
  agencyEarnings: number;
  milestones: (Omit<PassedMilestone, 'place'> & { file: NamedFile })[];
  /** What is to be remembered of the files: the texts that have changed, by their keys. */
  fileTexts: Record<string, string>;
  bestSeller: (NamedFile & { isNew: boolean }) | null;
  /** For each comparison. */
  revenues: Revenues[];
  /** Half-years that have a score, oldest first, and the agencies that keep the wanted ones waiting. */
  health: Pick<Revenues, 'late'> & { halfYears: { key: string; score: number }[] };
  /** The agencies that count, also those that have nothing yet: what they sell first is news. */
  agencies: string[];
}

interface NamedFile {
  key: string;
  title: string;
  thumbnailUrl: string | null;
}

/** Whether the first import of each agency's sales is complete. That of its files comes before, unless they can't be read. */
const SELECT_IMPORTS = `
  SELECT agency_id, COALESCE(sales.initial_import_complete, 0)
  FROM agency_sync_state FULL JOIN earnings_sync_state AS sales USING (agency_id)`;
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
  db: Database, portfolioTrends: ReturnType<typeof createPortfolioHealthRepository>, now = Date.now,
) {
  function getFigures(query: FiguresQuery = {}): NotificationFigures {
    const { left = [], agencyId, milestones, bestSeller, comparisons = [], halfYears } = query;
    const data = getSalesData(db);
    const { agencies, items, sales } = data;
    const imports = new Map(db.prepare<[], [string, number]>(SELECT_IMPORTS).raw().all());
    const isComplete = (agency: string) => imports.get(agency) !== 0;
    const counts = (agency: string) => isComplete(agency) && (query.agencies?.includes(agency) ?? true);
    const isCounted = agencies.map(counts);
    const compared = agencies.filter(agency => isComplete(agency) && !left.includes(agency));

    const files = addUpFiles(db, data, isCounted);
    const { getKey, findStoredFile, renewKey } = createFileKeys(db, data);
    const selectTitle = db.prepare<[number], Omit<NamedFile, 'key'>>(SELECT_TITLE);
    const describe = (place: number): NamedFile => {
      const key = getKey(files.file[place]!);
      return { key, title: key, thumbnailUrl: null, ...selectTitle.get(items.id[files.firstItem[place]!]!) };
    };
    const { passed, texts } = milestones
      ? compareFiles(db, files, files.file.map(getKey), milestones, renewKey)
      : { passed: [], texts: {} };
    // A name that the agency has since given to a second item no longer says which file led.
    const isOther = (file: number, key?: string) => (
      key !== undefined && !getFiles(data).repeated.has(key) && findStoredFile(key) !== file);
    const getRevenues = (comparison: Comparison) => compareRevenues(db, data, compared, comparison);
    const leader = bestSeller ? findBestSeller(db, data, files, bestSeller) : NONE;

    let earnings = 0;
    let agencyEarnings = 0;
    for (let sale = 0; sale < sales.count; sale += 1) {
      if (isCounted[sales.agency[sale]!]) earnings += sales.amount[sale]!;
      if (agencies[sales.agency[sale]!] === agencyId) agencyEarnings += sales.amount[sale]!;
    }
    const { items: current, ofItem } = getPortfolioFiles(data);
    const currentFiles = new Set(filterRows(current, item => isCounted[items.agency[item]!]!).map(item => ofItem[item]!));
    return {
      totals: { files: currentFiles.size, earnings, downloads: files.downloads.reduce((sum, count) => sum + count, 0) },
      agencyEarnings,
      milestones: passed.map(({ place, ...milestone }) => ({ file: describe(place), ...milestone })),
      fileTexts: texts,
      bestSeller: leader === NONE ? null : { ...describe(leader), isNew: isOther(files.file[leader]!, bestSeller?.previous) },
      revenues: comparisons.map(getRevenues),
      health: {
        late: halfYears ? getRevenues(halfYears).late : [],
        halfYears: halfYears ? readScores(compared) : [],
      },
      agencies: [...new Set([...agencies, ...imports.keys()])].filter(counts),
    };
  }

  function readScores(agencies: string[]): NotificationFigures['health']['halfYears'] {
    return portfolioTrends.getHistory(agencies)
      .flatMap(({ key, score }) => (score !== null && Number.isFinite(score) ? { key, score } : []));
  }

  function getVisibility(trackerId: string): Visibility[] {
    return readVisibility(db, trackerId, now());
  }

  return { getFigures, getVisibility };
}
