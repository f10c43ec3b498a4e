import type { AgencyId } from './agencies.ts';

/** What the contributor has at each agency, and which files are where. */
export interface PortfolioOverview {
  /** All six, whether or not they are connected. */
  agencies: PortfolioAgencySummary[];
  overlap: PortfolioOverlap;
}

export interface PortfolioAgencySummary {
  id: AgencyId;
  name: string;
  artistName: string | null;
  contributorId: string | null;
  /** In US dollars. Null without any transaction, as are the downloads. */
  lifetimeEarnings: number | null;
  lifetimeDownloads: number | null;
  /** As the agency counts its items. Null for what can't be read, or what the agency doesn't tell apart. */
  counts: Record<PortfolioCount | 'aiPhotos' | 'aiVideos', number | null> & { scrapedAt: string | null };
  links: { profile: string; earnings: string; downloads: string; portfolio: string };
  lastSync: string | null;
}

export type PortfolioCount = 'total' | 'photos' | 'illustrations' | 'vectors' | 'videos';

/** A file is one, at however many agencies it is. */
export interface PortfolioOverlap {
  matchableUniqueAssets: number;
  unmatchedAssetRecords: number;
  /** Files by the number of agencies that have them; the last are at four or more. */
  coverage: { one: number; two: number; three: number; four: number };
  agencies: OverlapAgency[];
}

export interface OverlapAgency {
  id: AgencyId;
  name: string;
  /** Items, and the files among them: an item without a file name can't be found at other agencies. */
  stored: number;
  matchable: number;
  unmatched: number;
  exclusive: number;
  shared: number;
  /** How many of the shared files another agency has. */
  partners: Partial<Record<AgencyId, number>>;
  /** What the agency itself counts, and how many of these are not stored. */
  reported: number | null;
  missingFromDatabase: number | null;
}

const DISTRIBUTIONS = [
  'content', 'photoDimensions', 'photoRatio', 'fileSize', 'videoResolution', 'videoRatio', 'fps', 'duration', 'releases',
  'exclusive', 'keywords',
] as const;

/** What the portfolio consists of. */
export interface PortfolioDistributions {
  agency: AgencyId | 'all';
  assetCount: number;
  cards: DistributionCard[];
}

export interface DistributionCard {
  id: (typeof DISTRIBUTIONS)[number];
  title: string;
  /** Files that the card is about. */
  total: number;
  known: number;
  /** Null where a file can count more than once. */
  unknown: number | null;
  rows: DistributionRow[];
  overlapping?: true;
}

export interface DistributionRow {
  label: string;
  count: number;
  /** Of the known ones. */
  percent: number;
}

/** What is missing or unknown is the first page of everything. */
export interface PortfolioSearchQuery {
  query?: string;
  agency?: AgencyId | 'all';
  media?: PortfolioMedia;
  page?: number;
}

export const PORTFOLIO_MEDIA = ['all', 'images', 'videos'] as const;
type PortfolioMedia = (typeof PORTFOLIO_MEDIA)[number];

export interface PortfolioSearchPage {
  query: string;
  agency: AgencyId | 'all';
  media: PortfolioMedia;
  page: number;
  pageSize: number;
  /** Files on all pages. */
  total: number;
  items: PortfolioSearchItem[];
}

export interface PortfolioSearchItem {
  /** By which the file's details are asked for. */
  key: string;
  title: string;
  originalFilename: string | null;
  mediaType: AssetKind;
  thumbnailUrl: string | null;
  uploadDate: string | null;
  agencies: { id: AgencyId; assetId: string; publicUrl: string | null }[];
  missingMetadata: ('title' | 'filename' | 'keywords' | 'dimensions')[];
}

export type AssetKind = 'Photo' | 'Video' | 'Illustration' | 'Vector' | 'AI photo' | 'AI video';

/** One file as each agency has it. */
export interface PortfolioAssetDetails {
  key: string;
  title: string;
  originalFilename: string | null;
  mediaType: AssetKind;
  thumbnailUrl: string | null;
  agencies: PortfolioAgencyListing[];
}

/** Flags are 1, 0 or, where the agency doesn't say, null. */
export interface PortfolioAgencyListing {
  agencyId: AgencyId;
  agencyName: string;
  assetId: string;
  title: string | null;
  originalFilename: string | null;
  publicUrl: string | null;
  uploadDate: string | null;
  status: string | null;
  assetType: AssetKind;
  width: number | null;
  height: number | null;
  duration: number | null;
  fps: number | null;
  fileSize: number | null;
  /** The list as the agency gave it, or a text with commas. */
  keywords: unknown;
  isExclusive: number | null;
  isEditorial: number | null;
  hasModelRelease: number | null;
  hasPropertyRelease: number | null;
  hasPeople: number | null;
  isGenTech: number | null;
  contentTier: number | null;
  contentTiers: unknown;
  priceAmount: number | null;
  priceCurrency: string | null;
  priceText: string | null;
}

/** What one agency has, with gaps filled from the same files at other agencies. */
export interface AgencyPortfolioExport {
  agencyId: AgencyId;
  agencyName: string;
  assets: PortfolioExportAsset[];
}

export interface PortfolioExportAsset extends Pick<
  PortfolioAgencyListing,
  'originalFilename' | 'title' | 'uploadDate' | 'width' | 'height' | 'fileSize' | 'duration' | 'fps' | 'isExclusive'
  | 'isEditorial' | 'hasModelRelease' | 'hasPropertyRelease' | 'hasPeople' | 'isGenTech' | 'contentTier' | 'contentTiers'
  | 'priceAmount' | 'priceCurrency' | 'priceText' | 'keywords'
> {
  /** The same for the same file at another agency; null without a file name. */
  matchKey: string | null;
  mediaType: AssetKind;
}

/** The files of several agencies, each once. */
export interface UniquePortfolioExport {
  agencyIds: AgencyId[];
  agencyNames: Partial<Record<AgencyId, string>>;
  assets: UniquePortfolioGroup[];
}

export interface UniquePortfolioGroup {
  originalFilename: string | null;
  agencies: Partial<Record<AgencyId, PortfolioExportAsset>>;
}
