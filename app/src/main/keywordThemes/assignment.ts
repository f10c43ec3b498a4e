import type { Creative, Vocabulary } from './creatives.ts';
import type { Embedder } from './embedder.ts';
import { blend, multiply, type Vector } from './vectors.ts';

export const TITLE_WEIGHT = 0.35;
export const KEYWORD_WEIGHT = 0.65;
export const COOCCURRENCE_WEIGHT = 0.6;
export const SEMANTIC_WEIGHT = 0.4;

const COMMUNITY_MERGE_SIMILARITY = 0.82;
const EMBEDDING_BATCH_SIZE = 64;
const DESCRIPTOR_KEYWORDS = 16;
const LEAST_SIMILARITY = 0.36;

export interface Subject {
  keywords: ReadonlySet<number>;
  centroid: Vector;
}

export interface Assignment {
  subject: Subject;
  confidence: number;
}

/** Makes one subject of communities that mean nearly the same. */
export async function createSubjects(
  communities: readonly number[][], { words }: Vocabulary, { embed }: Embedder,
): Promise<Subject[]> {
  const vectors: Vector[] = [];
  for (const batch of divide(communities)) {
    vectors.push(...await embed(batch.map(members => join(members.slice(0, DESCRIPTOR_KEYWORDS), words))));
  }
  const roots = findClose(vectors);
  return [...Map.groupBy(roots.keys(), place => roots[place]!).values()].map(places => ({
    keywords: new Set(places.flatMap(place => communities[place]!)),
    centroid: blend(places.map(place => vectors[place]!)),
  }));
}

/** Finds the subject of each creative by its keywords and by what it means; null for one that fits none. */
export async function assign(
  creatives: readonly Creative[], subjects: readonly Subject[], vocabulary: Vocabulary, weights: readonly number[],
  embedder: Embedder,
): Promise<(Assignment | null)[]> {
  const subjectOf = new Map(subjects.flatMap((subject, place) => [...subject.keywords].map(word => [word, place])));
  const assignments: (Assignment | null)[] = [];
  for (const batch of divide(creatives)) {
    const vectors = await describe(batch, vocabulary, embedder);
    batch.forEach(({ keywords }, place) => {
      const votes = new Float64Array(subjects.length);
      let allVotes = 0;
      for (const keyword of keywords) {
        const subject = subjectOf.get(keyword);
        if (subject === undefined) continue;
        votes[subject]! += weights[keyword]!;
        allVotes += weights[keyword]!;
      }
      assignments.push(choose(subjects, votes.map(sum => sum / (allVotes || 1)), vectors[place]!));
    });
  }
  return assignments;
}

function choose(subjects: readonly Subject[], voteShares: Float64Array, vector: Vector): Assignment | null {
  let best: Assignment | null = null;
  let fits = false;
  for (const [place, subject] of subjects.entries()) {
    const similarity = Math.max(0, multiply(vector, subject.centroid));
    const score = COOCCURRENCE_WEIGHT * voteShares[place]! + SEMANTIC_WEIGHT * similarity;
    if (best && score <= best.confidence) continue;
    best = { subject, confidence: score };
    fits = voteShares[place]! > 0 || similarity >= LEAST_SIMILARITY;
  }
  return fits ? best : null;
}

/** The creatives' meanings as vectors. A title counts by itself: it says in a few words what the keywords say in many. */
async function describe(creatives: readonly Creative[], { words }: Vocabulary, { embed }: Embedder): Promise<Vector[]> {
  const titles = creatives.map(({ title }) => title).filter(title => title !== '');
  const titleVectors = (titles.length > 0 ? await embed(titles) : []).values();
  const keywordVectors = await embed(creatives.map(({ keywords }) => join(keywords, words)));
  return keywordVectors.map((vector, place) => (creatives[place]!.title === '' ? vector
    : blend([vector, titleVectors.next().value!], [KEYWORD_WEIGHT, TITLE_WEIGHT])));
}

/** For each vector the place of one that stands for all that are close to it, directly or by way of others. */
function findClose(vectors: readonly Vector[]): number[] {
  const parents = vectors.map((_, place) => place);
  const findRoot = (place: number): number => {
    while (parents[place] !== place) place = parents[place] = parents[parents[place]!]!;
    return place;
  };
  for (let one = 0; one < vectors.length; one += 1) {
    for (let other = one + 1; other < vectors.length; other += 1) {
      if (multiply(vectors[one]!, vectors[other]!) >= COMMUNITY_MERGE_SIMILARITY) parents[findRoot(other)] = findRoot(one);
    }
  }
  return parents.map(findRoot);
}

function join(keywords: readonly number[], words: readonly string[]): string {
  return keywords.map(keyword => words[keyword]).join(', ');
}

function* divide<Item>(items: readonly Item[]): Generator<readonly Item[]> {
  for (let from = 0; from < items.length; from += EMBEDDING_BATCH_SIZE) yield items.slice(from, from + EMBEDDING_BATCH_SIZE);
}
