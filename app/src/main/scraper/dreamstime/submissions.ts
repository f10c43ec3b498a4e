import { systemClock } from '../../common/clock.ts';
import type { RawAssetRecord } from '../../database/records.ts';
import type { DetailsReading } from '../items/details.ts';
import {
  type FoundItems, type StatusLists, type StatusSyncResult, createItemRecorder, compareCount, syncStatusLists,
} from '../items/statusSync.ts';
import { lookInPage } from '../pages/pageScript.ts';
import type { PageTools } from '../pages/pageTools.ts';
import { getPauseMs } from '../pages/requestKit.ts';
import type { ScrapeWindow } from '../pages/scrapeWindow.ts';
import { readWholeList } from '../pages/wholeList.ts';
import type { SubmissionSyncContext } from '../readers.ts';
import { loadPage, NO_ITEMS, site } from './page.ts';
import { findOnlineItems } from './portfolio.ts';
import {
  type ListCard, type StatusList, OPEN_STATUSES, STATUS_LISTS, getListCounts, normalizeAsset, normalizeItem,
} from './submissionStatus.ts';

const CARDS = '.upload-item, .account-list__item';

interface StatusListReader {
  /** The items that a list shows. */
  readList(list: StatusList): Promise<ListCard[]>;
  /** Those of the items that are online. */
  findOnlineItems(ids: string[]): Promise<RawAssetRecord[]>;
}

export function createReader(scrapeWindow: ScrapeWindow, clock = systemClock, details?: DetailsReading): StatusListReader {
  async function readList({ key, path }: StatusList): Promise<ListCard[]> {
    const cards = await readWholeList(scrapeWindow, CARDS, isOpen => loadPage(scrapeWindow, {
      step: `${key} list`,
      address: path,
      isOpen,
      find: () => lookInPage(scrapeWindow, readCards, CARDS, NO_ITEMS),
      isBlank: found => !found.some(({ id }) => id),
      pauseMs: getPauseMs(clock.random),
      clock,
    }));
    return cards.filter(({ id }) => id);
  }

  return { readList, findOnlineItems: ids => findOnlineItems(scrapeWindow, ids, clock, details) };
}

export async function syncSubmissions(
  context: SubmissionSyncContext, reader = createReader(context.scrapeWindow, context.clock, context.details),
): Promise<StatusSyncResult> {
  const { accountSummary, log } = context;

  async function readLists(): Promise<StatusLists> {
    const counts = getListCounts(accountSummary);
    const lists: StatusLists = { submissions: [], isComplete: true, warnings: [] };
    for (const list of STATUS_LISTS.filter(({ key }) => counts[key] !== 0)) {
      const { key, status, showsAll } = list;
      const count = counts[key];
      const cards = await reader.readList(list);
      log(`[dreamstime] ${key}: ${cards.length} item(s)${count === null ? '' : ` of ${count}`}.`);
      lists.submissions.push(...cards.map(card => normalizeItem(card, status)));
      if (!showsAll) continue;
      if (count !== null) compareCount(lists, `Dreamstime: the ${key} list`, cards.map(({ id }) => id!), count);
      // The list can have more files than its page shows, and only a count would tell.
      else if (cards.length > 0) lists.isComplete = false;
    }
    return lists;
  }

  async function findMissing(sourceIds: string[]): Promise<FoundItems> {
    const assets = await reader.findOnlineItems(sourceIds);
    log(`[dreamstime] ${assets.length} of ${sourceIds.length} item(s) that left the open lists are online.`);
    return { submissions: assets.map(normalizeAsset), assets };
  }

  return syncStatusLists(context, {
    siteName: site.name, openStatuses: OPEN_STATUSES, readLists, findMissing,
  });
}

export const recordOnlineSubmissions = createItemRecorder(normalizeAsset);

/** Runs in the page. Null while it shows neither items nor that there are none. */
function readCards(page: PageTools, selector: string, emptyText: RegExp): ListCard[] | null {
  // The next figure can follow a number without a space.
  const readApart = (part: Node): string => (part instanceof Text ? part.data : ` ${Array.from(part.childNodes, readApart).join('')} `);
  const cards = page.findAllShown(selector).map((card): ListCard => {
    const link = card.querySelector<HTMLElement>('a[data-id], a[href*="/upload/edit"]');
    // Rows can keep their files' numbers folded up.
    const ownId = card.matches('.upload-item') ? card.id : /File ID\W{0,5}(\d+)/.exec(readApart(card).replace(/\s+/g, ' '))?.[1];
    const name = card.querySelector<HTMLElement>('.js-filenamefull');
    return {
      id: [ownId, link?.dataset.id, /edit\D*(\d+)/.exec(link?.getAttribute('href') ?? '')?.[1]]
        .find(id => /^\s*\d+\s*$/.test(id ?? '')) ?? null,
      fileName: name?.dataset.text ?? page.text(name),
      badge: page.text('.extension', card),
      date: /Date:\s*([a-z]+\.? \d{1,2}, \d{4})/i.exec(card.textContent!.replace(/\s+/g, ' '))?.[1] ?? null,
      thumb: page.picture(card),
    };
  });
  // A single one without a number can be a file that the site is still taking in. More of them hold the places of others.
  const isShown = cards.length === 1 || cards.some(({ id }) => id) || emptyText.test(page.shownText('body')!);
  return isShown ? cards : null;
}
