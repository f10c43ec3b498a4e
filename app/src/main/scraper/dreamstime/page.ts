import { addresses } from '../../addresses.ts';
import { readCount } from '../../common/amounts.ts';
import { withChallengeRecovery } from '../pages/botCheck.ts';
import { openPage, type PageRequest } from '../pages/openPage.ts';
import type { PageFunction } from '../pages/pageScript.ts';
import type { PageTools } from '../pages/pageTools.ts';
import { type DocumentRequest, requestDocument } from '../pages/requestKit.ts';
import type { ScrapeWindow } from '../pages/scrapeWindow.ts';
import type { AgencySite } from '../pages/site.ts';

export const site: AgencySite = {
  id: 'dreamstime',
  name: 'Dreamstime',
  origin: addresses.agencies.dreamstime.main,
  botCheck: /press\s*&\s*hold|confirm you are a human/i,
};

/** Loads a page of the site. When that asks whether the visitor is human, the user answers. */
export function loadPage<Found = true>(window: ScrapeWindow, request: PageRequest<Found>): Promise<Found> {
  const read = () => openPage(window, site, request);
  return withChallengeRecovery(window, site, request, read, request.clock);
}

/** As `loadPage`, but from inside the page that the window shows. */
export function requestPage<Args extends unknown[], Values>(
  window: ScrapeWindow, request: DocumentRequest, pick: PageFunction<[document: Document, ...Args], Values>, ...args: Args
): Promise<NonNullable<Values>> {
  const read = () => requestDocument(window, site, request, pick, ...args);
  return withChallengeRecovery(window, site, { ...request, address: request.path }, read, request.clock);
}

/** What the site's lists say when they are empty. */
export const NO_ITEMS = /no images found|no (refused )?files/i;

/** Runs in the page. All that a list says beside its rows: titles and searches can read like its counters. */
export function readPageCounters(page: PageTools, content: Document): string {
  // In a page that is only requested nothing is laid out: "of 7" and "1 of 1 page" beside each other would be 71 files.
  if (content !== document) for (const element of content.body.querySelectorAll('*')) element.after(' ');
  const rows = Array.from(content.querySelectorAll('.account-list__item'), row => page.shownText(row)!);
  return rows.reduce((text, row) => text.replace(row, ' '), page.shownText(content.body)!);
}

/** The number of files in "Showing 1 - 20 of 1,245 images". */
export function parseListTotal(text: string): number | null {
  return readCount(/showing\s+[\d.,]+\s*-\s*[\d.,]+\s+of\s+([\d.,]+)/i.exec(text)?.[1] ?? '');
}

/** The number of pages in "1 of 13 pages". The next word can follow without a blank. */
export function parsePageCount(text: string): number | null {
  return readCount(/\d\s+of\s+([\d.,]+)\s+page/i.exec(text)?.[1] ?? '');
}
