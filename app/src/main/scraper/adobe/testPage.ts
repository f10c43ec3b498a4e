import { runInNewContext } from 'node:vm';

import type { ScrapePage } from '../scrapeWindow.ts';

export interface TestPage extends ScrapePage {
  /** The addresses that were loaded, oldest first. */
  loads: URL[];
}

/** A page of the site without a browser: the readers' own scripts run on the context that the address gives. */
export function createTestPage(getContext: (url: URL) => unknown): TestPage {
  const loads: URL[] = [];
  let context: unknown;
  const page: Partial<TestPage> = {
    loads,
    load: async url => {
      loads.push(new URL(url));
      context = getContext(loads.at(-1)!);
    },
    getUrl: () => loads.at(-1)?.href ?? '',
    isLoading: () => false,
    stopLoading: async () => {},
    // The value is copied out, as from a real page.
    runScript: async script => JSON.parse(JSON.stringify(await runInNewContext(script, { __react_context__: context }))),
  };
  return page as TestPage;
}
