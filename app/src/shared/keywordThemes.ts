/** Part of the fingerprint of stored results: another version makes all of them stale. */
export const THEME_ALGORITHM_VERSION = 4;

export interface ThemeExample {
  originalFilename: string | null;
  thumbnailUrl: string | null;
  title: string;
  assetType: string | null;
}

export interface KeywordTheme {
  id: number;
  name: string;
  /** Files, however many agencies have them. */
  assets: number;
  /** Percent of all files with keywords. */
  share: number;
  /** Percent of the files that belong to a theme. */
  classifiedShare: number;
  /** How many agencies have files of the theme. */
  agencies: number;
  /** Percent. */
  confidence: number;
  /** The most telling first. */
  keywords: string[];
  earnings: number;
  examples: ThemeExample[];
}

export interface ThemeDiversificationResult {
  version: number;
  /** From 0 for a single subject to 100. */
  score: number;
  /** How many themes of equal size would be as diverse. */
  effectiveThemes: number;
  meaningfulThemes: number;
  classifiedAssets: number;
  /** Percent of the files that belong to a theme. */
  coverage: number;
  /** Files with keywords that say something. */
  totalAssets: number;
  /** The largest first. */
  themes: KeywordTheme[];
  unclassifiedAssets: number;
  /** Missing when there were too few files to look for themes. */
  minimumThemeSize?: number;
  model: {
    name: string;
    titleWeight: number;
    keywordWeight: number;
    cooccurrenceWeight: number;
    semanticWeight: number;
    remoteAccess: false;
  };
  durationMs: number;
}

export type KeywordThemeState =
  | { status: 'empty'; stale: false; result: null }
  /** Stale when items with keywords have changed since. */
  | { status: 'ready'; stale: boolean; calculatedAt: string; result: ThemeDiversificationResult };
