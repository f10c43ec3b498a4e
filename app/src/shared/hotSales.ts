import type { AgencyId } from './agencies.ts';

/** Months, counted back from the newest sale. */
export const HOT_SALES_PERIODS = ['6m', '12m', '24m', 'all'] as const;
export type HotSalesPeriod = (typeof HOT_SALES_PERIODS)[number];

export const FILE_MEDIA = ['images', 'videos', 'ai-images', 'ai-videos'] as const;
type FileMedia = (typeof FILE_MEDIA)[number];
/** Images and videos are meant with the generated ones. */
export type HotSalesMedia = 'all' | FileMedia;

/** The first sale of each file, or the best files of each month. */
export type HotSalesView = 'first' | 'hot';
type HotSalesMetric = 'earnings' | 'downloads';

/** Whatever is missing or unknown is the first sales of the last twelve months, ten best files by earnings. */
export interface HotSalesQuery {
  view?: HotSalesView;
  period?: HotSalesPeriod;
  agency?: AgencyId | 'all';
  media?: HotSalesMedia;
  metric?: HotSalesMetric;
  /** Best files in a month. */
  limit?: 10 | 20;
}

/** The answer names the question, so that a page can tell what it shows and ask for more of it. */
export type HotSalesOverview = Required<HotSalesQuery> & (
  | { view: 'first'; months: HotSalesMonth<FirstSaleItem>[]; waiting: WaitingStats }
  | { view: 'hot'; months: HotSalesMonth<TopPerformerItem>[] }
);

/** A month can have hundreds of new sellers. They come in parts that fill whole rows, however many stand in one. */
export const FILES_AT_ONCE = 80;

/** Every month of the period is there, the newest first. */
export interface HotSalesMonth<Item> {
  /** YYYY-MM, in UTC. */
  key: string;
  /** All files of the month. */
  count: number;
  /** The first of them, at most `FILES_AT_ONCE`. */
  items: Item[];
}

/** Asks for the next new sellers of a month, as the overview for the same question counts them. */
export interface HotSalesFilesQuery extends HotSalesQuery {
  month: string;
  /** The place of the first one. */
  start: number;
}

/** What is quick and what is slow among all new sellers of an answer, in days. */
export interface WaitingStats {
  fast: number;
  slow: number;
  /** Where a bar is full: a few files that waited for years would else leave all others without a length. */
  barMax: number;
}

export interface HotSalesFile {
  key: string;
  originalFilename: string;
  /** The agency's own address. */
  thumbnailUrl: string | null;
  mediaType: FileMedia;
}

export interface FirstSaleItem extends HotSalesFile {
  /** YYYY-MM-DD. */
  uploadDate: string | null;
  /** In UTC, with milliseconds. */
  firstSaleDate: string;
  /** In US dollars. */
  firstSaleValue: number;
  firstSaleAgency: string;
  /** Whole days from the upload on. */
  waitingDays: number | null;
}

/** What a file sold in the month. */
export interface TopPerformerItem extends HotSalesFile {
  /** In US dollars. */
  earnings: number;
  downloads: number;
  rpd: number;
}
