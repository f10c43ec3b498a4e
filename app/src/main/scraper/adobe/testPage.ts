import { type TestPage, createTestPage as createPage } from '../pages/testPage.ts';

export type { TestPage };

/** A page of the site with the state that the address gives. */
export function createTestPage(
  getContext: (url: URL) => unknown, answers: Record<string, () => unknown> = {},
): TestPage {
  return createPage(url => ({ __react_context__: getContext(url) }), answers);
}
