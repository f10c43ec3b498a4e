/*
 * Shows a file in a dialog, merged from what each agency lists about it. The head is filled at
 * once from the search result, and again from the details when they arrive. The body keeps one
 * line per agency, while fields, title and keywords are merged over all listings. A reader in
 * listFields returns null for a value that an agency does not have.
 */
import type { PortfolioAgencyListing, PortfolioAssetDetails, PortfolioSearchItem } from '../../../../shared/portfolio.ts';
import { createPicture } from '../../controls/picture.ts';
import { createButton, createElement, createSwatch, findElement } from '../../elements.ts';
import { formatDate, NO_VALUE } from '../../texts/formats.ts';
import { defineDialog } from '../defineDialog.ts';
import { mergedBoolean, mergedValues, mergeKeywords } from './merging.ts';
import { fileSize, number, openExternal, tr, writeLabel } from './texts.ts';

const dialog = defineDialog<PortfolioAssetDetails, { key: string }>({
  page: 'portfolio',
  dialog: 'portfolio-detail-modal',
  status: 'portfolio-detail-loading',
  body: 'portfolio-detail-body',
  loading: 'portfolio.loadingDetails',
  failure: 'portfolio.detailError',
  load: query => window.api.getPortfolioAssetDetails(query),
  draw: renderAssetDetail,
});

/** Shows everything that the agencies say about a file. */
export function openAssetDetail(item: PortfolioSearchItem): void {
  // The head comes first, so that the dialog names the file while its details are still loading.
  showHead(item);
  dialog.open({ key: item.key });
}

/**
 * Takes just the two fields that search results and details have in common. An empty title falls
 * back to the file name, then to a general word.
 */
function showHead({ title, originalFilename }: Pick<PortfolioAssetDetails, 'title' | 'originalFilename'>): void {
  findElement('portfolio-detail-title').textContent = title || originalFilename || tr('asset');
  findElement('portfolio-detail-filename').textContent = originalFilename || tr('filenameMetadataMissing');
}

function renderAssetDetail(details: PortfolioAssetDetails): void {
  const { thumbnailUrl, agencies } = details;
  showHead(details);
  const body = findElement('portfolio-detail-body');
  body.replaceChildren(
    createElement('div', { className: 'file-preview' }, createPicture(thumbnailUrl, tr('noPreview'))),
    createElement('div', { className: 'file-records' },
      createSection('availableAt', createElement('ul', { className: 'file-listings' }, ...agencies.map(createListing))),
      createElement('dl', { className: 'file-fields' }, ...listFields(agencies)),
      createSection('title', createElement('p', {}, mergedValues(agencies, ({ title }) => title) ?? NO_VALUE)),
      createSection('keywords', createKeywords(mergeKeywords(agencies)))));
  // The body element is reused for every file, so it could otherwise open where the last one was
  // scrolled to.
  body.scrollTop = 0;
}

function createSection(heading: string, content: HTMLElement): HTMLElement {
  return createElement('section', {}, createElement('h3', {}, tr(heading)), content);
}

function createListing({ agencyId, agencyName, assetId, status, publicUrl }: PortfolioAgencyListing): HTMLElement {
  const line = createElement('li', {},
    createSwatch(),
    createElement('strong', {}, agencyName),
    createElement('small', {}, [`${tr('assetId')}: ${assetId || NO_VALUE}`, writeLabel(status ?? '')].filter(Boolean).join(' · ')));
  line.dataset.agency = agencyId;
  // Without a public address the line has no button at all.
  if (publicUrl) line.append(createButton('button--ghost button--small', () => void openExternal(publicUrl), tr('openAsset')));
  return line;
}

/**
 * Reads each field from all listings in a fixed order. Values go through mergedValues and flags
 * through mergedBoolean, where agencies can contradict each other.
 */
function listFields(listings: readonly PortfolioAgencyListing[]): HTMLElement[] {
  const values = (read: Parameters<typeof mergedValues>[1]) => mergedValues(listings, read);
  const flags = (read: Parameters<typeof mergedBoolean>[1]) => mergedBoolean(listings, read);
  return [
    detailField('originalFilename', values(({ originalFilename }) => originalFilename)),
    detailField('mediaType', values(({ assetType }) => writeLabel(assetType))),
    detailField('uploaded', values(({ uploadDate }) => formatDate(uploadDate))),
    detailField('dimensions', values(({ width, height }) => (
      width && height ? `${number(width)} × ${number(height)}` : null))),
    detailField('fileSize', values(listing => fileSize(listing.fileSize))),
    detailField('duration', values(({ duration }) => (duration === null ? null : `${number(duration)} s`))),
    detailField('videoFps', values(({ fps }) => number(fps))),
    detailField('exclusiveFile', flags(({ isExclusive }) => isExclusive)),
    detailField('editorial', flags(({ isEditorial }) => isEditorial)),
    detailField('modelRelease', flags(({ hasModelRelease }) => hasModelRelease)),
    detailField('propertyRelease', flags(({ hasPropertyRelease }) => hasPropertyRelease)),
    detailField('people', flags(({ hasPeople }) => hasPeople)),
    detailField('generativeAi', flags(({ isGenTech }) => isGenTech)),
    detailField('contentTier', values(({ contentTier }) => contentTier)),
    detailField('contentTiers', values(({ contentTiers }) => describeTiers(contentTiers))),
    detailField('price', values(describePrice)),
  ];
}

function detailField(label: string, value: string | null): HTMLElement {
  return createElement('div', {}, createElement('dt', {}, tr(label)), createElement('dd', {}, value ?? NO_VALUE));
}

/**
 * The type is open, so the shape decides: [1, 2] becomes "1, 2", an object with keys becomes its
 * JSON, and {} or null becomes null. Object() is what keeps Object.keys from throwing on null.
 */
function describeTiers(tiers: unknown): string | null {
  if (Array.isArray(tiers)) return tiers.join(', ');
  return Object.keys(Object(tiers)).length > 0 ? JSON.stringify(tiers) : null;
}

/**
 * The agency's own wording wins. Otherwise 49 with USD gives "USD 49", and without a currency the
 * trim leaves "49". An amount of 0 or null counts as no price.
 */
function describePrice({ priceText, priceAmount, priceCurrency }: PortfolioAgencyListing): string | null {
  return priceText || (priceAmount ? `${priceCurrency ?? ''} ${priceAmount}`.trim() : null);
}

function createKeywords(keywords: readonly string[]): HTMLElement {
  // The list is never left blank: without keywords the usual sign for no value takes its place.
  if (keywords.length === 0) return createElement('p', {}, createElement('em', {}, NO_VALUE));
  return createElement('div', { className: 'chips' },
    ...keywords.map(keyword => createElement('span', { className: 'badge' }, keyword)));
}
