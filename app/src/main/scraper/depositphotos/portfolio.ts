import type { AgencyConfig } from '../../../shared/agencies.ts';
import { readAmount } from '../../common/amounts.ts';
import { type Clock, systemClock } from '../../common/clock.ts';
import type { RawAssetRecord } from '../../database/records.ts';
import { createItemReader, type ItemList, readTogether } from '../items/itemScan.ts';
import { openPage } from '../pages/openPage.ts';
import { inPage } from '../pages/pageScript.ts';
import type { PageTools } from '../pages/pageTools.ts';
import { requestDocument } from '../pages/requestDocument.ts';
import { getPauseMs } from '../pages/requestKit.ts';
import type { ScrapePage } from '../pages/scrapeWindow.ts';
import { readSiteDay } from '../pages/siteDates.ts';
import { unlessBroken } from '../pages/siteError.ts';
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

export function buildRecord(item: SiteItem, row: ListRow): RawAssetRecord {
  const { id, cells: [, title], type } = row;
  const record = buildItemRecord(item, id);
  return {
    ...record,
    type: item.type || type,
    ...readFigures(row),
    // The list's title can differ from that in the details. By it, a later reading tells whether the list's has changed.
    ...(title !== record.title && { listTitle: title }),
  };
}

/** The stored record with what the list says now. */
function updateRecord(stored: RawAssetRecord, row: ListRow): RawAssetRecord {
  const [, title] = row.cells;
  const isSameTitle = title === (stored.listTitle ?? stored.title);
  return { ...stored, ...readFigures(row), ...(!isSameTitle && { title }) };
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
    groupSize: ITEM_CONCURRENCY,
    readItems: async rows => {
      await clock.sleep(getPauseMs(clock.random, 500, 1000));
      // The list's own title stands in for all details of an item that the site can't show.
      const items = await readTogether(rows, ({ id, cells: [, title] }) => unlessBroken(readItem(scrapeWindow, id, clock), { title }));
      return items.flatMap((item, index) => (item ? [buildRecord(item, rows[index]!)] : []));
    },
    update: updateRecord,
    isIncomplete: stored => !stored.filename_orig,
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
