import type { MediaFilter } from '../../../shared/sales.ts';
import { filterRows, getPlace, NONE, type SalesData } from '../../database/salesData/index.ts';
import { classifyMedia, getExtension, type MediaClass, mediaMatches } from './media.ts';

/** The sales that pass the filter. Payments of the account have no medium: they count only where all media do. */
export function filterEarningsByMedia(data: SalesData, rows: Int32Array, filter: MediaFilter): Int32Array {
  if (filter === 'all') return rows;
  const { item, media } = data.sales;
  const passes = createMediaTest(data, filter);
  return filterRows(rows, sale => item[sale] !== NONE && passes(item[sale]!, media[sale]));
}

export function filterAssetsByMedia(data: SalesData, items: Int32Array, filter: MediaFilter): Int32Array {
  if (filter === 'all') return items;
  const passes = createMediaTest(data, filter);
  return filterRows(items, item => passes(item));
}

/** The medium of an item's sale, by the rule of the filters. */
export function getMediaClass({ items, sales }: SalesData, sale: number): MediaClass {
  const item = sales.item[sale]!;
  const words = `${items.kinds[items.kind[item]!]!.media_words} ${sales.mediaWords[sales.media[sale]!]}`;
  return classifyMedia(getExtension(items.names[items.name[item]!] ?? ''), words);
}

/** Whether an item passes the filter, or a sale of it, whose own words count too. */
function createMediaTest({ items, sales, keep }: SalesData, filter: MediaFilter) {
  const { extensions, ofName } = keep(getExtension, () => findExtensions(items.names));
  const { mediaWords } = sales;
  const noWords = mediaWords.length;
  // Extensions and words make few combinations: texts are compared once for each of them, not for a million sales.
  const answers = new Int8Array(extensions.length * items.kinds.length * (noWords + 1)).fill(NONE);

  return function passes(item: number, saleWords = noWords): boolean {
    const extension = ofName[items.name[item]!] ?? 0;
    const kind = items.kind[item]!;
    const place = (extension * items.kinds.length + kind) * (noWords + 1) + saleWords;
    if (answers[place] === NONE) {
      const words = `${items.kinds[kind]!.media_words} ${mediaWords[saleWords]}`;
      answers[place] = Number(mediaMatches(classifyMedia(extensions[extension]!, words), filter));
    }
    return answers[place] === 1;
  };
}

/** The extensions that occur, first none, and the place of each name's in that list. */
function findExtensions(names: readonly string[]) {
  const extensions = [''];
  const ofName = Uint16Array.from(names, name => getPlace(extensions, getExtension(name)));
  return { extensions, ofName };
}
