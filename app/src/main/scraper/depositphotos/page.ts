import { addresses } from '../../addresses.ts';
import { readCount } from '../../common/amounts.ts';
import type { Clock } from '../../common/clock.ts';
import { isStructure, parseJson, toRecord } from '../../database/assetDb/helpers.ts';
import { openPage } from '../pages/openPage.ts';
import { inPage } from '../pages/pageScript.ts';
import type { PageTools } from '../pages/pageTools.ts';
import { requestText } from '../pages/requestKit.ts';
import type { ScrapePage } from '../pages/scrapeWindow.ts';
import { type AgencySite, createStructureError } from '../pages/site.ts';
import { nullIfMissing } from '../pages/siteError.ts';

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
  keywords?: { keyword_name?: string }[];
  thumb?: string;
}

/** The tabs above the list of files that are online. */
export async function openTypeTabs(window: ScrapePage, step: string, clock: Clock): Promise<TypeTabs> {
  await openPage(window, site, { step, address: '/files.html', isOpen: 'maybe', proof: 'a[href^="?type="]', clock });
  return inPage(window, readTypeTabs);
}

/** Runs in the page. */
export function readTypeTabs(_page: PageTools, content: ParentNode = document): TypeTabs {
  const tabs = Array.from(content.querySelectorAll('a[href^="?type="]'));
  return Object.fromEntries(tabs.map(tab => [tab.getAttribute('href')!.slice('?type='.length), tab.textContent!]));
}

/** The number of files that the tab tells; null when there is none. */
export function readTabCount(tab = ''): number | null {
  return readCount(/\(\s*(\d[\d.,\s]*)\)/.exec(tab)?.[1] ?? '');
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
