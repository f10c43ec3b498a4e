import type { Database } from 'better-sqlite3';

import type { AgencyId } from '../../../shared/agencies.ts';
import { formatLocalDate } from '../../../shared/calendar.ts';
import { systemClock } from '../../common/clock.ts';
import { parseJson } from '../../database/assetDb/helpers.ts';
import {
  type NormalizedSubmission, getSubmissionIds, getSubmissionsByStatus,
} from '../../database/assetDb/submissionsStore.ts';
import { createDetailsReading } from '../items/details.ts';
import {
  type FoundItems, type StatusLists, type StatusSyncContext, type StatusSyncResult, createItemRecorder,
  isWholeList, syncStatusLists,
} from '../items/statusSync.ts';
import { SUBMISSION_STATUS } from '../items/submissionStatus.ts';
import { openPage } from '../pages/openPage.ts';
import { createSettledLook } from '../pages/pageLoading.ts';
import { inPage, lookInPage } from '../pages/pageScript.ts';
import type { PageTools } from '../pages/pageTools.ts';
import { getPauseMs } from '../pages/requestKit.ts';
import type { ScrapePage } from '../pages/scrapeWindow.ts';
import { readItem, readTypeTabs, site, type SiteItem, TYPE_TABS } from './page.ts';
import { buildItemRecord } from './portfolio.ts';
import {
  type ListCounts, type MenuLink, type StatusList, OPEN_STATUSES, STATUS_LISTS, normalizeItem, parseMenuCounts,
  parseTypeTabs,
} from './submissionStatus.ts';

const MAX_LIST_PAGES = 200;
/** So many of the items that left the lists are looked for in one update: the sales have to wait for them. */
const MOST_LOOKUPS = 200;

/** The lists show their items in two ways. */
const ITEMS = { rows: 'tr.dp-item', pictures: 'img.itemeditor__thumb' };
const MENU = 'a[href="/files/pending.html"]';
/** The site can count items over an empty list. It never says that a list is empty: after this time, it is. */
const EMPTY_SETTLED_MS = 3000;

interface ListPage {
  ids: string[];
  /** The addresses of the list's pages that this one names, each a path with its query. */
  pages: string[];
  hasOther: boolean;
}

interface StatusListReader {
  readCounts(): Promise<ListCounts>;
  /** Every item on a list that has some. */
  readListIds(list: StatusList): Promise<string[]>;
  /** Null when the site has no such item. */
  readItem(id: string): Promise<SiteItem | null>;
}

export function createReader(scrapeWindow: ScrapePage, clock = systemClock): StatusListReader {
  const pause = (): Promise<void> => clock.sleep(getPauseMs(clock.random));

  async function readListIds({ key, path }: StatusList): Promise<string[]> {
    const firstPage = await openListPage(key, path, TYPE_TABS);
    const tabs = parseTypeTabs(await inPage(scrapeWindow, readTypeTabs, TYPE_TABS));
    if (tabs.length === 0) return readPages(key, path, firstPage);
    const ids: string[] = [];
    for (const { type } of tabs.filter(({ count }) => count > 0)) {
      await pause();
      ids.push(...await readPages(`${key} ${type}`, `${path}?type=${encodeURIComponent(type)}`));
    }
    return [...new Set(ids)];
  }

  /** Goes by the pages' own links to each other. */
  async function readPages(label: string, firstAddress: string, firstPage?: ListPage): Promise<string[]> {
    const ids = new Set<string>();
    const addresses = new Set([firstAddress]);
    // The set grows while it is gone through.
    for (const address of addresses) {
      if (address !== firstAddress) await pause();
      const page = address === firstAddress && firstPage ? firstPage : await openListPage(label, address);
      for (const id of page.ids) ids.add(id);
      for (const other of page.pages) addresses.add(other);
      if (addresses.size > MAX_LIST_PAGES) {
        throw new Error(`Depositphotos ${label} list: more than ${MAX_LIST_PAGES} pages`);
      }
    }
    return [...ids];
  }

  /** Waits for the list's items, or for the element that can stand there `instead`. */
  async function openListPage(label: string, address: string, instead?: string): Promise<ListPage> {
    const look = () => lookInPage(scrapeWindow, readListPage, ITEMS, instead);
    const getSettledMs = ({ ids, hasOther }: ListPage): number => (ids.length > 0 || hasOther ? 0 : EMPTY_SETTLED_MS);
    return openPage(scrapeWindow, site, {
      step: `${label} list`, address, proof: MENU, find: createSettledLook(look, getSettledMs, clock), clock,
    });
  }

  return {
    readCounts: async () => {
      await openPage(scrapeWindow, site, { step: 'status counts', address: '/files.html', proof: MENU, clock });
      return parseMenuCounts(await inPage(scrapeWindow, readLinks));
    },
    readListIds,
    readItem: async id => {
      await pause();
      return readItem(scrapeWindow, id, clock);
    },
  };
}

export async function syncSubmissions(
  context: StatusSyncContext & { scrapeWindow: ScrapePage }, reader = createReader(context.scrapeWindow, context.clock),
): Promise<StatusSyncResult> {
  const { db, agencyId, log, clock = systemClock, details = createDetailsReading(clock) } = context;
  const readDetails = async (id: string): Promise<SiteItem | null> => (
    await details.read('item details', id, () => reader.readItem(id)) ?? null);

  async function readLists(save: (submissions: NormalizedSubmission[]) => void): Promise<StatusLists> {
    const lists: StatusLists = { submissions: [], isComplete: true, warnings: [] };
    const counts = await reader.readCounts();
    for (const list of STATUS_LISTS.filter(({ key }) => counts[key] > 0)) {
      const { key, status } = list;
      const count = counts[key];
      // Each id becomes part of an address.
      const ids = (await reader.readListIds(list)).filter(id => /^\d+$/.test(id));
      log(`[depositphotos] ${key}: ${ids.length} of ${count} item(s).`);
      if (!isWholeList(ids.length, count)) {
        lists.isComplete = false;
        lists.warnings.push(
          `Depositphotos: the ${key} list shows ${count} item(s) but ${ids.length} were read. `
          + 'Nothing is marked gone this run.',
        );
      }
      const storedItems = readStoredItems(db, agencyId, list);
      for (const id of ids) {
        const storedItem = storedItems.get(id);
        const item = storedItem ?? await readDetails(id);
        if (item) {
          const submission = normalizeItem({ ...item, deposit_item_id: id }, status);
          // A new item is saved at once: thousands of rejected ones take hours, and an interrupted sync goes on there.
          if (storedItem) lists.submissions.push(submission);
          else save([submission]);
        } else {
          lists.isComplete = false;
          lists.warnings.push(`Depositphotos: item details missing for an item in the ${key} list.`);
        }
      }
    }
    return lists;
  }

  /** Asks for each item: one that the contributor brings back stands deep in the online list, where no scan comes. */
  async function findMissing(sourceIds: string[]): Promise<FoundItems> {
    const isComplete = sourceIds.length <= MOST_LOOKUPS;
    const found = { submissions: [], assets: [], isComplete } as Required<FoundItems>;
    const storedItems = new Map(isComplete ? [] : STATUS_LISTS.flatMap(list => [...readStoredItems(db, agencyId, list)]));
    const reactivatedIds = new Set(getSubmissionIds(db, agencyId, { statuses: [SUBMISSION_STATUS.DEACTIVATED] }));
    const today = formatLocalDate(new Date(clock.now()));
    for (const id of sourceIds.slice(0, MOST_LOOKUPS)) {
      const item = await readDetails(id);
      if (item?.status !== 'approved') {
        // When not all are looked for, these are saved as gone now, so that the next update goes on with the others.
        const submission = normalizeItem({ ...storedItems.get(id), deposit_item_id: id }, SUBMISSION_STATUS.GONE);
        if (!isComplete) found.submissions.push(submission);
        continue;
      }
      found.submissions.push(normalizeItem({ ...item, deposit_item_id: id }, SUBMISSION_STATUS.ONLINE));
      // An item's details don't tell since when it is online. A new one counts from today: the last refresh hasn't met it.
      const record = buildItemRecord(item, id);
      found.assets.push(reactivatedIds.has(id) ? record : { ...record, onlineDate: today });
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

/** The list's items as stored, which no refresh asks for again: the rejected ones alone can be thousands. */
function readStoredItems(db: Database, agencyId: AgencyId, { status }: StatusList): Map<string, SiteItem> {
  const rows = getSubmissionsByStatus(db, agencyId, status);
  return new Map(rows.map(row => [row.source_id, parseJson(row.raw_json) as SiteItem]));
}

/** Runs in the page, as the one below. */
function readListPage(_page: PageTools, { rows, pictures }: typeof ITEMS, other?: string): ListPage {
  const ids = [
    ...Array.from(document.querySelectorAll(rows), row => row.id),
    ...Array.from(document.querySelectorAll<HTMLElement>(pictures), picture => picture.dataset.id ?? ''),
  ];
  const links = document.querySelectorAll<HTMLAnchorElement>('a[data-page][href]');
  return {
    ids: [...new Set(ids.map(id => id.trim()))].filter(Boolean),
    pages: [...links].filter(({ origin }) => origin === location.origin).map(link => link.pathname + link.search),
    hasOther: other !== undefined && document.querySelector(other) !== null,
  };
}

function readLinks(page: PageTools): MenuLink[] {
  return Array.from(document.querySelectorAll('a[href]'), link => {
    return { path: link.getAttribute('href')!, text: page.text(link)! };
  });
}
