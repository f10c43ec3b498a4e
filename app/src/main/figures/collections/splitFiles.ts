import type { Database } from 'better-sqlite3';
import { getFiles, getUploadDays, type SalesData } from '../../database/salesData/index.ts';

/**
 * A collection can hold "1.jpg" as the key of a file, and later an agency gets a second item of that name, as cameras begin
 * their numbers anew. From then on the name identifies no file, and each item is a file of its own. For such names this
 * tells the files of the items that there were before the second one came.
 */
export function getSplitFiles(db: Database, data: SalesData): ReadonlyMap<string, number[]> {
  return data.keep(getSplitFiles, () => {
    const { ofItem, nameOf, names, repeated } = getFiles(data);
    const { agency, storedCount } = data.items;
    const days = getUploadDays(db, data);
    const items = new Map<string | undefined, number[]>([...repeated].map(name => [name, []]));
    for (let item = 0; item < storedCount; item += 1) items.get(names[nameOf[item]!])?.push(item);
    return new Map([...repeated].map(name => {
      const named = items.get(name)!.sort((one, other) => days[one]! - days[other]!);
      const second = named.findIndex((item, place) => (
        named.slice(0, place).some(earlier => agency[earlier] === agency[item])));
      return [name, named.slice(0, second).map(item => ofItem[item]!)];
    }));
  });
}
