import type { Database } from 'better-sqlite3';
import type {
  CollectionAssetPage, CollectionAssetQuery, CollectionDetail, CollectionProject,
} from '../../../shared/collections.ts';
import { createFileKeys, getSalesData, NONE, type SalesData } from '../../database/salesData/index.ts';
import { describeFiles } from './describe.ts';
import { calculate, findSaleDays, type StoredCollection } from './figures.ts';
import { getCollectedFiles } from './files.ts';
import { searchFiles } from './search.ts';
import { getSplitFiles } from './splitFiles.ts';

/** Holds collections against the stored items and sales. The collections themselves come with the question. */
export function createCollectionFiguresRepository(db: Database) {
  function getCollections(collections: readonly StoredCollection[]): CollectionProject[] {
    const data = getSalesData(db);
    const found = collections.map(({ assetKeys }) => findFiles(data, assetKeys));
    const covers = collections.map(({ coverAssetKey }, index) => (
      findFiles(data, coverAssetKey === null ? [] : [coverAssetKey])[0] ?? found[index]![0]));
    const pictures = describeFiles(db, data, covers.filter(cover => cover !== undefined));
    return collections.map((collection, index) => ({
      ...calculate(db, data, collection, found[index]!),
      coverThumbnailUrl: covers[index] === undefined ? null : pictures.shift()!.thumbnailUrl,
    }));
  }

  function getCollection(collection: StoredCollection): CollectionDetail {
    const data = getSalesData(db);
    const files = findFiles(data, collection.assetKeys);
    const assets = describeFiles(db, data, files)
      .map((asset, index) => ({ ...asset, ...findSaleDays(db, data, [files[index]!]) }))
      .sort((one, other) => other.earnings - one.earnings);
    return { ...getCollections([collection])[0]!, assets };
  }

  function searchAssets(query: CollectionAssetQuery): CollectionAssetPage {
    return searchFiles(db, getSalesData(db), query);
  }

  /** The keys of those files that are still in the portfolio, each once. */
  function keepListed(keys: readonly string[]): string[] {
    const data = getSalesData(db);
    return findFiles(data, keys).map(createFileKeys(db, data).getKey);
  }

  /** The keys of those files that are not in the portfolio at the moment. */
  function findMissing(keys: readonly string[]): string[] {
    const search = createSearch(getSalesData(db));
    return keys.filter(key => search(key).length === 0);
  }

  function findFiles(data: SalesData, keys: readonly string[]): number[] {
    // Two keys can have become one file.
    return [...new Set(keys.flatMap(createSearch(data)))];
  }

  /** Finds what a key stands for: a file, what it has been split into, or nothing when no agency has it. */
  function createSearch(data: SalesData): (key: string) => number[] {
    const { agencies } = getCollectedFiles(db, data);
    const { findStoredFile } = createFileKeys(db, data);
    const splitFiles = getSplitFiles(db, data);
    return key => (splitFiles.get(key) ?? [findStoredFile(key)])
      .filter(file => file !== NONE && agencies[file] !== 0);
  }

  return { getCollections, getCollection, searchAssets, keepListed, findMissing };
}
