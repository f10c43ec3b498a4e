import type { Database } from 'better-sqlite3';
import { createDictionary, getSaleIndex, loadColumns, NONE, type SalesData } from '../../database/salesData/index.ts';
import type { SoldFiles } from './files.ts';
import { readSoldSales } from './sales.ts';

// As `readSoldSales` calls what has no name, without reading all that the sales tell.
const SELECT_NAMES = `
  SELECT id, COALESCE(NULLIF(original_filename, ''), agency_id || '-' || asset_id) FROM earnings
  WHERE id IN (SELECT value FROM json_each(?))`;

/** Whether the title or file name of what was sold holds the text, which is in lower case. */
export function createSearch(
  db: Database, data: SalesData, files: SoldFiles, sales: Int32Array, text: string,
): (sale: number) => boolean {
  const { title } = loadColumns(db, data, 'assets', ['title']);
  const isInTitle = createTextTest(title.texts, text);
  const isInName = createTextTest(data.items.names, text);
  const saleName = data.keep(readSaleNames, () => readSaleNames(db, data, files));
  const isInSaleName = createTextTest(saleName.texts, text);

  /** The item, or the payment that belongs to none. */
  const getSold = (sale: number) => (
    data.sales.item[sale] === NONE ? data.items.count + files.ofSale[sale]! : data.sales.item[sale]!);
  const hasTitle = (sold: number) => sold < data.items.count && title.place[sold] !== NONE;

  // What has no stored title is named by its sales, all of which say the same: one of them is read.
  const untitled = new Map<number, number>();
  for (const sale of sales) if (!hasTitle(getSold(sale))) untitled.set(getSold(sale), sale);
  const described = readSoldSales(db, data, untitled.values());
  const found = new Set([...untitled.keys()].filter((_, index) => {
    const { title: ownTitle, originalFilename } = described[index]!;
    return [ownTitle, originalFilename].some(name => name.toLowerCase().includes(text));
  }));

  return sale => {
    const sold = getSold(sale);
    return hasTitle(sold)
      ? isInTitle(title.place[sold]!) || isInName(data.items.name[sold]!) || isInSaleName(saleName.place[sold]!)
      : found.has(sold);
  };
}

/** As long as an agency has not told an item's name, it is called as in its first sale: `texts[place[item]]`. */
function readSaleNames(db: Database, data: SalesData, files: SoldFiles): { place: Int32Array; texts: string[] } {
  const { items, sales } = data;
  const firstSales = new Map<number, number>();
  for (const sale of files.sales) {
    const item = sales.item[sale]!;
    if (item !== NONE && items.name[item] === NONE && !firstSales.has(item)) firstSales.set(item, sales.id[sale]!);
  }
  const place = new Int32Array(items.count).fill(NONE);
  const { texts, getPlace } = createDictionary();
  const saleOf = getSaleIndex(data);
  const names = db.prepare<[string], [id: number, name: string | null]>(SELECT_NAMES).raw();
  for (const [id, name] of names.iterate(JSON.stringify([...firstSales.values()]))) {
    if (name !== null) place[sales.item[saleOf(id)]!] = getPlace(name);
  }
  return { place, texts };
}

/** Compares each text only once, and only when a row asks for it. */
export function createTextTest(texts: readonly string[], wanted: string): (place: number) => boolean {
  const answers = new Int8Array(texts.length).fill(NONE);
  return place => {
    if (place === NONE) return false;
    if (answers[place] === NONE) answers[place] = Number(texts[place]!.toLowerCase().includes(wanted));
    return answers[place] === 1;
  };
}
