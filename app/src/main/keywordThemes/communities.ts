import type { Creative, Vocabulary } from './creatives.ts';

interface Edge {
  to: number;
  weight: number;
}

interface Pair {
  one: number;
  other: number;
  weight: number;
  /** When the pair first came, counted through all creatives. */
  first: number;
}

const LEAST_TOGETHER = 3;
const MOST_PASSES = 14;
const SAME = 1e-9;
const PAIRS_OF_CREATIVE = 1000;

/**
 * Keywords that often stand together, as groups of at least two; in each, the most frequent come first. `total` is the
 * number of all creatives, also of those that have no telling keyword.
 */
export function findCommunities(creatives: readonly Creative[], vocabulary: Vocabulary, total: number): number[][] {
  const edges = connect(creatives, vocabulary, total);
  const { frequency, words } = vocabulary;
  const { compare } = new Intl.Collator();
  const nodes = [...edges.keys()].sort((one, other) => (
    frequency[other]! - frequency[one]! || compare(words[one]!, words[other]!)));
  const labels = spreadLabels(nodes, edges, words);

  return [...Map.groupBy(nodes, node => labels[node]!).values()].filter(({ length }) => length > 1);
}

/** The neighbours of each keyword that has some. */
function connect(creatives: readonly Creative[], { frequency }: Vocabulary, total: number): Map<number, Edge[]> {
  const edges = new Map<number, Edge[]>();
  const add = (from: number, edge: Edge): void => {
    const list = edges.get(from);
    if (list) list.push(edge);
    else edges.set(from, [edge]);
  };
  for (const { one, other, weight } of findPairs(creatives, frequency, total)) {
    add(one, { to: other, weight });
    add(other, { to: one, weight });
  }
  return edges;
}

/** Counts keyword by keyword: a large portfolio has more different pairs than a map can hold. */
function findPairs(creatives: readonly Creative[], frequency: readonly number[], total: number): Pair[] {
  const holders: number[][] = frequency.map(() => []);
  creatives.forEach(({ keywords }, creative) => keywords.forEach(keyword => holders[keyword]!.push(creative)));

  const pairs: Pair[] = [];
  const counts = new Int32Array(frequency.length);
  const firsts = new Float64Array(frequency.length);
  holders.forEach((held, one) => {
    const met: number[] = [];
    for (const creative of held) {
      const { keywords } = creatives[creative]!;
      const place = keywords.indexOf(one);
      for (let at = 0; at < keywords.length; at += 1) {
        const other = keywords[at]!;
        if (other <= one) continue;
        if (counts[other] === 0) {
          met.push(other);
          firsts[other] = creative * PAIRS_OF_CREATIVE + Math.min(place, at) * 30 + Math.max(place, at);
        }
        counts[other]! += 1;
      }
    }
    for (const other of met) {
      const weight = weigh(counts[other]!, frequency[one]!, frequency[other]!, total);
      if (weight > 0) pairs.push({ one, other, weight, first: firsts[other]! });
      counts[other] = 0;
    }
  });
  return pairs.sort((one, other) => one.first - other.first);
}

/** 0 for a pair that comes together hardly more often than by chance. */
function weigh(together: number, one: number, other: number, total: number): number {
  if (together < LEAST_TOGETHER) return 0;
  const cosine = together / Math.sqrt(one * other);
  const information = Math.log((together * total) / (one * other));
  return cosine < 0.11 || information < 0.18 ? 0 : cosine * Math.min(2.5, 1 + 0.35 * information);
}

/** Every keyword takes over the label that most of its neighbourhood has, until none changes any more. */
function spreadLabels(nodes: readonly number[], edges: ReadonlyMap<number, Edge[]>, words: readonly string[]): Int32Array {
  const labels = Int32Array.from(words, (_, word) => word);
  for (let pass = 0; pass < MOST_PASSES; pass += 1) {
    let hasChanged = false;
    for (const node of nodes) {
      const sums = new Map<number, number>();
      for (const { to, weight } of edges.get(node)!) sums.set(labels[to]!, (sums.get(labels[to]!) ?? 0) + weight);
      let best = labels[node]!;
      let bestSum = sums.get(best) ?? 0;
      for (const [label, sum] of sums) {
        const isEqual = Math.abs(sum - bestSum) < SAME;
        if (sum > bestSum + SAME || (isEqual && words[label]! < words[best]!)) [best, bestSum] = [label, sum];
      }
      if (best === labels[node]) continue;
      labels[node] = best;
      hasChanged = true;
    }
    if (!hasChanged) break;
  }
  return labels;
}
