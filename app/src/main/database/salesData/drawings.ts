import type { PortfolioData } from './data.ts';
import { getFiles } from './files.ts';

/**
 * Some agencies never call an item a vector or an illustration: a drawing is an image there. Where another agency says it of
 * the same file, their items get a kind with that word, too.
 */
export function shareDrawings(data: PortfolioData): void {
  const { agency, kind, kinds } = data.items;
  for (const word of ['vector', 'illustration']) {
    const says = kinds.map(({ media_words: words }) => words?.includes(word) ?? false);
    if (!says.includes(true)) continue;
    const { ofItem, count } = getFiles(data);
    const isDrawn = new Uint8Array(count);
    const tells = new Uint8Array(data.agencies.length);
    for (let item = 0; item < kind.length; item += 1) {
      if (says[kind[item]!]) isDrawn[ofItem[item]!] = tells[agency[item]!] = 1;
    }
    const drawnKinds = new Map<number, number>();
    for (let item = 0; item < kind.length; item += 1) {
      if (!isDrawn[ofItem[item]!] || tells[agency[item]!]) continue;
      const own = kind[item]!;
      if (!drawnKinds.has(own)) drawnKinds.set(own, addWord(own, word));
      kind[item] = drawnKinds.get(own)!;
    }
  }

  function addWord(own: number, word: string): number {
    const { media_words: words, ...rest } = kinds[own]!;
    return kinds.push({ ...rest, media_words: [words, word].join(' ').trim() }) - 1;
  }
}
