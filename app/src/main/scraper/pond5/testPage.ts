import type { ScrapeWindow } from '../scrapeWindow.ts';
import { type TestPage, createTestPage as createPage } from '../testPage.ts';

type SiteAnswer = { status?: number; address?: string; body: string } | null;

/**
 * A window with a page of the site. `read` has the values of functions that need its document, by name; `answer` what the
 * site answers to a request from inside the page, and null when the connection breaks.
 */
export function createTestPage(
  read: Record<string, () => unknown>, answer: (path: string) => SiteAnswer = () => null,
): TestPage & ScrapeWindow {
  let address = '';
  const fetch = async (path: string) => {
    const found = answer(path);
    if (!found) throw new Error('connection closed');
    const { status = 200, body } = found;
    return { url: new URL(found.address ?? path, address).href, status, headers: new Headers(), text: async () => body };
  };
  const page = createPage(url => {
    address = url.href;
    return { fetch, AbortSignal };
  }, { viewPage: () => ({ address, status: 200, isBotCheck: false, isProven: true }), ...read });
  return page as TestPage & ScrapeWindow;
}
