import type { Clock } from '../../common/clock.ts';
import type { RawAssetRecord } from '../../database/records.ts';
import type { PageTools } from '../pages/pageTools.ts';
import { requestDocument } from '../pages/requestDocument.ts';
import type { ScrapePage } from '../pages/scrapeWindow.ts';
import { requireOwnAddress } from '../pages/site.ts';
import { nullIfMissing } from '../pages/siteError.ts';
import { site } from './page.ts';

const UNITS: Record<string, number> = { kb: 1024, mb: 1024 ** 2, gb: 1024 ** 3 };

interface SizeRow {
  name: string | null;
  resolution: string;
  extension: string;
}

interface License {
  code: string | null;
  isDisabled: boolean;
}

/** What an item's page tells its buyers. */
export type PublicPage = ReturnType<typeof pickPublicPage>;

const NO_PAGE: PublicPage = { description: null, keywords: '', uploadDate: null, stamp: null, licenses: [], sizes: [] };

interface Variant {
  name: string | null;
  width: number;
  height: number;
  sizeBytes: number | null;
  format: string | null;
}

/** Null when the item has no public page: it can stand on the list before it gets one. */
export async function readPublicPage(
  window: ScrapePage, address: string | null, clock: Clock,
): Promise<PublicPage | null> {
  const step = 'public page';
  if (address === null) throw new Error('Dreamstime public page: unexpected item link');
  const request = { step, path: requireOwnAddress(site, step, address), proof: '.item-preview', clock };
  return nullIfMissing(requestDocument(window, site, request, pickPublicPage));
}

export function buildPublicDetails(publicPage: PublicPage | null, itemUrl: string | null): RawAssetRecord {
  const { description, keywords, uploadDate, stamp, licenses, sizes } = publicPage ?? NO_PAGE;
  const listLicenses = (areDisabled: boolean): string[] => {
    return licenses.flatMap(({ code, isDisabled }) => (code && isDisabled === areDisabled ? [code] : []));
  };
  const isVideo = /-video\d+$/.test(itemUrl ?? '') || /footage|video/i.test(stamp ?? '');
  return {
    description,
    keywords: keywords.split(',').map(keyword => keyword.trim()).filter(Boolean),
    licenseStamp: stamp,
    isEditorial: readEditorialFlag(stamp ?? ''),
    extendedLicenses: listLicenses(false),
    extendedLicensesUnavailable: listLicenses(true),
    publicUploadDate: uploadDate?.slice(0, 10) ?? null,
    // The largest picture for sale is not always the original, the largest video is.
    ...(isVideo && buildVideoDetails(sizes)),
  };
}

/** Null when the row tells no size in pixels. */
export function parseVariant({ name, resolution, extension }: SizeRow): Variant | null {
  const text = `${resolution} ${extension}`;
  const [, width, height] = /(\d+)\s*x\s*(\d+)\s*px/i.exec(text) ?? [];
  if (!width) return null;
  const [, size, unit = ''] = /(\d+(?:\.\d+)?)\s*([kmg]b)/i.exec(text) ?? [];
  const [format = null] = /\b(?:jpe?g|tiff?|png|mov|mp4|avi|mpe?g|wmv|webm)\b/i.exec(text) ?? [];
  return {
    name,
    width: Number(width),
    height: Number(height),
    sizeBytes: size ? Math.round(Number(size) * UNITS[unit.toLowerCase()]!) : null,
    format: format && format.toLowerCase(),
  };
}

function buildVideoDetails(sizes: SizeRow[]): RawAssetRecord {
  const [largest] = sizes.map(parseVariant).filter(variant => variant !== null)
    .sort((a, b) => b.width * b.height - a.width * a.height || (b.sizeBytes ?? 0) - (a.sizeBytes ?? 0));
  return {
    width: largest?.width ?? null,
    height: largest?.height ?? null,
    fileSizeBytes: largest?.sizeBytes ?? null,
    fileFormat: largest?.format ?? null,
    videoVariant: largest?.name ?? null,
  };
}

function readEditorialFlag(stamp: string): boolean | null {
  if (/^editorial/i.test(stamp)) return true;
  return /^royalty[- ]free/i.test(stamp) ? false : null;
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
    licenses: Array.from(content.querySelectorAll('.licenses-table__item'), (item): License => {
      const input = item.querySelector('input');
      return { code: input?.id || null, isDisabled: input?.disabled ?? false };
    }),
    sizes: Array.from(content.querySelectorAll('.size'), (row): SizeRow => ({
      name: page.text('.size__name', row) || null,
      resolution: page.text('.size__res', row) ?? '',
      extension: page.text('.size__ext', row) ?? '',
    })),
  };
}
