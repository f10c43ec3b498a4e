import { addresses } from '../../addresses.ts';
import { readCount } from '../../common/amounts.ts';
import type { Clock } from '../../common/clock.ts';
import { isStructure, parseJson, toRecord } from '../../database/assetDb/helpers.ts';
import { toCleanText } from '../items/submissionStatus.ts';
import { openPage, type PageRequest } from '../pages/openPage.ts';
import { lookInPage, type PageFunction } from '../pages/pageScript.ts';
import type { PageTools } from '../pages/pageTools.ts';
import { requestText } from '../pages/requestKit.ts';
import type { ScrapePage } from '../pages/scrapeWindow.ts';
import { type AgencySite, createStructureError } from '../pages/site.ts';

export const site: AgencySite = {
  id: 'depositphotos', name: 'Depositphotos', origin: addresses.agencies.depositphotos.main,
};

/** The text of each type's tab: { image: "Images (1,234)" }. */
export type TypeTabs = Record<string, string>;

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
  /** A list, where the file has some. */
  keywords?: unknown;
  thumb?: string;
}

/** Opens a page and gives what `read` takes of it, in the page. Where that is not `isFilled`, the site must have refused nothing. */
export function readPage<View, Args extends unknown[]>(
  window: ScrapePage, request: PageRequest<View>, read: PageFunction<Args, View | null>, isFilled: (view: View) => boolean, ...args: Args
): Promise<View> {
  return openPage(window, site, {
    isOpen: 'maybe',
    ...request,
    find: () => lookInPage(window, read, ...args) as Promise<View | null>,
    isBlank: view => !isFilled(view),
  });
}

/** The tabs above the list of files that are online. */
export function openTypeTabs(window: ScrapePage, step: string, clock: Clock): Promise<TypeTabs> {
  const request = { step, address: '/files.html', proof: 'a[href^="?type="]', clock };
  return readPage(window, request, readTypeTabs, tabs => Object.values(tabs).some(readTabCount));
}

/** Runs in the page. */
export function readTypeTabs(_page: PageTools, content: ParentNode = document): TypeTabs {
  const tabs = Array.from(content.querySelectorAll('a[href^="?type="]'));
  return Object.fromEntries(tabs.map(tab => [tab.getAttribute('href')!.slice('?type='.length), tab.textContent!]));
}

/** The number of files that the tab tells: 12 of "4K videos (12 files)"; null when there is none. */
export function readTabCount(tab = ''): number | null {
  return readCount(/\(\s*(\d[\d.,\s]*)(?!\w)/.exec(tab)?.[1] ?? '');
}

/** The keywords as the site's details have them, or as they are stored. */
export function readKeywords(keywords: unknown): string[] {
  return (Array.isArray(keywords) ? keywords : [])
    .flatMap(keyword => toCleanText(typeof keyword === 'object' ? keyword?.keyword_name : keyword) ?? []);
}

/** Null when the site answers without the item. An error doesn't say so: the details can have moved. */
export async function readItem(window: ScrapePage, id: string, clock: Clock): Promise<SiteItem | null> {
  const request = {
    step: 'item details', path: `/files/getitem/${id}`, headers: { 'X-Requested-With': 'XMLHttpRequest' }, clock,
  };
  return requestText(window, site, request, text => {
    const { data } = toRecord(parseJson(text));
    // For an item that it doesn't have, the site answers with an empty list.
    if (!isStructure(data)) throw createStructureError(site, request.step);
    return (data[id] ?? null) as SiteItem | null;
  });
}
