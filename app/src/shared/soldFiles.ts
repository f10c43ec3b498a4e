import type { AgencyId } from './agencies.ts';
import type { MediaFilter, SalesDays } from './sales.ts';

const SOLD_FILES_PERIODS = ['week', 'month', 'year', 'last-week', 'last-month', 'all', 'custom'] as const;
type SoldFilesPeriod = (typeof SOLD_FILES_PERIODS)[number];

export const SOLD_FILES_SORTS = ['earnings-desc', 'earnings-asc', 'downloads-desc', 'downloads-asc'] as const;
export type SoldFilesSort = (typeof SOLD_FILES_SORTS)[number];

/** One card for each sale, or one for each file. */
export type SoldFilesTab = 'latest' | 'best';

/** Whatever is missing or unknown is the newest sales of this month, 40 on a page. */
export interface SoldFilesQuery {
  tab?: SoldFilesTab;
  page?: number;
  /** 20, 40, 60, 80 or 100. */
  pageSize?: number;
  period?: SoldFilesPeriod;
  customPeriod?: SalesDays | null;
  media?: MediaFilter;
  agency?: AgencyId | 'all';
  /** Sales always come from the newest on. */
  sort?: SoldFilesSort | 'sale-date-desc';
  /** Part of a title or file name. */
  search?: string;
}

export interface SoldFilesPage {
  /** Of the sales or files on all pages. */
  total: number;
  page: number;
  pageSize: number;
  /** Of everything selected. Payments of the account are earnings only. */
  summary: { earnings: number; downloads: number; rpd: number };
  items: SoldFileItem[];
}

export interface Milestone {
  count: number;
  label: string;
}

export interface SoldFileItem {
  key: string;
  /** By which the details of the file are asked for. */
  filenameKey: string;
  title: string;
  originalFilename: string;
  thumbnailUrl: string | null;
  publicUrl: string | null;
  /** A media class, or `synthetic-…` for a payment of the account. */
  mediaType: string;
  earnings: number;
  downloads: number;
  agencies: string[];
  milestone: Milestone | null;
  isSyntheticPayout: boolean;
  isHot: boolean;
  isVeryHot: boolean;
  isRising: boolean;
  /** Of a single sale. */
  saleId?: number;
  saleDate?: string;
  /** Of a file. */
  lastSaleDate?: string;
  uploadDate?: string | null;
}

export interface SoldFileDetailsQuery {
  filenameKey?: string;
  originalFilename?: string;
  /** The sale that is to be pointed out. */
  saleId?: number;
}

/** All that is known about one file, at all agencies. */
export interface SoldFileDetails {
  filenameKey: string;
  originalFilename: string;
  title: string;
  mediaType: string;
  thumbnailUrl: string | null;
  videoPreviewUrl: string | null;
  totalEarnings: number;
  downloads: number;
  rpd: number;
  firstUploadDate: string | null;
  firstSaleDate: string | null;
  lastSaleDate: string | null;
  selectedTransaction: SoldFileTransaction | null;
  /** By id. */
  agencies: SoldFileAgency[];
  /** Oldest first. */
  transactions: SoldFileTransaction[];
  metadata: SoldFileMetadata[];
}

export interface SoldFileAgency {
  agencyId: string;
  assetId: string | null;
  publicUrl: string | null;
  earnings: number;
  downloads: number;
  /** Days; an agency can have the file and not have sold it, or have sold it and no longer have it. */
  firstSale?: string;
  lastSale?: string;
  uploadDate?: string | null;
}

export interface SoldFileTransaction {
  id: number;
  agencyId: string;
  /** As the agency writes it. */
  date: string;
  /** YYYY-MM-DD. */
  dateKey: string;
  earnings: number;
  assetType: string | null;
  transactionType: string;
  productType: string;
  licenseType: string;
  countryCode: string | null;
  salesTerritory: string | null;
  rightsUsage: string | null;
}

/** What one agency has stored of the file. Flags are 1, 0 or, where it doesn't say, null. */
export interface SoldFileMetadata {
  agencyId: string;
  title: string | null;
  keywords: string[];
  assetId: string;
  uploadDate: string | null;
  assetType: string | null;
  width: number | null;
  height: number | null;
  duration: number | null;
  fps: number | null;
  fileSize: number | null;
  isGenTech: number | null;
  modelRelease: number | null;
  propertyRelease: number | null;
  hasPeople: number | null;
  isEditorial: number | null;
}
