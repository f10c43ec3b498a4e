import type { AgencyId } from './agencies.ts';

export const PROJECT_TYPES = ['shoot', 'theme', 'batch', 'campaign', 'custom'] as const;
export const FILE_SORTS = ['newest', 'oldest', 'earnings', 'title'] as const;

/** What a production took. */
export const EFFORT_FIELDS = [
  'shootingHours', 'editingHours', 'metadataHours', 'hourlyRate', 'fieldCosts', 'modelCosts', 'otherCosts',
] as const;

/** Hours, and US dollars. */
export type CollectionEffort = Record<(typeof EFFORT_FIELDS)[number], number>;

export interface CollectionCosts extends CollectionEffort {
  hours: number;
  directCost: number;
  timeCost: number;
  totalInvestment: number;
}

/** What a page sends to create or change a collection. */
export interface CollectionInput extends CollectionEffort {
  name: string;
  description: string;
  projectType: string;
  coverAssetKey: string;
  /** YYYY-MM-DD, or empty. */
  shootDate: string;
  targetMarket: string;
  assetKeys: string[];
}

/** A file, at however many agencies it is. */
export interface CollectionAsset {
  key: string;
  title: string;
  originalFilename: string | null;
  /** As its agency gives it out. */
  thumbnailUrl: string | null;
  mediaType: 'image' | 'video';
  isAi: boolean;
  /** The earliest day at any agency, as YYYY-MM-DD. */
  uploadDate: string | null;
  agencies: { id: AgencyId; name: string; assetId: string }[];
  /** In US dollars, less what was refunded. */
  earnings: number;
  downloads: number;
}

export interface CollectionMember extends CollectionAsset {
  firstSale: string | null;
  lastSale: string | null;
}

/** A collection and what it has brought. Days are YYYY-MM-DD. */
export interface CollectionProject {
  id: number;
  name: string;
  description: string;
  projectType: string;
  coverAssetKey: string | null;
  coverThumbnailUrl: string | null;
  shootDate: string | null;
  targetMarket: string;
  createdAt: string;
  updatedAt: string;
  assetCount: number;
  agencyListingCount: number;
  agencies: AgencyId[];
  media: Record<CollectionAsset['mediaType'], number>;
  earnings: number;
  downloads: number;
  profit: number;
  /** In percent; null without an investment, like the break-even. */
  roi: number | null;
  breakEvenProgress: number | null;
  /** The first day of the month in which the earnings reached the investment. */
  breakEvenAt: string | null;
  /** The day from which the days to the break-even count. */
  breakEvenReference: string | null;
  breakEvenDays: number | null;
  earningsPerAsset: number;
  profitPerHour: number | null;
  firstSale: string | null;
  lastSale: string | null;
  costs: CollectionCosts;
  /** Only months with sales, as YYYY-MM. */
  monthly: { month: string; earnings: number; cumulative: number }[];
  agencyEarnings: { id: AgencyId; name: string; earnings: number }[];
}

/** With its files, those that earned most first. */
export interface CollectionDetail extends CollectionProject {
  assets: CollectionMember[];
}

export interface CollectionAssetQuery {
  agencies?: AgencyId[];
  media?: 'all' | CollectionAsset['mediaType'];
  search?: string;
  from?: string;
  to?: string;
  page?: number;
  pageSize?: number;
  sort?: (typeof FILE_SORTS)[number];
}

export interface CollectionAssetPage {
  page: number;
  pageSize: number;
  total: number;
  /** At least 1. */
  pages: number;
  items: CollectionAsset[];
}
