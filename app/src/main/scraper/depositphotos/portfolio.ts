import type { AgencyConfig } from '../../../shared/agencies.ts';
import { readAmount } from '../../common/amounts.ts';
import { type Clock, systemClock } from '../../common/clock.ts';
import type { RawAssetRecord } from '../../database/records.ts';
import { keepKnown } from '../items/details.ts';
import { createItemReader, type ItemList, readTogether } from '../items/itemScan.ts';
import { openPage } from '../pages/openPage.ts';
import { inPage } from '../pages/pageScript.ts';
import type { PageTools } from '../pages/pageTools.ts';
import { requestDocument } from '../pages/requestDocument.ts';
import type { ScrapePage } from '../pages/scrapeWindow.ts';
import { readSiteDay } from '../pages/siteDates.ts';
import { readItem, readTabCount, readTypeTabs, site, type SiteItem, TYPE_TABS, type TypeTab } from './page.ts';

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

/** The items that the store lacks, newest first in each type. */
export const getAssetDetails = createItemReader(openItemLists);

/** A list for each type that has files. */
export async function openItemLists(
  scrapeWindow: ScrapePage, _agency: AgencyConfig, clock = systemClock,
): Promise<ItemList<ListRow>[]> {
  await openPage(scrapeWindow, site, {
    step: 'online list tabs',
    address: '/files.html',
    // `getPortfolio` has just left the window on this page.
    isOpen: scrapeWindow.getUrl() === `${site.origin}/files.html`,
    proof: TYPE_TABS,
    clock,
  });
  const tabs = await inPage(scrapeWindow, readTypeTabs, TYPE_TABS);
  return TYPES.flatMap(type => {
    const count = readCountOfType(tabs, type);
    return count ? createItemList(scrapeWindow, type, count, clock) : [];
  });
}

/** The record of a file with its details. */
export function buildRecord(item: SiteItem, { listTitle, ...known }: RawAssetRecord): RawAssetRecord {
  const { title, thumbnail: _, ...details } = buildItemRecord(item, String(known.sourceId));
  const shownTitle = listTitle ?? known.title;
  return {
    ...keepKnown(known, details),
    title,
    // The list's title can differ from that in the details. By it, a later reading tells whether the list's has changed.
    ...(shownTitle !== title && { listTitle: shownTitle }),
  };
}

/** The stored record, or that of a new file, with what the list says now. */
export function updateRecord(stored: RawAssetRecord | null, row: ListRow): RawAssetRecord {
  const { id, cells: [, title], type } = row;
  const known = stored ?? { sourceId: id, type, itemUrl: `${site.origin}/${id}` };
  const isSameTitle = title === (known.listTitle ?? known.title);
  return { ...known, ...readFigures(row), ...(!isSameTitle && { title, listTitle: undefined }) };
}

function readFigures({ cells, thumb }: ListRow): RawAssetRecord {
  const [, , onlineDate = '', views = '', downloads = '', earned = '', revenueShare = ''] = cells;
  return {
    thumbnail: thumb,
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
    keywords: (item.keywords ?? []).map(({ keyword_name: name }) => name).filter(Boolean),
    thumbnail: item.thumb || null,
    itemUrl: `${site.origin}/${id}`,
  };
}

function createItemList(scrapeWindow: ScrapePage, type: string, firstCount: number, clock: Clock): ItemList<ListRow> {
  let count = firstCount;
  let pageSize = 0;
  return {
    site,
    type,
    clock,
    readPage: async (page, rowsBefore) => {
      const { rows, tabs } = await readRows(scrapeWindow, type, page, clock);
      count = readCountOfType(tabs, type) ?? count;
      pageSize = Math.max(pageSize, rows.length);
      return { rows, total: count, isLast: rowsBefore + rows.length >= count || page * pageSize >= count };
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

function readRows(
  scrapeWindow: ScrapePage, type: string, page: number, clock: Clock,
): Promise<{ rows: ListRow[]; tabs: TypeTab[] }> {
  const path = `/files${page > 1 ? `/page${page}` : ''}.html?type=${type}`;
  const request = { step: `online list ${type}`, path, proof: 'table', clock };
  return requestDocument(scrapeWindow, site, request, pickRows, readTypeTabs, TYPE_TABS);
}

/** Runs in the page. */
function pickRows(
  page: PageTools, content: Document, readTabs: typeof readTypeTabs, tabs: string,
): { rows: ListRow[]; tabs: TypeTab[] } {
  return {
    rows: Array.from(content.querySelectorAll('tr.online-table-row'), row => {
      const picture = row.querySelector('img');
      return {
        id: row.id.trim(),
        cells: page.texts('td', row),
        thumb: picture?.getAttribute('src') ?? null,
        type: picture?.getAttribute('data-type') ?? null,
      };
    }),
    tabs: readTabs(page, tabs, content),
  };
}

/** Null where the page doesn't say. */
function readCountOfType(tabs: TypeTab[], type: string): number | null {
  const tab = tabs.find(each => each.type === type);
  return tab ? readTabCount(tab.text) : null;
}
