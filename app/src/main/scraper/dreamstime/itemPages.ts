import { warn } from '../../../platform/logger.ts';
import type { Clock } from '../../common/clock.ts';
import type { RawAssetRecord } from '../../database/records.ts';
import { type DetailsReading, keepKnown } from '../items/details.ts';
import { readTogether } from '../items/itemScan.ts';
import { withChallengeRecovery } from '../pages/botCheck.ts';
import type { PageTools } from '../pages/pageTools.ts';
import { requestDocument } from '../pages/requestKit.ts';
import type { ScrapePage, ScrapeWindow } from '../pages/scrapeWindow.ts';
import { requireOwnAddress } from '../pages/site.ts';
import { ChallengeError, nullIfMissing, SiteError } from '../pages/siteError.ts';
import { site } from './page.ts';

/** Where the user answers a bot check. */
const ACCOUNT = { address: '/account', proof: '.dashboard-stats li' };
/** Half a page of the list. */
const ITEM_CONCURRENCY = 5;
const UNITS: Record<string, number> = { kb: 1024, mb: 1024 ** 2, gb: 1024 ** 3 };

/** A size in which the file is sold, with all that its row says: "1920x1080px 25.5MB mov". */
interface SizeRow {
  name: string | null;
  text: string;
}

/** What an item's page tells its buyers. */
export type PublicPage = ReturnType<typeof pickPublicPage>;

const NO_PAGE: PublicPage = { description: null, keywords: '', uploadDate: null, stamp: null, licenses: [], sizes: [] };
const NO_SIZE = { width: null, height: null, fileSizeBytes: null, fileFormat: null, videoVariant: null };

/** What an item's statistics tell. */
export interface ItemDetails {
  filename: string | null;
  description: string | null;
}

/** Each item takes two pages: its statistics and what buyers see. One that has just left the site has neither. */
export function readDetails(scrapeWindow: ScrapeWindow, clock: Clock) {
  const addDetails = async (items: RawAssetRecord[], details: DetailsReading): Promise<RawAssetRecord[]> => {
    const found = await withChallengeRecovery(scrapeWindow, site, ACCOUNT, isLast => readTogether(items, async item => {
      const id = String(item.sourceId);
      const read = <Found>(page: string, request: () => Promise<Found>): Promise<Found | undefined> => (
        details.read(page, id, () => request().catch((error: Error) => {
          // It is this page alone that the site never opens.
          throw isLast && error instanceof ChallengeError ? new SiteError(error.message) : error;
        })));
      const publicPage = await read('public page', () => nullIfMissing(readPublicPage(scrapeWindow, item.itemUrl as string | null, clock)));
      // What has left the site has neither page. Where buyers still see it, its statistics have moved.
      const readStatistics = () => readItem(scrapeWindow, id, clock);
      const statistics = await read('item details', () => (publicPage === null ? nullIfMissing(readStatistics()) : readStatistics()));
      if (statistics === null) return null;
      return buildRecord(item, statistics, publicPage);
    }), clock);
    const left = found.filter(item => item !== null);
    const [nameless, unclear] = ['filename_orig', 'isEditorial'].map(field => left.filter(item => item[field] === null).length);
    if (nameless) warn(`[dreamstime] ${nameless} item(s) have no original file name and cannot be matched across agencies.`);
    if (unclear) warn(`[dreamstime] ${unclear} item(s) have an editorial flag that could not be read.`);
    return left;
  };
  return { groupSize: ITEM_CONCURRENCY, pauseMs: [1200, 1600] as const, addDetails };
}

/** The record of an item with its details. What the site refuses of them is undefined. */
export function buildRecord(
  known: RawAssetRecord, statistics: ItemDetails | undefined, publicPage: PublicPage | null | undefined,
): RawAssetRecord {
  const { description = null, ...details }: RawAssetRecord = publicPage === undefined
    ? {} : buildPublicDetails(publicPage, known.itemUrl as string | null);
  return {
    ...keepKnown(known, { filename_orig: statistics?.filename ?? null, ...details }),
    // The item's statistics cut the description short.
    description: description ?? known.description ?? statistics?.description ?? null,
  };
}

function readItem(scrapeWindow: ScrapePage, id: string, clock: Clock): Promise<ItemDetails> {
  const request = { step: 'item details', path: `/account/earnings-stats?imageid=${id}`, proof: 'body', clock };
  return requestDocument(scrapeWindow, site, request, (_page, content, build) => {
    // Where the site saves on blanks, its lines end with their elements only.
    for (const end of content.querySelectorAll('br, p, div, li, td, h1, h2, h3')) end.after('\n');
    return build(content.body.textContent!.split('\n').map(line => line.trim()).filter(Boolean));
  }, buildItemDetails);
}

/**
 * Runs in the page. The name stands behind its label, or alone below it, and two lines further the beginning of the description.
 * Null without the label, which stands there also when the file has no name.
 */
export function buildItemDetails(lines: readonly string[]): ItemDetails | null {
  const texts = lines.filter(line => !/^download\s+excel$/i.test(line));
  // Words can be held together by other blanks.
  const label = /original\s+filename\s+was:\s*(.*)/i;
  const start = texts.findIndex(line => label.test(line));
  if (start === -1) return null;
  const name = label.exec(texts[start]!)![1]!;
  const isBelow = name === '' && /\.[a-z\d]{2,5}$/i.test(texts[start + 1] ?? '');
  const end = isBelow ? start + 1 : start;
  return { filename: (isBelow ? texts[end] : name) || null, description: texts[end + 2] ?? null };
}

/** An item stands on the list before it has a public page, or a link to it. */
async function readPublicPage(window: ScrapePage, address: string | null, clock: Clock): Promise<PublicPage | null> {
  if (address === null) return null;
  const step = 'public page';
  const request = { step, path: requireOwnAddress(site, step, address), proof: '.item-preview', clock };
  return requestDocument(window, site, request, pickPublicPage);
}

export function buildPublicDetails(publicPage: PublicPage | null, itemUrl: string | null): RawAssetRecord {
  const { description, keywords, uploadDate, stamp, licenses, sizes } = publicPage ?? NO_PAGE;
  const listLicenses = (areDisabled: boolean): string[] => (
    licenses.filter(({ code, isDisabled }) => code && isDisabled === areDisabled).map(({ code }) => code));
  const isVideo = /-video\d+$/.test(itemUrl ?? '') || /footage|video/i.test(stamp ?? '');
  return {
    description,
    keywords: keywords.split(',').map(keyword => keyword.trim()).filter(Boolean),
    licenseStamp: stamp,
    isEditorial: /^editorial/i.test(stamp ?? '') || (/^royalty[- ]free/i.test(stamp ?? '') ? false : null),
    extendedLicenses: listLicenses(false),
    extendedLicensesUnavailable: listLicenses(true),
    publicUploadDate: uploadDate?.slice(0, 10) ?? null,
    // The largest picture for sale is not always the original, the largest video is.
    ...(isVideo && findLargest(sizes)),
  };
}

function findLargest(sizes: SizeRow[]): RawAssetRecord {
  const [largest = NO_SIZE] = sizes.flatMap(row => parseSize(row) ?? [])
    .sort((a, b) => b.width * b.height - a.width * a.height || (b.fileSizeBytes ?? 0) - (a.fileSizeBytes ?? 0));
  return largest;
}

/** Null when the row tells no size in pixels. */
export function parseSize({ name, text }: SizeRow) {
  const [, width, height] = /(\d+)\s*x\s*(\d+)\s*px/i.exec(text) ?? [];
  if (!width) return null;
  const [, size, unit = ''] = /(\d+(?:\.\d+)?)\s*([kmg]b)/i.exec(text) ?? [];
  const [format = null] = /\b(?:jpe?g|tiff?|png|mov|mp4|avi|mpe?g|wmv|webm)\b/i.exec(text) ?? [];
  return {
    width: Number(width),
    height: Number(height),
    fileSizeBytes: size ? Math.round(Number(size) * UNITS[unit.toLowerCase()]!) : null,
    fileFormat: format && format.toLowerCase(),
    videoVariant: name,
  };
}

/** Runs in the page. */
function pickPublicPage(page: PageTools, content: Document) {
  let facts: Record<string, unknown> = {};
  try {
    facts = JSON.parse(content.querySelector('script[type="application/ld+json"]')!.textContent!) ?? {};
  } catch {
    // Without these facts, the item has neither a description nor keywords here.
  }
  const toText = (value: unknown): string | null => (value ? String(value) : null);
  return {
    description: toText(facts.description),
    keywords: toText(facts.keywords) ?? '',
    uploadDate: toText(facts.uploadDate ?? facts.datePublished),
    stamp: page.text('.item-preview__stamp', content) || null,
    licenses: Array.from(content.querySelectorAll<HTMLInputElement>('.licenses-table__item input'), ({ id, disabled }) => (
      { code: id, isDisabled: disabled })),
    sizes: Array.from(content.querySelectorAll('.size'), (row): SizeRow => (
      { name: page.text('.size__name', row) || null, text: page.texts('.size__res, .size__ext', row).join(' ') })),
  };
}
