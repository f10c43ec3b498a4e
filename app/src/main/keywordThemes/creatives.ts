import type { ThemeExample } from '../../shared/keywordThemes.ts';
import type { ThemeAsset } from '../figures/keywordThemes/assets.ts';
import { cleanTitle, normalize } from './words.ts';

export interface Creative {
  title: string;
  /** Places in the vocabulary, each once. After `keepTelling` the rarest come first. */
  keywords: number[];
  agencies: string[];
  example: ThemeExample | null;
  earnings: number;
}

export interface Vocabulary {
  /** The keywords as `normalize` writes them, so that they can be compared. */
  words: string[];
  /** The same keywords as the first file spells them. */
  names: string[];
  /** On how many creatives each keyword stands. */
  frequency: number[];
}

const MOST_KEYWORDS = 30;

/** Leaves out files whose keywords tell no subject. */
export function readCreatives(assets: readonly ThemeAsset[]): { creatives: Creative[]; vocabulary: Vocabulary } {
  const vocabulary: Vocabulary = { words: [], names: [], frequency: [] };
  const { words, names, frequency } = vocabulary;
  const places = new Map<string, number>();
  /** The places by the keywords' own spelling: most come thousands of times, and are normalized once. */
  const known = new Map<string, number | null>();

  function getPlace(keyword: string): number | null {
    const word = normalize(keyword);
    if (word === '') return null;
    const place = places.get(word) ?? words.length;
    if (place === words.length) {
      places.set(word, place);
      words.push(word);
      names.push(keyword.trim());
      frequency.push(0);
    }
    return place;
  }

  const creatives: Creative[] = [];
  for (const { title, keywords, agencies, example, earnings } of assets) {
    const found = new Set<number>();
    for (const keyword of keywords) {
      let place = known.get(keyword);
      if (place === undefined) known.set(keyword, place = getPlace(keyword));
      if (place !== null) found.add(place);
    }
    if (found.size === 0) continue;
    for (const place of found) frequency[place]! += 1;
    creatives.push({
      title: cleanTitle(title), keywords: [...found], agencies, example, earnings: Number(earnings) || 0,
    });
  }
  return { creatives, vocabulary };
}

/** Drops keywords that stand on hardly any or on most creatives, and creatives that are left without one. */
export function keepTelling(creatives: readonly Creative[], { frequency }: Vocabulary): Creative[] {
  const least = Math.max(3, Math.floor(creatives.length * 0.00025));
  const most = Math.max(10, Math.floor(creatives.length * 0.38));
  return creatives.map(creative => ({
    ...creative,
    keywords: creative.keywords.filter(keyword => frequency[keyword]! >= least && frequency[keyword]! <= most)
      .sort((one, other) => frequency[one]! - frequency[other]!).slice(0, MOST_KEYWORDS),
  })).filter(({ keywords }) => keywords.length > 0);
}
