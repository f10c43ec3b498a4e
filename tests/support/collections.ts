/*
 * Fills a database with demo collections, built from a table of productions and the contributor's
 * own files. A production picks files by subject and by the year they were finished, and the
 * matches become the collection's assets and, except for a theme, its shooting day. The repository
 * reads its figures from the same database and takes its time from a clock that callers can
 * replace.
 */
import type { Database } from 'better-sqlite3';

import { createCollectionProjectsRepository } from '../../app/src/main/collections/index.ts';
import { createCollectionFiguresRepository } from '../../app/src/main/figures/collections/index.ts';
import type { CollectionInput } from '../../app/src/shared/collections.ts';
import type { Contributor } from '../sites/contributor.ts';

/**
 * The two added fields only choose files, and the rest is handed to the repository as it stands.
 */
type Production = Partial<CollectionInput> & { subjects: string[]; yearsAgo: number[] };

/** From the oldest to the newest. */
const PRODUCTIONS: Production[] = [
  {
    name: 'Winter kitchen', subjects: ['healthy-bowl', 'pumpkin-soup'], yearsAgo: [3], projectType: 'batch',
    description: 'Soups and bowls on the old oak table', targetMarket: 'Food magazines, recipe sites',
    shootingHours: 12, editingHours: 9, metadataHours: 3, hourlyRate: 18, fieldCosts: 140,
  },
  {
    name: 'City skylines', subjects: ['city-skyline'], yearsAgo: [4, 3, 2, 1], projectType: 'theme',
    description: 'Everything that was seen from a roof', targetMarket: 'Finance, property, travel',
  },
  {
    name: 'Remote work, four models', subjects: ['home-office', 'coffee-cup'], yearsAgo: [2, 1],
    projectType: 'campaign',
    description: 'Two rented flats, mornings and evenings', targetMarket: 'Software companies',
    shootingHours: 22, editingHours: 16, metadataHours: 4, hourlyRate: 22, fieldCosts: 380, modelCosts: 960,
  },
  {
    name: 'Vineyards at harvest', subjects: ['vineyard'], yearsAgo: [1], projectType: 'shoot',
    description: 'Three wineries, from the first light until noon', targetMarket: 'Wine, tourism',
    shootingHours: 9, editingHours: 6, metadataHours: 2, hourlyRate: 20, fieldCosts: 95,
  },
  {
    name: 'Alpine valleys, summer to autumn', subjects: ['alpine-valley', 'autumn-forest'], yearsAgo: [2, 1],
    projectType: 'shoot',
    description: 'Huts, meadows and larches on both sides of the pass',
    targetMarket: 'Travel, outdoor brands, calendars',
    shootingHours: 26, editingHours: 14, metadataHours: 5, hourlyRate: 20, fieldCosts: 310, otherCosts: 40,
  },
];

/** The collections with their figures, without a reading thread. */
export function createCollections(db: Database, now = Date.now) {
  // The figures are read directly; the async wrappers below make promises of the answers and
  // rejections of what is thrown.
  const figures = createCollectionFiguresRepository(db);
  return createCollectionProjectsRepository(db, {
    getCollections: async list => figures.getCollections(list),
    getCollection: async collection => figures.getCollection(collection),
    searchAssets: async query => figures.searchAssets(query),
    keepListed: async keys => figures.keepListed(keys),
    findMissing: async keys => figures.findMissing(keys),
  }, now);
}

/** What some of the contributor's productions were and what they cost. A folder that has collections keeps them. */
export async function saveCollections(db: Database, { files, now }: Contributor): Promise<void> {
  // The clock reads this variable whenever it is called, so it has to be set before a collection
  // is created.
  let savedAt = now;
  const collections = createCollections(db, () => savedAt);
  if ((await collections.listCollections()).length > 0) return;
  const thisYear = new Date(now).getUTCFullYear();
  for (const [index, { subjects, yearsAgo, ...input }] of PRODUCTIONS.entries()) {
    // Calendar years in UTC are subtracted, not days: for a `now` in January 2026, a file of
    // December 2025 is one year old. Except for a theme at least one file has to match, because
    // the last match gives the shooting day.
    const produced = files.filter(({ subject, finishedAt }) => (
      subjects.includes(subject.name) && yearsAgo.includes(thisYear - new Date(finishedAt).getUTCFullYear())));
    // With five productions the first is dated 55 days before `now`, the next 44, and the last 11.
    savedAt = now - (PRODUCTIONS.length - index) * 11 * 24 * 60 * 60 * 1000;
    await collections.createCollection({
      ...input,
      // A theme has no day of its own.
      shootDate: input.projectType === 'theme' ? '' : new Date(produced.at(-1)!.finishedAt).toISOString().slice(0, 10),
      assetKeys: produced.map(({ name }) => name.toLowerCase()),
    });
  }
}
