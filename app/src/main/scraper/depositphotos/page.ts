import { addresses } from '../../addresses.ts';
import { readCount } from '../../common/amounts.ts';
import type { Clock } from '../../common/clock.ts';
import { isStructure, parseJson, toRecord } from '../../database/assetDb/helpers.ts';
import type { PageTools } from '../pages/pageTools.ts';
import { requestText } from '../pages/requestDocument.ts';
import type { ScrapePage } from '../pages/scrapeWindow.ts';
import { type AgencySite, createStructureError } from '../pages/site.ts';
import { nullIfMissing } from '../pages/siteError.ts';

export const site: AgencySite = {
  id: 'depositphotos', name: 'Depositphotos', origin: addresses.agencies.depositphotos.main,
};

/** Above every list of files: each type with the number of its files. */
export const TYPE_TABS = 'a[href^="?type="]';

export interface TypeTab {
  type: string;
  text: string;
}

/** A file as the site's edit dialog gets it: what the readers take of it. */
export interface SiteItem {
  deposit_item_id?: string | number;
  title?: string;
  description?: string;
  filename_orig?: string;
  type?: string;
  /** "approved" when it is online. */
  status?: string;
  width?: number | string;
  height?: number | string;
  is_editorial?: string;
  keywords?: { keyword_name?: string }[];
  thumb?: string;
}

/** Runs in the page. */
export function readTypeTabs(_page: PageTools, tabs: string, scope: ParentNode = document): TypeTab[] {
  return Array.from(scope.querySelectorAll<HTMLAnchorElement>(tabs), link => {
    return { type: link.getAttribute('href')!.slice('?type='.length), text: link.textContent ?? '' };
  });
}

/** The number in "Images (1,234)"; null when there is none. */
export function readTabCount(text: string): number | null {
  return readCount(/\(\s*(\d[\d.,\s]*)\)/.exec(text)?.[1] ?? '');
}

/** Null when the site has no such item. */
export async function readItem(window: ScrapePage, id: string, clock: Clock): Promise<SiteItem | null> {
  const request = {
    step: 'item details', path: `/files/getitem/${id}`, headers: { 'X-Requested-With': 'XMLHttpRequest' }, clock,
  };
  return nullIfMissing(requestText(window, site, request, text => {
    const answer = parseJson(text);
    if (!isStructure(answer)) throw createStructureError(site, request.step);
    return (toRecord(answer.data)[id] ?? null) as SiteItem | null;
  }));
}
