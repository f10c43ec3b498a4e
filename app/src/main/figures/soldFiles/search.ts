import type { Database } from 'better-sqlite3';
import { loadColumns, NONE, type SalesData } from '../../database/salesData/index.ts';
import type { SoldFiles } from './files.ts';
import { readSoldSales } from './sales.ts';

/** Whether the title or file name of what was sold holds the text, which is in lower case. */
export function createSearch(
  db: Database, data: SalesData, files: SoldFiles, sales: Int32Array, text: string,
): (sale: number) => boolean {
  const { title } = loadColumns(db, data, 'assets', ['title']);
  const isInTitle = createTextTest(title.texts, text);
  const isInName = createTextTest(data.items.names, text);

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
    return hasTitle(sold) ? isInTitle(title.place[sold]!) || isInName(data.items.name[sold]!) : found.has(sold);
  };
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
