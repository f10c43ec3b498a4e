import type { AgencyConfig } from '../../../shared/agencies.ts';
import { readAmount } from '../../common/amounts.ts';
import { type Clock, systemClock } from '../../common/clock.ts';
import type { PortfolioSnapshot, RawAssetRecord } from '../../database/records.ts';
import { keepKnown } from '../items/details.ts';
import { createItemReader, type ItemList, readTogether } from '../items/itemScan.ts';
import type { PageTools } from '../pages/pageTools.ts';
import { requestDocument } from '../pages/requestKit.ts';
import type { ScrapePage } from '../pages/scrapeWindow.ts';
import { readSiteDay } from '../pages/siteDates.ts';
import { openTypeTabs, readItem, readKeywords, readTabCount, readTypeTabs, site, type SiteItem, type TypeTabs } from './page.ts';

const TYPES = ['image', 'vector', 'png', 'video', 'audio'];
/** The site answers several requests about as fast as one. */
const ITEM_CONCURRENCY = 4;

interface ListRow {
  id: string;
  /** Picture, title, online date, views, downloads, earnings, revenue share. */
  cells: string[];
  thumb: string | null;
  type: string | null;
}

export async function getPortfolio(
  scrapeWindow: ScrapePage, _agency: AgencyConfig, clock = systemClock,
): Promise<PortfolioSnapshot> {
  const tabs = await openTypeTabs(scrapeWindow, 'portfolio counts', clock);
  return buildPortfolioSnapshot(tabs, new Date(clock.now()).toISOString());
}

export function buildPortfolioSnapshot(tabs: TypeTabs, scrapedAt: string): PortfolioSnapshot {
  // A changed page must not pass for an empty portfolio.
  if (!('image' in tabs)) throw new Error('Depositphotos portfolio counts: image tab not found');
  const [image, png, videos, vectors, audio] = ['image', 'png', 'video', 'vector', 'audio'].map(type => {
    const count = type in tabs ? readTabCount(tabs[type]) : 0;
    if (count === null) throw new Error('Depositphotos portfolio counts: count missing in tab');
    return count;
  }) as [number, number, number, number, number];
  const photos = image + png;
  return { total: photos + videos + vectors + audio, photos, videos, vectors, illustrations: 0, scrapedAt };
}

/** The items that the store lacks, newest first in each type. */
export const getAssetDetails = createItemReader(openItemLists);

/** A list for each type that has files. */
export async function openItemLists(
  scrapeWindow: ScrapePage, _agency: AgencyConfig, clock = systemClock,
): Promise<ItemList<ListRow>[]> {
  const tabs = await openTypeTabs(scrapeWindow, 'online list tabs', clock);
  return TYPES.flatMap(type => {
    const count = readTabCount(tabs[type]);
    return count ? createItemList(scrapeWindow, type, count, clock) : [];
  });
}

/** The record of a file with its details. */
export function buildRecord(item: SiteItem, { listTitle, ...known }: RawAssetRecord): RawAssetRecord {
  const { title, thumbnail: _, ...details } = buildItemRecord(item, String(known.sourceId));
  const shownTitle = listTitle ?? known.title;
  // The list's title can differ from that in the details. By it, a later reading tells whether the list's has changed.
  return { ...keepKnown(known, details), title, ...(shownTitle && shownTitle !== title ? { listTitle: shownTitle } : {}) };
}

/** The stored record, or that of a new file, with what the list says now. */
export function updateRecord(stored: RawAssetRecord | null, row: ListRow): RawAssetRecord {
  const { id, cells: [, title], type } = row;
  const known = stored ?? { sourceId: id, title: null, type, itemUrl: `${site.origin}/${id}` };
  const isSameTitle = !title || title === (known.listTitle ?? known.title);
  return { ...known, ...readFigures(row), ...(!isSameTitle && { title, listTitle: undefined }) };
}

function readFigures({ cells, thumb }: ListRow): RawAssetRecord {
  const [, , onlineDate = '', views = '', downloads = '', earned = '', revenueShare = ''] = cells;
  return {
    thumbnail: completeAddress(thumb),
    onlineDate: readSiteDay(onlineDate),
    views: readAmount(views, 'point'),
    downloads: readAmount(downloads, 'point'),
    earned: readAmount(earned, 'point'),
    revenueShare: revenueShare || null,
  };
}

/** What the item's own details tell. */
export function buildItemRecord(item: SiteItem, id: string): RawAssetRecord {
  return {
    sourceId: id,
    title: item.title || null,
    description: item.description || null,
    filename_orig: item.filename_orig || null,
    type: item.type || null,
    status: item.status ?? null,
    width: item.width ?? null,
    height: item.height ?? null,
    isEditorial: item.is_editorial === 'yes',
    keywords: readKeywords(item.keywords),
    thumbnail: completeAddress(item.thumb),
    itemUrl: `${site.origin}/${id}`,
  };
}

/** The site can leave out its own name, or the protocol. */
function completeAddress(address: string | null = null): string | null {
  return address && (URL.parse(address, site.origin)?.href ?? null);
}

function createItemList(scrapeWindow: ScrapePage, type: string, count: number, clock: Clock): ItemList<ListRow> {
  return {
    site,
    type,
    clock,
    readPage: async (page, attempts) => {
      const path = `/files${page > 1 ? `/page${page}` : ''}.html?type=${type}`;
      const request = { step: `online list ${type}`, path, proof: 'table', attempts, clock };
      const { rows, tabs } = await requestDocument(scrapeWindow, site, request, pickRows, readTypeTabs);
      // Scripts can fill the tabs, and they run in loaded pages only.
      return { rows, total: readTabCount(tabs[type]) || count };
    },
    update: updateRecord,
    groupSize: ITEM_CONCURRENCY,
    pauseMs: [500, 1000],
    addDetails: async (items, details) => {
      const found = await readTogether(items, async item => {
        const id = String(item.sourceId);
        const shown = await details.read('item details', id, () => readItem(scrapeWindow, id, clock));
        return shown ? buildRecord(shown, item) : shown === undefined ? item : null;
      });
      return found.filter(item => item !== null);
    },
  };
}

/** Runs in the page. */
function pickRows(page: PageTools, content: Document, readTabs: typeof readTypeTabs): { rows: ListRow[]; tabs: TypeTabs } {
  const rows = Array.from(content.querySelectorAll('tr.online-table-row'), (row): ListRow => {
    return {
      id: row.id.trim(),
      cells: page.texts('td', row),
      thumb: page.picture(row),
      type: row.querySelector('img')?.dataset.type ?? null,
    };
  });
  return { rows, tabs: readTabs(page, content) };
}
