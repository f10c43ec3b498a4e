import type { Clock } from '../../common/clock.ts';
import { withChallengeRecovery } from '../pages/botCheck.ts';
import type { PageTools } from '../pages/pageTools.ts';
import { requestDocument } from '../pages/requestDocument.ts';
import type { ScrapePage, ScrapeWindow } from '../pages/scrapeWindow.ts';
import { createStructureError } from '../pages/site.ts';
import { parseListTotal, parsePageCount, readPageCounters, site } from './page.ts';

export const LIST = '.account-list, .account-pagination__counter';

export interface ListRow {
  id: string | null;
  title: string | null;
  url: string | null;
  thumb: string | null;
  /** "Level 3 | 12 downloads" */
  meta: string;
  /** "File ID: 123 Uploaded: 05 March 2024 … online since: 12 March 2024" */
  info: string;
}

export interface ListPage {
  rows: ListRow[];
  total: number | null;
  pages: number | null;
}

/** What an item's statistics tell. */
export interface ItemDetails {
  filename: string | null;
  description: string | null;
}

/** A page of the online files, the highest number first. */
export async function readListPage(scrapeWindow: ScrapeWindow, page: number, clock: Clock): Promise<ListPage> {
  const path = `/account/online-files?orderc=id&itemstype=all&orderm=DESC&pg=${page}`;
  const request = { step: 'online list', path, proof: LIST, clock };
  const { rows, counters } = await withChallengeRecovery(scrapeWindow, site, '/account/online-files', () => {
    return requestDocument(scrapeWindow, site, request, pickRows, readPageCounters);
  }, clock);
  return { rows, total: parseListTotal(counters), pages: parsePageCount(counters) };
}

export async function readItem(scrapeWindow: ScrapePage, id: string, clock: Clock): Promise<ItemDetails> {
  const request = { step: 'item details', path: `/account/earnings-stats?imageid=${id}`, proof: 'body', clock };
  const details = buildItemDetails(await requestDocument(scrapeWindow, site, request, (_page, content) => {
    return content.body.textContent!.split('\n').map(line => line.trim()).filter(Boolean);
  }));
  if (!details) throw createStructureError(site, request.step);
  return details;
}

/**
 * The name stands behind its label, or alone below it, and two lines further the beginning of the description. Null without
 * the label, which stands there also when the file has no name.
 */
export function buildItemDetails(lines: readonly string[]): ItemDetails | null {
  const texts = lines.filter(line => !/^download\s+excel$/i.test(line));
  // Words can be held together by other blanks.
  const label = /^original\s+filename\s+was:\s*/i;
  const start = texts.findIndex(line => label.test(line));
  if (start === -1) return null;
  const name = texts[start]!.replace(label, '');
  const isBelow = name === '' && /\.[a-z\d]{2,5}$/i.test(texts[start + 1] ?? '');
  const end = isBelow ? start + 1 : start;
  return { filename: (isBelow ? texts[end] : name) || null, description: texts[end + 2] ?? null };
}

/** Runs in the page. */
function pickRows(
  page: PageTools, content: Document, readCounters: typeof readPageCounters,
): { rows: ListRow[]; counters: string } {
  const rows = Array.from(content.querySelectorAll('.account-list__item'), (item): ListRow => {
    const link = item.querySelector<HTMLAnchorElement>('a.account-list__title');
    const info = page.text('.js-d-text', item) ?? '';
    return {
      id: /File ID\D{0,3}(\d+)/.exec(info)?.[1] ?? null,
      title: page.text(link),
      url: link?.href || null,
      thumb: item.querySelector('img')?.getAttribute('src') ?? null,
      meta: page.text('.account-list__text p', item) ?? '',
      info,
    };
  });
  return { rows, counters: readCounters(page, content) };
}
