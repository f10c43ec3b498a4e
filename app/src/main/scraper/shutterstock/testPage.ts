import { type TestPage, createTestPage as createPage } from '../pages/testPage.ts';
import type { PageState } from './page.ts';

/** A page of the site with the state that the address gives. */
export function createTestPage(
  getState: (url: URL) => PageState | undefined, answers?: Parameters<typeof createPage>[1],
): TestPage {
  return createPage(url => {
    const textContent = JSON.stringify({ props: { pageProps: getState(url) } });
    return { document: { getElementById: () => ({ textContent }), querySelector: () => null } };
  }, answers);
}
