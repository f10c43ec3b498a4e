import { type RawRecord, readFirst, toRecord, toText } from '../../database/assetDb/helpers.ts';
import type { RawAssetRecord } from '../../database/records.ts';

/** A sold item that the store lacks, or holds without the name of its file. */
export interface SoldAssetCandidate {
  /** The item's number at the agency. */
  sourceAssetId: string;
  assetType: string | null;
  /** On many statements this is the name of the file, on others a number. */
  alternateAssetNumber: string | null;
  existingAsset: RawAssetRecord | null;
}

/** What an item's page carries as data. */
export interface AssetDetail {
  asset: RawRecord;
  [field: string]: unknown;
}

/**
 * Where the page has what a record of the public portfolio holds, the preferred place first. Absent values are null, so
 * that resolved items look like scanned ones.
 */
const SOURCES: Record<string, string[]> = {
  seoDuration: ['clipLength'],
  filmPreviewUrl: ['filmCompUrl', 'deliveryUrls.FilmComp.Url', 'videoTemplatePreviewUrl'],
  eventName: ['primaryEvent.name'],
  eventId: ['eventId', 'primaryEvent.id'],
  eventDate: ['primaryEvent.date'],
  thumbUrl: ['thumb612Url', 'deliveryUrls.Thumb612', 'deliveryUrls.Comp', 'compUrl', 'thumbUrl', 'assetPreview'],
  uploadDate: ['dateSubmittedVideo', 'dateSubmitted'],
  shortTitle: ['title'],
  seoTitle: ['title'],
  localizedCaption: ['localizedCaption', 'caption'],
  seoCaption: ['localizedCaption', 'caption'],
  maxDimensions: ['actualMaxDimensions', 'assetDimensions'],
  artist: ['artist', 'photographer', 'contributor.display_name'],
  contributorDisplayName: ['contributor.display_name', 'artist', 'photographer'],
  contributorMemberName: ['contributor.member_name', 'artist', 'photographer'],
  collectionName: ['collectionDisplayName'],
  isEmbeddable: ['embeddable'],
  usageInfo: ['allowedUseText'],
  ...Object.fromEntries([
    'family', 'licenseType', 'clipLength', 'filmDefinition', 'istockCollection', 'dateSubmitted', 'dateCreated', 'title',
    'caption', 'collectionCode', 'landingUrl', 'isOffline', 'orientation', 'videoTemplateApp', 'videoTemplateAppVersion',
    'videoTemplateDimensions', 'objectName', 'location', 'actualMaxDimensions', 'assetDimensions', 'ratio', 'deliveryUrls',
    'assetPreview', 'compUrl', 'mainImageUrl', 'mainWebPUrl', 'highResCompUrl', 'filmCompUrl', 'downloadableFilmCompUrl',
    'masteredTo', 'releaseType', 'isCreative', 'isEditorial', 'isImage', 'isIllustration', 'isVector', 'isRoyaltyFree',
    'collectionDisplayName',
  ].map(name => [name, [name]])),
  // Only the search knows these.
  ...Object.fromEntries([
    'agreement', 'cirActionCount', 'eventUrlSlug', 'slot', 'isAnalogArchive', 'isCallForImage', 'collapsedImageCount',
    'collapsedVideoCount',
  ].map(name => [name, []])),
};

/** False when the page has none of them. */
const FLAG_SOURCES: Record<string, string[]> = {
  editorialOnly: ['isEditorialUseOnly', 'isEditorial'],
  isIstockSignature: ['isSignatureImage', 'isIstockExclusive'],
  isExclusiveContent: ['exclusiveContent', 'isIstockExclusive'],
  is360: ['is360Image', 'isAsset360'],
};

/** Empty when the page has none. */
const LISTS = ['agreements', 'agreementDetails', 'editorialProducts', 'imageSizes', 'keywords', 'keyFrames'];

const METADATA = ['editable', 'isAiEditable', 'versionCount', 'metaTags', 'categories', 'keywordsView'];

/**
 * The item's record from its public page, laid over the stored one. The store keeps only the last record of an item: what the
 * page doesn't have must be in it too.
 */
export function buildResolvedAsset(component: AssetDetail, candidate: SoldAssetCandidate, finalUrl: string): RawAssetRecord {
  const { asset } = component;
  const { existingAsset, sourceAssetId: sourceId } = candidate;
  const isVideo = candidate.assetType === 'video';
  const keywords = (Array.isArray(asset.keywords) ? asset.keywords : []) as { text?: string; type?: string }[];
  const lastSize = Array.isArray(asset.imageSizes) ? asset.imageSizes.at(-1) : null;
  return {
    // An item that was on no list may still be on none.
    reconciliationReason: existingAsset ? 'missing_original_filename' : 'missing_asset',
    ...existingAsset,
    sourceId,
    id: sourceId,
    assetId: sourceId,
    // For some videos, the page has a name of the agency's own.
    originalFilename: candidate.alternateAssetNumber ?? toFilename(asset.objectName),
    ...pick(asset, SOURCES, null),
    ...pick(asset, FLAG_SOURCES, false),
    ...Object.fromEntries(LISTS.map(name => [name, asset[name] ?? []])),
    altText: toRecord(component.metaTags).seoAlt ?? asset.title ?? asset.caption ?? null,
    fileType: lastSize?.contentType ?? null,
    assetType: asset.assetType ?? (isVideo ? 'film' : 'image'),
    mediaType: capitalizeValue(asset.mediaType),
    quality: capitalizeValue(asset.quality),
    releaseCode: asset.releaseType === 'no_release_required' ? 'NRR' : asset.releaseType ?? null,
    colorIndexes: [],
    people: keywords.find(({ type }) => type === 'NumberOfPeople')?.text ?? '',
    keywordTexts: keywords.map(({ text }) => text).filter(Boolean),
    isAiEditable: component.isAiEditable ?? null,
    isFilm: asset.isFilm ?? isVideo,
    resolvedFromEarnings: true,
    resolvedFromUrl: finalUrl,
    earningsAlternateAssetNumber: candidate.alternateAssetNumber,
    assetDetail: { ...toRecord(existingAsset?.assetDetail), ...asset },
    assetDetailMetadata: {
      ...toRecord(existingAsset?.assetDetailMetadata),
      ...Object.fromEntries(METADATA.map(name => [name, component[name] ?? null])),
    },
  };
}

/** A stored item that lacks only the name of its file, which the statement has. */
export function completeFromStatement(candidate: SoldAssetCandidate): RawAssetRecord {
  return {
    reconciliationReason: 'missing_original_filename',
    ...candidate.existingAsset,
    originalFilename: candidate.alternateAssetNumber,
    earningsAlternateAssetNumber: candidate.alternateAssetNumber,
    resolvedFromEarnings: true,
    filenameSource: 'getty_earnings',
  };
}

/** The trimmed text; null when it stands for no name. */
export function toFilename(value: unknown): string | null {
  const name = toText(value);
  return /^(null|undefined)?$/i.test(name) ? null : name;
}

function pick(asset: RawRecord, sources: Record<string, string[]>, fallback: false | null): RawRecord {
  return Object.fromEntries(Object.entries(sources).map(([name, keys]) => [name, readFirst(asset, keys) ?? fallback]));
}

function capitalizeValue(value: unknown): unknown {
  return typeof value === 'string' ? value.charAt(0).toUpperCase() + value.slice(1) : value ?? null;
}
