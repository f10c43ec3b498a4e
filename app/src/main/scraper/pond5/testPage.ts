import type { ScrapeWindow } from '../pages/scrapeWindow.ts';
import { type TestPage, createTestPage as createPage } from '../pages/testPage.ts';
import { UPLOADS_PATH } from './uploadsPage.ts';

type SiteAnswer = { status?: number; address?: string; body: string } | null;

/**
 * A window with a page of the site. `read` has the values of functions that need its document, by name. `answer` is what
 * a request from inside the page gets; null when the connection breaks.
 */
export function createTestPage(
  read: Record<string, (script: string) => unknown>, answer: (path: string) => SiteAnswer = () => null,
): TestPage & ScrapeWindow {
  let address = '';
  const fetch = async (path: string) => {
    const found = answer(path);
    if (!found) throw new Error('connection closed');
    const { status = 200, body } = found;
    const { href: url } = new URL(found.address ?? path, address);
    return { url, status, headers: new Headers(), text: async () => body };
  };
  const page = createPage(url => {
    address = url.href;
    return { fetch, AbortSignal };
  }, { viewPage: () => ({ address, status: 200, isBotCheck: false, isProven: true }), ...read });
  return page as TestPage & ScrapeWindow;
}

/**
 * The uploads page with the pages of its lists, by their filters. An item has an id and the word for its status. A page that
 * `isStuck` doesn't take another filter.
 */
export function createUploadsPage(lists: Record<string, [id: number, word?: string][][] | null>, isStuck = false) {
  let status = '30';
  let finishLoad = (): void => {};
  const readFilter = () => ({ media_type: '-1', max_per_page: '800', status });
  const page = createTestPage({
    readTables: () => {
      const shown = lists[status] === undefined ? [[]] : lists[status];
      const number = Number(new URL(page.getUrl()).searchParams.get('at_page') ?? 0);
      const rows = shown?.[number]?.map(([id, word = '']) => (
        { id: String(id), cells: [...Array(8).fill(''), word], picture: null, links: [], formatsData: null }));
      const next = shown?.[number + 1] ? [`${UPLOADS_PATH}&order=new&at_page=${number + 1}`] : [];
      return { filter: readFilter(), tables: rows ? [rows, [], []] : null, next };
    },
    readFilter: () => (page.loads.length > 0 ? readFilter() : null),
    submitFilter: script => {
      if (!isStuck) status = /"status": "(\d+)"/.exec(script)![1]!;
      // The form has no address of its own.
      void page.load(page.getUrl());
      finishLoad();
    },
  }, () => ({ body: '{"keywords":"sea, , sky "}' }));
  return Object.assign(page, {
    on: (event: string, listener: () => void) => {
      if (event === 'load-finished') finishLoad = listener;
      return () => {};
    },
    getStatus: () => status,
  });
}
