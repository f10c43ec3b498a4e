/*
 * Builds the address of one page of search results at an agency, and turns loosely worded media
 * types into the fixed ones. searchUrl works out page, video flag and encoded phrase once, and the
 * agency's case then puts them under its own parameter names. toMediaType leaves it to the
 * caller's pattern what counts as generated.
 */
import type { SearchedAgencyId, SearchMediaType } from '../../../shared/rankTracking.ts';
import { MOST_GETTY_PAGES } from '../../../shared/rankTracking.ts';
import { addresses } from '../../addresses.ts';
import { toText } from '../../database/assetDb/helpers.ts';

const { adobe, shutterstock, getty, pond5 } = addresses.agencies;

/** Where buyers search. */
export const SEARCH_SITES: Readonly<Record<SearchedAgencyId, string>> = {
  adobe: adobe.public,
  shutterstock: shutterstock.public,
  getty: getty.public,
  pond5: pond5.main,
};

/** One page of the results that a buyer gets for the phrase. */
export function searchUrl(
  agencyId: SearchedAgencyId, phrase: string, mediaType: SearchMediaType, pageNumber: number,
): string {
  // NaN and 0 become 1 through `||`, and Math.max raises negative numbers to 1.
  const page = Math.max(Number(pageNumber) || 1, 1);
  const isVideo = mediaType === 'video' || mediaType === 'ai-video';
  const words = encodeURIComponent(phrase);
  const site = SEARCH_SITES[agencyId];
  switch (agencyId) {
    case 'adobe': {
      const filter = mediaType === 'all' ? '' : `&filters%5Bcontent_type%3A${isVideo ? 'video' : 'photo'}%5D=1`;
      return `${site}/search?k=${words}&order=relevance&search_page=${page}${filter}`;
    }
    case 'shutterstock': {
      // 'all' and both video types have no entry here, so their address gets no image_type.
      const type = { illustration: 'illustrations', photo: 'photos', 'ai-image': 'photos' }[mediaType as string];
      return `${site}/${isVideo ? 'video/search' : 'search'}/${slug(phrase)}?page=${page}`
        + (type ? `&image_type=${type}` : '')
        + (mediaType.startsWith('ai-') ? '&mode=ai' : '');
    }
    case 'getty': {
      const section = isVideo ? 'film' : 'image';
      return `${site}/search/2/${section}?phrase=${words}&page=${Math.min(page, MOST_GETTY_PAGES)}`;
    }
    case 'pond5': {
      const filter = mediaType === 'all' ? '' : `&media=${isVideo ? 'footage' : 'photo'}`;
      return `${site}/search?kw=${words}${filter}&page=${page}`;
    }
  }
}

/** A phrase as part of a path. */
export function slug(text: string): string {
  // Trimming comes first, as outer spaces would else become hyphens: ' Blue  Sky' gives blue-sky.
  return encodeURIComponent(text.trim().toLowerCase().replace(/\s+/g, '-'));
}

export function normalizedSearchMediaType(value: unknown): SearchMediaType {
  return toMediaType(value, /ai/);
}

/** `generated` finds the words for what a machine has made. */
export function toMediaType(value: unknown, generated: RegExp): SearchMediaType {
  // The caller's pattern sees this text too, so it has to expect lower case and hyphens.
  const kind = toText(value).toLowerCase().replaceAll('_', '-');
  const isAi = generated.test(kind);
  // The order decides where words are mixed: 'vector image' is an illustration, since that test
  // comes before the one for images.
  if (/video|footage|clip/.test(kind)) return isAi ? 'ai-video' : 'video';
  if (/illustr|vector/.test(kind)) return 'illustration';
  if (/photo|image/.test(kind)) return isAi ? 'ai-image' : 'photo';
  return 'all';
}
