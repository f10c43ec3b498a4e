import { type KeywordTheme, THEME_ALGORITHM_VERSION, type ThemeDiversificationResult } from '../../shared/keywordThemes.ts';
import { round } from '../common/numbers.ts';
import type { ThemeAsset } from '../figures/keywordThemes/assets.ts';
import { shuffle } from '../common/shuffle.ts';
import {
  type Assignment, assign, COOCCURRENCE_WEIGHT, createSubjects, KEYWORD_WEIGHT, SEMANTIC_WEIGHT, TITLE_WEIGHT,
} from './assignment.ts';
import { findCommunities } from './communities.ts';
import { type Creative, keepTelling, readCreatives, type Vocabulary } from './creatives.ts';
import { type Embedder, MODEL_NAME } from './embedder.ts';
import { scoreSpread } from './score.ts';

const LEAST_CREATIVES = 10;
const EXAMPLE_POOL_LIMIT = 72;
const DEFINING_KEYWORDS = 6;

type Member = Assignment & { creative: Creative };

/**
 * Finds the subjects of a portfolio and says how evenly it spreads over them. Keywords that stand together make a subject;
 * the model merges those that mean the same, and helps to find the subject of each file.
 */
export async function diversify(
  assets: readonly ThemeAsset[], loadEmbedder: () => Promise<Embedder>,
): Promise<ThemeDiversificationResult> {
  const start = performance.now();
  const { creatives, vocabulary } = readCreatives(assets);
  const total = creatives.length;
  const minimumThemeSize = Math.max(5, Math.ceil(total * 0.005));
  const weights = vocabulary.frequency.map(frequency => Math.log((total + 1) / (frequency + 1)) + 1);

  const groups = total < LEAST_CREATIVES ? [] : await findGroups(creatives, vocabulary, weights, loadEmbedder);
  const large = groups.filter(({ length }) => length >= minimumThemeSize).sort((one, other) => other.length - one.length);
  const spread = scoreSpread(large.map(({ length }) => length), total || 1);
  return {
    version: THEME_ALGORITHM_VERSION,
    ...spread,
    meaningfulThemes: large.length,
    totalAssets: total,
    themes: large.map((members, place) => ({
      ...describeTheme(members, place + 1, vocabulary, weights),
      share: round((members.length / total) * 100, 1),
      classifiedShare: round((members.length / spread.classifiedAssets) * 100, 1),
    })),
    unclassifiedAssets: total - spread.classifiedAssets,
    ...(total < LEAST_CREATIVES ? {} : { minimumThemeSize }),
    model: {
      name: MODEL_NAME,
      titleWeight: TITLE_WEIGHT,
      keywordWeight: KEYWORD_WEIGHT,
      cooccurrenceWeight: COOCCURRENCE_WEIGHT,
      semanticWeight: SEMANTIC_WEIGHT,
      remoteAccess: false,
    },
    durationMs: Math.round(performance.now() - start),
  };
}

/** The creatives of each subject. Without a subject the model is not needed. */
async function findGroups(
  creatives: readonly Creative[], vocabulary: Vocabulary, weights: readonly number[], loadEmbedder: () => Promise<Embedder>,
): Promise<Member[][]> {
  const telling = keepTelling(creatives, vocabulary);
  const communities = findCommunities(telling, vocabulary, creatives.length);
  if (communities.length === 0) return [];
  const embedder = await loadEmbedder();
  try {
    const subjects = await createSubjects(communities, vocabulary, embedder);
    const assignments = await assign(telling, subjects, vocabulary, weights, embedder);
    const members = assignments.flatMap((assignment, place): Member[] => (
      assignment ? [{ ...assignment, creative: telling[place]! }] : []));
    return [...Map.groupBy(members, ({ subject }) => subject).values()];
  } finally {
    await embedder.dispose();
  }
}

function describeTheme(
  members: readonly Member[], id: number, { names, frequency }: Vocabulary, weights: readonly number[],
): Omit<KeywordTheme, 'share' | 'classifiedShare'> {
  const sums = new Map<number, number>();
  for (const { creative, subject } of members) {
    for (const keyword of creative.keywords) {
      if (subject.keywords.has(keyword)) sums.set(keyword, (sums.get(keyword) ?? 0) + weights[keyword]!);
    }
  }
  const keywords = [...sums].sort(([one, sum], [other, otherSum]) => otherSum - sum || frequency[other]! - frequency[one]!)
    .slice(0, DEFINING_KEYWORDS).map(([keyword]) => names[keyword]!);
  const pictured = members.flatMap(({ creative: { title, example } }) => (
    example?.thumbnailUrl ? [{ ...example, title: title || example.title }] : []));
  const sum = (getValue: (member: Member) => number) => members.reduce((total, member) => total + getValue(member), 0);
  return {
    id,
    name: keywords.slice(0, 2).map(capitalize).join(' · ') || `Theme ${id}`,
    assets: members.length,
    agencies: new Set(members.flatMap(({ creative }) => creative.agencies)).size,
    confidence: round((sum(({ confidence }) => Math.min(1, confidence)) / members.length) * 100, 0),
    keywords,
    earnings: round(sum(({ creative }) => creative.earnings)),
    examples: shuffle(pictured).slice(0, EXAMPLE_POOL_LIMIT),
  };
}

function capitalize(text: string): string {
  return text.replace(/(?<!\S)\p{L}/gu, letter => letter.toLocaleUpperCase('en-US'));
}
