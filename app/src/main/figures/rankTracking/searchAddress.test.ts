/*
 * Runs a table of searches through searchUrl, one test for each row, and compares the result with
 * the whole address. A row holds only what follows the agency's site, which is put in front from
 * SEARCH_SITES.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';

import { SEARCH_SITES, searchUrl } from './searchAddress.ts';

// The pages also cover the limits: NaN and 0 become 1, and page 9 at Getty is capped to 5.
for (const [agencyId, phrase, mediaType, page, expected] of [
  ['adobe', 'blue sky', 'all', 1, '/search?k=blue%20sky&order=relevance&search_page=1'],
  ['adobe', 'a&b', 'illustration', 2,
    '/search?k=a%26b&order=relevance&search_page=2&filters%5Bcontent_type%3Aphoto%5D=1'],
  ['adobe', 'sky', 'ai-video', 1, '/search?k=sky&order=relevance&search_page=1&filters%5Bcontent_type%3Avideo%5D=1'],
  ['shutterstock', ' Blue  Sky', 'ai-image', 2, '/search/blue-sky?page=2&image_type=photos&mode=ai'],
  ['shutterstock', 'Blue Sky', 'video', 2, '/video/search/blue-sky?page=2'],
  ['shutterstock', 'sky', 'illustration', Number.NaN, '/search/sky?page=1&image_type=illustrations'],
  ['getty', 'sky', 'video', 9, '/search/2/film?phrase=sky&page=5'],
  ['pond5', 'Ä', 'all', 0, '/search?kw=%C3%84&page=1'],
  ['pond5', 'sky', 'ai-image', 3, '/search?kw=sky&media=photo&page=3'],
] as const) {
  test(`${agencyId}, ${mediaType}: ${expected}`, () => {
    assert.equal(searchUrl(agencyId, phrase, mediaType, page), SEARCH_SITES[agencyId] + expected);
  });
}
