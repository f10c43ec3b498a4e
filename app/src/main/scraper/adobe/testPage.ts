import { runInNewContext } from 'node:vm';

import type { ScrapePage } from '../scrapeWindow.ts';

export interface TestPage extends ScrapePage {
  /** The addresses that were loaded, oldest first. */
  loads: URL[];
}

/**
 * A page of the site without a browser: the readers' own scripts run on the state that the address gives. For functions
 * that need the document, `answers` has their values by name.
 */
export function createTestPage(
  getContext: (url: URL) => unknown, answers: Record<string, () => unknown> = {},
): TestPage {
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
    runScript: async script => {
      const answer = Object.keys(answers).find(name => script.includes(`(function ${name}(`));
      if (answer) return answers[answer]!() as never;
      const globals = {
        __react_context__: context,
        location: loads.at(-1),
        performance: { getEntriesByType: () => [] },
      };
      // The value is copied out, as from a real page.
      return JSON.parse(JSON.stringify(await runInNewContext(script, globals)));
    },
  };
  return page as TestPage;
}
