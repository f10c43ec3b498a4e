import type { ScrapeWindow } from '../pages/scrapeWindow.ts';
import { type TestPage, createTestPage as createPage } from '../pages/testPage.ts';

type SiteAnswer = { status?: number; address?: string; body: string } | null;

/**
 * A window with a page of the site. `read` has the values of functions that need its document, by name. `answer` is what
 * a request from inside the page gets; null when the connection breaks.
 */
export function createTestPage(
  read: Record<string, () => unknown>, answer: (path: string) => SiteAnswer = () => null,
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
