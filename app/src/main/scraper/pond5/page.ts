import { addresses } from '../../addresses.ts';
import { readCount } from '../../common/amounts.ts';
import { lookInPage } from '../pages/pageScript.ts';
import type { ScrapePage } from '../pages/scrapeWindow.ts';
import type { AgencySite } from '../pages/site.ts';

declare global {
  /** What the site's pages know of the account. `_lpp` stands before their paths in another language. */
  const P5: { _userId?: string | number; _u?: string; _lpp?: string } | undefined;
}

export const site: AgencySite = {
  id: 'pond5', name: 'Pond5', origin: addresses.agencies.pond5.main, signedOutPath: '/',
};

/** The names under which the public profile counts the published items. */
const COUNT_NAMES = new Set([
  'photos', 'videos', 'music tracks', 'music', 'sound effects', 'sfx', 'illustrations', 'after effects', '3d models',
  '3d model',
]);

/** What the public profile tells about the number of items. */
export interface ProfileCounts {
  /** By name in lower case, from the page's records about itself; null when it has none. */
  byName: Record<string, number> | null;
  /** The numbers that the page shows. */
  shown: number[];
}

interface ProfileTexts {
  /** The properties of the author, from each record that has any. */
  records: { name?: unknown; value?: unknown }[][];
  shown: string[];
}

/** Null while the page in the window has no counts. */
export async function findProfileCounts(window: ScrapePage): Promise<ProfileCounts | null> {
  const texts = await lookInPage(window, readProfile);
  const counts = texts && buildProfileCounts(texts);
  return counts && (counts.byName || counts.shown.length > 0) ? counts : null;
}

export function buildProfileCounts({ records, shown }: ProfileTexts): ProfileCounts {
  const counts = records.map(properties => properties
    .map(({ name, value }) => [toName(name), readCount(String(value)) ?? 0] as const)
    .filter(([name]) => COUNT_NAMES.has(name)));
  const found = counts.find(({ length }) => length > 0);
  return { byName: found ? Object.fromEntries(found) : null, shown: shown.map(text => readCount(text) ?? 0) };
}

/** Runs in the page. */
function readProfile(): ProfileTexts {
  const records = Array.from(document.querySelectorAll('script[type="application/ld+json"]'), ({ textContent }) => {
    try {
      return JSON.parse(textContent!).author.additionalProperty;
    } catch {
      return null;
    }
  });
  return {
    records: records.filter(Array.isArray),
    shown: Array.from(document.querySelectorAll('[data-qa^="artist-page-count-"]'), ({ textContent }) => textContent!),
  };
}

function toName(value: unknown): string {
  return String(value).trim().toLowerCase();
}
