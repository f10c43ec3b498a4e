import { formatLocalDate } from '../../../shared/calendar.ts';
import { systemClock } from '../../common/clock.ts';
import { parseJson } from '../../database/assetDb/helpers.ts';
import { getSubmissionsByStatus, type NormalizedSubmission } from '../../database/assetDb/submissionsStore.ts';
import type { RawAssetRecord } from '../../database/records.ts';
import { createDetailsReading } from '../items/details.ts';
import { MOST_UNLISTED } from '../items/nextPage.ts';
import {
  type FoundItems, type StatusLists, type StatusSyncContext, type StatusSyncResult, createItemRecorder,
  compareCount, syncStatusLists,
} from '../items/statusSync.ts';
import { SUBMISSION_STATUS, type SubmissionStatus } from '../items/submissionStatus.ts';
import type { PageTools } from '../pages/pageTools.ts';
import { getPauseMs } from '../pages/requestKit.ts';
import type { ScrapePage } from '../pages/scrapeWindow.ts';
import { createStructureError } from '../pages/site.ts';
import { nullIfMissing } from '../pages/siteError.ts';
import { readWholeList } from '../pages/wholeList.ts';
import { readItem, readPage, site, type SiteItem } from './page.ts';
import { buildItemRecord } from './portfolio.ts';
import {
  type ListCounts, type StatusList, OPEN_STATUSES, STATUS_LISTS, hasMenuCounts, normalizeItem, parseMenuCounts,
} from './submissionStatus.ts';

/** The lists show their items in two ways. */
const ITEMS = 'tr.dp-item, img.itemeditor__thumb';
/** Each update reads so much of a list at most: the sales have to wait for it. */
const MAX_LIST_PAGES = 200;
/** So many of the items that left the lists are looked for in one update: the sales have to wait for them. */
const MOST_LOOKUPS = 200;

interface ListPage {
  ids: string[];
  /** The addresses of further pages, each a path with its query, and those of the types that have files. */
  pages: string[];
  types: string[];
}

interface StatusListReader {
  readCounts(): Promise<ListCounts>;
  /** Every item on a list that has `count` of them, as often as it is shown. */
  readListIds(list: StatusList, count: number): Promise<string[]>;
  /** Null when the site has no such item. */
  readItem(id: string): Promise<SiteItem | null>;
}

export function createReader(scrapeWindow: ScrapePage, clock = systemClock): StatusListReader {
  /** Some lists show each type by itself. */
  async function readListIds(list: StatusList, count: number): Promise<string[]> {
    const showsAll = ({ ids }: ListPage): boolean => new Set(ids).size >= count;
    // The types can come after the items of the first one.
    const first = await openList(list, list.path, page => page.types.length > 0 || showsAll(page));
    // Where all files are of one type, they can be there already.
    if (first.types.length === 0 || (first.types.length === 1 && showsAll(first))) return readLinkedPages(list, list.path, first);
    const found: string[] = [];
    for (const start of first.types) found.push(...await readLinkedPages(list, start));
    return found;
  }

  /** Goes by the pages' own links to each other. */
  async function readLinkedPages(list: StatusList, start: string, first?: ListPage): Promise<string[]> {
    // By what it shows: the first page has two addresses. Behind the last one, a site can show it again, or nothing, and lead on.
    const pages = new Map<string, string[]>([['', []]]);
    const addresses = new Set([start]);
    // The set grows while it is gone through.
    for (const address of addresses) {
      const page = address === start && first ? first : await openList(list, address);
      if (pages.has(page.ids.join())) continue;
      pages.set(page.ids.join(), page.ids);
      for (const other of page.pages) if (addresses.size < MAX_LIST_PAGES) addresses.add(other);
    }
    return [...pages.values()].flat();
  }

  async function openList({ key }: StatusList, address: string, isFilled = hasItems): Promise<ListPage> {
    let page!: ListPage;
    const open = async (isOpen: boolean | 'maybe' | 'asItIs'): Promise<string[]> => {
      const request = { step: `${key} list`, address, isOpen, pauseMs: getPauseMs(clock.random), clock };
      page = await readPage(scrapeWindow, request, readListPage, isFilled, ITEMS);
      // The site can count items over an empty list. But it can also show its news in place of a page.
      return isOpen !== 'maybe' || isFilled(page) || hasItems(page) ? page.ids : open(false);
    };
    const ids = await readWholeList(scrapeWindow, ITEMS, isOpen => open(isOpen || 'maybe'));
    return { ...page, ids: ids.filter(Boolean) };
  }

  return {
    readCounts: async () => {
      const request = { step: 'status counts', address: '/files.html', proof: 'a[href="/files/pending.html"]', clock };
      return parseMenuCounts(await readPage(scrapeWindow, request, readLinks, hasMenuCounts));
    },
    readListIds,
    readItem: async id => {
      await clock.sleep(getPauseMs(clock.random));
      // The contributor can have deleted it.
      return nullIfMissing(readItem(scrapeWindow, id, clock));
    },
  };
}

function hasItems({ ids }: ListPage): boolean {
  return ids.some(Boolean);
}

export async function syncSubmissions(
  context: StatusSyncContext & { scrapeWindow: ScrapePage }, reader = createReader(context.scrapeWindow, context.clock),
): Promise<StatusSyncResult> {
  const { db, agencyId, log, clock = systemClock, details = createDetailsReading(clock) } = context;
  const rows = OPEN_STATUSES.flatMap(status => getSubmissionsByStatus(db, agencyId, status));
  const stored = new Map(rows.map(row => [row.source_id, { status: row.status, item: parseJson(row.raw_json) as SiteItem }]));
  /** Undefined when the site refuses them. */
  const readDetails = (id: string) => details.read('item details', id, () => reader.readItem(id));

  async function readLists(save: (submissions: NormalizedSubmission[]) => void): Promise<StatusLists> {
    const lists: StatusLists = { submissions: [], isComplete: true, warnings: [] };
    const counts = await reader.readCounts();
    for (const list of STATUS_LISTS.filter(({ key }) => counts[key] > 0)) {
      const { key, status } = list;
      const count = counts[key];
      // Each id becomes part of an address.
      const ids = (await reader.readListIds(list, count)).filter(id => /^\d+$/.test(id));
      log(`[depositphotos] ${key}: ${ids.length} of ${count} item(s).`);
      // A few can be counted over an empty list. In place of more, the site has shown another page.
      if (ids.length === 0 && count > MOST_UNLISTED) throw createStructureError(site, `${key} list`);
      compareCount(lists, `Depositphotos: the ${key} list`, ids, count);
      for (const id of new Set(ids)) {
        const known = stored.get(id);
        // No refresh asks for them again: the rejected ones alone can be thousands.
        const hasDetails = known?.status === status && known.item.status !== undefined;
        const item = hasDetails ? known.item : await readDetails(id) ?? known?.item;
        const submission = normalizeItem({ ...item, deposit_item_id: id }, status);
        // A new item is saved at once: thousands of rejected ones take hours, and an interrupted sync goes on there.
        if (hasDetails) lists.submissions.push(submission);
        else save([submission]);
      }
    }
    return lists;
  }

  /** Asks for each item: one that the contributor brings back stands deep in the online list, where no scan comes. */
  async function findMissing(sourceIds: string[]): Promise<FoundItems> {
    const found = { submissions: [] as NormalizedSubmission[], assets: [] as RawAssetRecord[] };
    const today = formatLocalDate(new Date(clock.now()));
    for (const [index, id] of sourceIds.entries()) {
      const { status, item: known } = stored.get(id)!;
      const item = index < MOST_LOOKUPS ? await readDetails(id) : undefined;
      if (item === undefined) {
        // It stays as it is, and the next update looks for it.
        found.submissions.push(normalizeItem({ ...known, deposit_item_id: id }, status as SubmissionStatus));
      } else if (item?.status === 'approved') {
        found.submissions.push(normalizeItem({ ...item, deposit_item_id: id }, SUBMISSION_STATUS.ONLINE));
        // An item's details don't tell since when it is online. A new one counts from today: the last refresh hasn't met it.
        const isNew = status !== SUBMISSION_STATUS.DEACTIVATED;
        found.assets.push({ ...buildItemRecord(item, id), ...(isNew && { onlineDate: today }) });
      }
    }
    log(`[depositphotos] ${found.assets.length} of ${sourceIds.length} item(s) that left the open lists are online.`);
    return found;
  }

  return syncStatusLists(context, {
    siteName: site.name, openStatuses: OPEN_STATUSES, readLists, findMissing,
  });
}

export const recordOnlineSubmissions = createItemRecorder(item => {
  return normalizeItem({ ...item, status: String(item.status ?? 'approved') }, SUBMISSION_STATUS.ONLINE);
});

/** Runs in the page, as the one below. */
function readListPage(page: PageTools, items: string): ListPage {
  const readLinks = (selector: string, wanted = /^/): string[] => {
    const links = Array.from(document.querySelectorAll<HTMLAnchorElement>(selector));
    return links.filter(({ origin, text }) => origin === location.origin && wanted.test(text))
      .map(link => link.pathname + link.search);
  };
  return {
    ids: page.findAllShown(items).map(item => (item.matches('img') ? item.dataset.id ?? '' : item.id).trim()),
    pages: readLinks('a[data-page][href]:not([aria-disabled="true"])'),
    types: readLinks('a[href^="?type="]', /\(\s*[1-9]/),
  };
}

function readLinks(page: PageTools): Record<string, string> {
  // A menu for narrow windows can stand before the shown one, and have no numbers.
  return page.readNamed('a[href]', link => {
    const text = page.text(link)!;
    // The number of an empty list can be hidden.
    return [link.getAttribute('href'), /\d$/.test(text) ? text : link.textContent!];
  });
}
